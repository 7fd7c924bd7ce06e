// Keeps tests on this machine, and lets them say what the system's name lookup does.
#pragma once
#include <functional>
#include <string>
#include <vector>

namespace test {

// From now on this process, libraries included, connects to loopback addresses only, and the system knows
// no names but "localhost". Every test program begins with it.
void StayOnThisMachine();

// While it lives, `answer` (an EAI_… error) is what the system's lookup returns for other names.
class SystemLookup {
public:
    explicit SystemLookup(std::function<int(const std::string& host)> answer);
    ~SystemLookup();
    SystemLookup(const SystemLookup&) = delete;
};

// While it lives, the system's lookup knows this name.
class KnownHost {
public:
    KnownHost(std::string name, std::vector<std::string> addresses);
    ~KnownHost();
    KnownHost(const KnownHost&) = delete;

private:
    const std::string name;
};

}  // namespace test
