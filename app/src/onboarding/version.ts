/** Stored in the settings once the first steps are done. Raise it to lead everybody through them again. */
export const ONBOARDING_VERSION = 1;
