// A block of terminal lines that is redrawn in place while a person waits. Begin with Progress::Add.
#pragma once
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace cli::progress {

// One line of it.
class State {
public:
    virtual ~State() = default;
    virtual std::string String() = 0;
    virtual void Stop() {}  // keeps the line as it is
};

// Safe to use from several threads; so are the states in it.
class Progress {
public:
    explicit Progress(int descriptor);  // of the terminal to draw on
    ~Progress();

    void Add(std::shared_ptr<State> state);
    // Takes its lines from the screen again; the cursor stands where they began. True when this call did it.
    bool StopAndClear();

private:
    void redraw(std::stop_token stop);
    std::string drawLocked();

    const int descriptor;

    // Guarded by mutex.
    std::mutex mutex;
    std::condition_variable_any stopping;
    std::vector<std::shared_ptr<State>> states;
    std::size_t lines = 0;  // drawn the last time; the cursor stands on the last of them
    bool stopped = false;

    std::jthread drawing;  // last: gone before the fields it uses
};

// Turns until it is stopped.
class Spinner : public State {
public:
    explicit Spinner(std::string message = {});
    void SetMessage(std::string message);
    std::string String() override;
    void Stop() override;

private:
    std::mutex mutex;
    std::string message;
    const std::chrono::steady_clock::time_point started;
    bool stopped = false;
};

}  // namespace cli::progress
