// Keeps the app's signals out of the library's threads.
#pragma once

#include <pthread.h>

#include <csignal>
#include <initializer_list>

// While this lives, new threads start with the app's signals blocked: it may have blocked them in its own threads to
// wait for them in one. Faults stay open, so that its crash reports see ours too.
class SignalsBlocked {
public:
    SignalsBlocked() {
        sigset_t signals;
        sigfillset(&signals);
        for (int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGABRT, SIGSYS}) sigdelset(&signals, fault);
        pthread_sigmask(SIG_BLOCK, &signals, &before_);
    }
    ~SignalsBlocked() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
    SignalsBlocked(const SignalsBlocked&) = delete;
    SignalsBlocked& operator=(const SignalsBlocked&) = delete;

private:
    sigset_t before_;
};
