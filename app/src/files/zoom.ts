export const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value));

/** Undefined at the end of the steps. */
export const stepAbove = (steps: number[], zoom: number) => steps.find((step) => step > zoom * 1.001);
export const stepBelow = (steps: number[], zoom: number) => steps.findLast((step) => step < zoom * 0.999);

export const percent = (zoom: number) => `${Math.round(zoom * 100)}%`;
