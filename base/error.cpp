/*
 * Builds errors as chains of shared, constant nodes. Wrapping, retelling or adding a kind puts a
 * new node in front and leaves the old error as it was; Text reads the front node, while Is
 * searches the whole chain.
 */
#include "base/error.h"

#include <cerrno>
#include <system_error>

namespace base {

Error::Error(std::string text) : self(std::make_shared<node>(node{.Text = std::move(text)})) {}

Error::Error(std::string text, std::any data)
    : self(std::make_shared<node>(node{.Text = std::move(text), .Data = std::move(data)})) {}

Error::Error(const ErrorKind& kind) : Error(kind, std::string(kind.Text)) {}

// Only the kind's address is kept, so the kind must outlive the error.
Error::Error(const ErrorKind& kind, std::string text)
    : self(std::make_shared<node>(node{.Text = std::move(text), .Kind = &kind})) {}

Error Error::System(std::string_view step, int number) {
    auto text = std::string(step) + ": " + std::generic_category().message(number);
    // Lowers the first letter of the system's message, which follows the step and ": ". For "open
    // /x" that is index 9.
    text[step.size() + 2] = static_cast<char>(std::tolower(text[step.size() + 2]));
    switch (number) {
    case ENOENT:
        return Error(ErrNotExist, std::move(text));
    case EEXIST:
        return Error(ErrExist, std::move(text));
    case EACCES:
    case EPERM:
        return Error(ErrPermission, std::move(text));
    default:
        return Error(std::move(text));
    }
}

Error Error::Join(const std::vector<Error>& errors) {
    if (errors.size() == 1) return errors[0];
    // Causes are a chain: the last one of an error is followed by the first of the next.
    std::string text;
    std::shared_ptr<const node> joined;
    // Goes backwards because a node needs its successor when it is made. With a1, a2 and then b1,
    // b1 is copied first, then a2 pointing to it, then a1.
    for (auto error = errors.rbegin(); error != errors.rend(); ++error) {
        text = error->Text() + (text.empty() ? "" : "\n") + text;
        std::vector<const node*> chain;
        for (auto* at = error->self.get(); at; at = at->Cause.get()) chain.push_back(at);
        for (; !chain.empty(); chain.pop_back()) {
            // A copy, since other errors may share the node and must keep their own Cause.
            auto copy = *chain.back();
            copy.Cause = std::move(joined);
            joined = std::make_shared<node>(std::move(copy));
        }
    }
    return Error(std::make_shared<node>(node{.Text = std::move(text), .Cause = std::move(joined)}));
}

Error Error::Wrap(std::string_view step) const { return WithText(std::string(step) + ": " + Text()); }

Error Error::WithText(std::string text) const {
    return Error(std::make_shared<node>(node{.Text = std::move(text), .Cause = self}));
}

Error Error::WithKind(const ErrorKind& kind) const {
    return Error(std::make_shared<node>(node{.Text = Text(), .Kind = &kind, .Cause = self}));
}

const std::string& Error::Text() const { return self->Text; }

bool Error::Is(const ErrorKind& kind) const {
    for (auto* at = self.get(); at; at = at->Cause.get())
        if (at->Kind == &kind) return true;
    return false;
}

}  // namespace base
