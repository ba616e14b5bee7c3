// The leak check needs a debugger interface that the emulator does not offer.
extern "C" const char *__asan_default_options();

const char *__asan_default_options()
{
    return "detect_leaks=0";
}
