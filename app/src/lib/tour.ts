// The state of the welcome tour, which the frame draws and the features ask about.
import { prefs } from "./prefs";
import { createStore, useStore } from "./store";

export const tourStep = createStore(0);

export const useTourShowing = () => !useStore(prefs.tourDone);

export function replayTour() {
  tourStep.set(0);
  prefs.tourDone.set(false);
}

export function finishTour() {
  prefs.tourDone.set(true);
  tourStep.set(0);
}
