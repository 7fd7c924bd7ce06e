// The pictures and recordings of tool steps lie in files named after their content. Events and stored messages
// carry only an address.
#pragma once
#include <vector>

#include "assistant/event.h"
#include "desktop/store/store.h"
#include "desktop/ui/http/call.h"

namespace ui {

// The same with addresses in place of bytes. What can't be kept is left out.
std::vector<assistant::EventMedia> KeepStepMedia(const std::vector<assistant::EventMedia>& media);
// The attachments by which a stored message refers to kept media.
std::vector<store::File> StepMediaFiles(const std::vector<assistant::EventMedia>& media);

inline constexpr std::string_view MediaPrefix = "media:";  // of those attachments' names

// Keeps the pictures and sounds of a message in the same way. In a stored conversation the name of the
// attachment stands in place of their bytes; what can't be kept is left out.
std::vector<store::File> KeepImages(std::vector<sdk::ImageData>& images);
base::Result<std::string> KeptMedium(std::string_view attachment);
// Puts the bytes back. A message says so where a picture has gone, or where the model is one that sees none.
enum class Sight { Sees, Blind };
void FetchImages(std::vector<sdk::Message>& messages, Sight model);

base::Result<> AgentStepMedia(Call& call);

// Removes the files that no stored message refers to, unless a run may just have written them.
void SweepStepMedia(store::Store& store);

}  // namespace ui
