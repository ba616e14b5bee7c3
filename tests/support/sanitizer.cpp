// The leak check needs a debugger interface that the emulator does not offer. Without a signal
// stack the sanitizer does not stumble over the stack of a thread that was cancelled.
extern "C" const char *__asan_default_options();

const char *__asan_default_options()
{
    return "detect_leaks=0:use_sigaltstack=0";
}
