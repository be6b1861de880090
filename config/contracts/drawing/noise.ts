/** The next of a fixed sequence of 32-bit numbers: every machine draws and hears the same noise. */
export const nextNoise = (state: number): number => (Math.imul(state, 1664525) + 1013904223) >>> 0;
