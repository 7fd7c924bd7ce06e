#include "orchestrator/relay/pictures.h"

#include <re2/re2.h>

#include <algorithm>
#include <functional>
#include <span>
#include <utility>

#include "base/text.h"
#include "sdk/chat_failure.h"

namespace orchestrator {
namespace {

// Pictures that are left out alone: each try sends all the others again. Where the refusal says nothing of
// their size or format, it may be about something else.
constexpr std::size_t mostAlone = 8, mostAloneOnAGuess = 1;

bool saysAny(const std::string& said, std::span<const std::string_view> words) {
    return std::ranges::any_of(words, [&](std::string_view word) { return said.contains(word); });
}

bool isAboutSizeOrFormat(const std::string& said) {
    static const RE2 words(
        R"(\b(formats?|size|dimensions?|pixels?|width|bytes|mb|larger|too (large|small)|png|jpe?g|webp|gif)\b)");
    return RE2::PartialMatch(said, words);
}

// Then the chat's length, the rules on content or the person's account are the reason, whatever is said of
// pictures beside it.
bool isAboutOtherThings(const cloudRefusal& refusal) {
    static const RE2 account(R"((?i)\b(credits?|balance|billing|quota)\b)");
    return refusal.why.Is(sdk::ErrContentForbidden) || refusal.why.Is(sdk::ErrContextLength) ||
           RE2::PartialMatch(refusal.why.Text(), account);
}

bool isAboutNumber(const std::string& said) {
    static const RE2 words(R"(\b(at most|up to|too many|number of|maximum of) (\d+ )?image)");
    return RE2::PartialMatch(said, words);
}

// What imageMediaType doesn't know, as a phone's photographs, goes out as a PNG.
bool isStrange(const contentPart& picture) {
    return picture.value.starts_with("data:image/png;") && !picture.value.contains("base64,iVBORw0KGgo");
}

std::vector<contentPart*> picturesOf(outboundChatRequest& body) {
    std::vector<contentPart*> pictures;
    for (auto& message : body.messages)
        if (auto* parts = std::get_if<std::vector<contentPart>>(&message.content))
            for (auto& part : *parts)
                if (part.is == contentPart::kind::image) pictures.push_back(&part);
    return pictures;
}

bool hasPictures(const outboundChatRequest& body) {
    return std::ranges::any_of(body.messages, [](const oaiMessage& message) {
        const auto* parts = std::get_if<std::vector<contentPart>>(&message.content);
        return parts && std::ranges::count(*parts, contentPart::kind::image, &contentPart::is) > 0;
    });
}

// Each by itself would be taken, so nothing is remembered of them.
bool keepNewestHalf(std::span<contentPart* const> newestFirst) {
    const auto sent = std::ranges::find_if(newestFirst, &contentPart::unseen) - newestFirst.begin();
    for (auto* picture : newestFirst.subspan(static_cast<std::size_t>(sent / 2))) picture->unseen = true;
    return sent > 0;
}

std::size_t keyOf(const contentPart& picture) { return std::hash<std::string>()(picture.value); }

}  // namespace

bool refusesAllPictures(const outboundChatRequest& body, const cloudRefusal& refusal) {
    constexpr int statuses[] = {400, 404, 422, 500};  // 500: of servers that run the model themselves
    constexpr std::string_view words[] = {"variant `image_url`",
                                          "value: 'image_url'",
                                          "image_url is only",
                                          "unsupported content",
                                          "content type",
                                          "image input",
                                          "support image",
                                          "the image field",
                                          "support vision",
                                          "multimodal",
                                          "mmproj",
                                          "['text']"};
    if (std::ranges::count(statuses, refusal.status) == 0 || !hasPictures(body) || isAboutOtherThings(refusal))
        return false;
    const auto said = text::Lower(refusal.why.Text());
    if (saysAny(said, words)) return !isAboutSizeOrFormat(said);
    // Only what holds a picture is sent as a list, and a message without words as null.
    constexpr std::string_view textWanted[] = {"must be a string", "valid string"};
    return saysAny(said, textWanted) && std::ranges::none_of(body.messages, [](const oaiMessage& message) {
               return std::holds_alternative<noText>(message.content);
           });
}

// What is left is one text: such models often take no list of parts either.
void leaveOutPictures(outboundChatRequest& body) {
    for (auto& message : body.messages) {
        const auto* parts = std::get_if<std::vector<contentPart>>(&message.content);
        if (!parts) continue;
        std::vector<std::string> said;
        for (const auto& part : *parts)
            said.emplace_back(part.is == contentPart::kind::text ? part.value : unseenPicture);
        message.content = text::Join(said, "\n\n");
    }
}

void leaveOutRefusedPictures(outboundChatRequest& body, const modelHabits& habits) {
    for (auto* picture : picturesOf(body))
        if (habits.Takes(body.model, keyOf(*picture)) == false)
            *picture = {contentPart::kind::text, std::string(unseenPicture)};
}

bool pictureTries::Suit(outboundChatRequest& body, const cloudRefusal& refusal) {
    const bool isAboutForm = refusal.status == 400 || refusal.status == 422;
    const auto said = text::Lower(refusal.why.Text());
    if (!isAboutForm || !said.contains("image") || isAboutOtherThings(refusal) ||
        refusesAllPictures(body, refusal))
        return false;
    auto pictures = picturesOf(body);
    std::ranges::reverse(pictures);
    if (isAboutNumber(said)) return keepNewestHalf(pictures);
    if (said.contains("please retry") && !std::exchange(retried, true)) return true;
    const auto leaveOut = [&](const auto& isMeant) {
        leftOut.clear();
        for (std::size_t i = 0; i < pictures.size(); i++) {
            pictures[i]->unseen = isMeant(i);
            if (pictures[i]->unseen) leftOut.push_back(keyOf(*pictures[i]));
        }
        return !leftOut.empty();
    };
    if (!std::exchange(triedStrange, true) && leaveOut([&](auto i) { return isStrange(*pictures[i]); }))
        return true;
    const auto alone = std::min(pictures.size(), isAboutSizeOrFormat(said) ? mostAlone : mostAloneOnAGuess);
    const auto now = tries++;
    const bool all = now == alone && pictures.size() > 1;
    return leaveOut([&](auto i) { return all || (i == now && now < alone); });
}

void pictureTries::Remember(const std::string& model, modelHabits& habits) const {
    for (const auto picture : leftOut) habits.NotePart(model, picture, false);
}

}  // namespace orchestrator
