// Runs a module's tests in a home folder of their own, so that none touches a person's files or settings.
#include <gmock/gmock.h>

#include "testing/home.h"
#include "testing/network.h"

int main(int argc, char** argv) {
    testing::InitGoogleMock(&argc, argv);
    test::UseCleanEnvironment();
    test::StayOnThisMachine();
    test::TemporaryHome home;
    return RUN_ALL_TESTS();
}
