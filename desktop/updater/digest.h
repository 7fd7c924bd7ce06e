// SHA-256 of what is too large to hold at once, in lower-case hexadecimal digits.
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "base/error.h"

struct evp_md_ctx_st;

namespace updater {

class Digest {
public:
    Digest();
    void Add(std::string_view bytes);
    std::string Finish();

private:
    std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> state;
};

base::Result<std::string> DigestOfFile(const std::string& path);

}  // namespace updater
