// Memory and threads that the library asks for, so that tests can let the device run short of them.
#include <pthread.h>

#include <cerrno>
#include <cstdlib>

#include "board/device/calls.h"

using ThreadEntry = void *(*)(void *);

extern "C" {
void *__wrap_calloc(size_t count, size_t size);
int __wrap_posix_memalign(void **memory, size_t alignment, size_t size);
int __wrap_pthread_create(pthread_t *thread, const pthread_attr_t *attributes, ThreadEntry entry,
                          void *argument);
}

void *__wrap_calloc(size_t count, size_t size)
{
    return board::countCall("calloc") ? nullptr : calloc(count, size);
}

int __wrap_posix_memalign(void **memory, size_t alignment, size_t size)
{
    return board::countCall("posix_memalign") ? ENOMEM : posix_memalign(memory, alignment, size);
}

int __wrap_pthread_create(pthread_t *thread, const pthread_attr_t *attributes, ThreadEntry entry,
                          void *argument)
{
    if (!board::countCall("pthread_create"))
        return pthread_create(thread, attributes, entry, argument);
    *thread = pthread_self(); // a failure may leave anything there
    return EAGAIN;
}
