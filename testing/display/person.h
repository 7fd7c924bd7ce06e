// The person at a test::Display. Their input comes from its own mouse and keyboard; xdotool's counts as the
// agent's.
#pragma once

namespace test::person {

void Click(int button = 1);  // where the pointer is
void PressShift();
int KeysHeldDown();  // by anybody

}  // namespace test::person
