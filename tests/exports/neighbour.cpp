// A library of somebody else in the host's process. Two of its functions are called as ours call
// theirs inside.
extern "C" {

int insert(int value)
{
    return value + 2;
}

int Delete(int value)
{
    return value - 1;
}

/** Finds both by their names, as every shared library does. */
int useNeighbour(int value)
{
    return Delete(insert(value));
}
}
