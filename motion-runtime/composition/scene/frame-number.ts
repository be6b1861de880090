/** Times are fractions that may lie a hair below their frame. */
const HAIR = 0.0000001;

export const frameAt = (time: number, fps: number): number => Math.floor(time * fps + HAIR);
