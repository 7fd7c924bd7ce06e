import { lazy } from "react";

export { ONBOARDING_VERSION } from "./version";
export const OnboardingPage = lazy(() => import("./OnboardingPage"));
