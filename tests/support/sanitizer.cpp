// What sanitized test programs need under the emulator.
#include <pthread.h>

// The leak check needs a debugger interface that the emulator does not offer. Without a signal
// stack the sanitizer does not stumble over the stack of a thread that was cancelled.
extern "C" const char *__asan_default_options();

const char *__asan_default_options()
{
    return "detect_leaks=0:use_sigaltstack=0";
}

#ifdef __SANITIZE_ADDRESS__
namespace {

/** The library's many threads would take the room that the sanitizer leaves: 8 MiB each. */
__attribute__((constructor)) void keepStacksSmall()
{
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setstacksize(&attributes, 2 * 1024 * 1024);
    pthread_setattr_default_np(&attributes);
    pthread_attr_destroy(&attributes);
}

} // namespace
#endif
