#include "pdf/pdf.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "pdf/test_document.h"

namespace pdf {
namespace {

using testing::HasSubstr;

TEST(Pdf, EveryPageKeepsItsPlace) {
    base::Context ctx;
    EXPECT_THAT(PageTexts(ctx, test::PdfOf({"one", "", "thr~ee", "four"})).value(),
                testing::ElementsAre(HasSubstr("one"), "", HasSubstr("ee"), HasSubstr("four")));
}

TEST(Pdf, ADamagedFileIsAnError) {
    base::Context ctx;
    EXPECT_THAT(PageTexts(ctx, "%PDF-1.4 and no more").error().Text(), testing::StartsWith("parse PDF: "));
}

TEST(Pdf, ALockedFileIsAnError) {
    const auto lock = fmt::format("/Encrypt<</Filter/Standard/V 1/R 2/P -4/O({0})/U({0})>>/ID[(a)(a)]/Root",
                                  std::string(32, 'x'));
    base::Context ctx;
    EXPECT_THAT(Parse(ctx, text::ReplaceAll(test::PdfOf({"one"}), "/Root", lock)).error().Text(),
                HasSubstr("Incorrect password"));
}

}  // namespace
}  // namespace pdf
