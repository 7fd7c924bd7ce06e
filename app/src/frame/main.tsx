// Where the page begins.
import "../theme.css";
import { followTheme } from "@/lib/theme";
import { tameWindow } from "./gestures";
import { startMirror } from "./mirror";

tameWindow();
await startMirror();
followTheme();
