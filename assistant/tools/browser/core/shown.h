// What the person has read about the elements of a call when they were asked.
#pragma once
#include <mutex>
#include <set>
#include <string>

#include "assistant/browser/page/records.h"

namespace tools {

// Of one tool. Safe to use from several threads.
class ShownNames {
public:
    void Add(const std::string& name);
    // For an element that the model has called `given`. "Continue" may be "Continue and pay 240 EUR" by the
    // time of the press: what pays or orders must have been called so, or shown.
    browser::Vetting Vet(const std::string& given) const;

private:
    mutable std::mutex mutex;
    std::set<std::string> names;
};

}  // namespace tools
