import { native } from "./native";
import { prefs } from "./prefs";
import { createStore } from "./store";

/** For what has colours of its own: terminal, code, diagrams. */
export const isDark = createStore(true);

/** Applies the theme now, and again whenever the preference or the system's appearance changes. */
export function followTheme() {
  const systemIsLight = matchMedia("(prefers-color-scheme: light)");

  function paint() {
    const theme = prefs.theme.get();
    const dark = theme === "system" ? !systemIsLight.matches : theme === "dark";
    document.documentElement.classList.toggle("dark", dark);
    isDark.set(dark);
  }

  function apply() {
    native.setNativeTheme?.(prefs.theme.get())?.catch(() => {}); // only the window's frame would keep its colour
    paint();
  }

  apply();
  prefs.theme.subscribe(apply);
  systemIsLight.addEventListener("change", paint);
}
