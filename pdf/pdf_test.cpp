#include "pdf/pdf.h"

#include <gmock/gmock.h>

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

}  // namespace
}  // namespace pdf
