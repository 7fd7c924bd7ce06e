// What was typed before, also in earlier sessions.
#pragma once
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/error.h"

namespace cli::readline {

// The newest 100 inputs, which last from one session to the next in ~/.kovowenlo/history.
class History {
public:
    void Add(std::string text);
    void GoOn(const std::string& text);  // a further line of the newest
    // Puts what was added behind what other sessions have saved meanwhile: not before it is whole.
    void Save();

    // Steps through the entries; empty behind the newest.
    std::string Prev();
    std::string Next();
    std::size_t Size() const { return entries.size(); }
    std::size_t Pos() const { return pos; }

    // Why it could not be read or saved, the first time only. The entries last for the session all the same.
    std::optional<base::Error> TakeTrouble() { return std::exchange(untold, std::nullopt); }

    bool Enabled = true;  // what is added otherwise is forgotten with the session

private:
    friend History NewHistory();
    std::string current() const { return pos < entries.size() ? entries[pos] : ""; }
    void note(const base::Error& trouble);

    bool troubled = false;
    std::optional<base::Error> untold;
    std::vector<std::string> entries;  // the oldest first
    std::vector<std::string> unsaved;
    std::size_t pos = 0;  // the number of entries: behind the newest
};

History NewHistory();

}  // namespace cli::readline
