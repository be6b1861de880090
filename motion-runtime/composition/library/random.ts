/** From 0 to below 1, always the same for a seed. Without one it is another each time. */
export function random(seed: string | number | null): number {
  if (seed === null) return Math.random();
  let mixed = 0x811c9dc5;
  for (const letter of `${typeof seed}:${seed}`)
    mixed = Math.imul(mixed ^ letter.codePointAt(0)!, 0x01000193);
  // Seeds that differ in their last letter only are far apart after this.
  for (const factor of [0x7feb352d, 0x846ca68b]) mixed = Math.imul(mixed ^ (mixed >>> 15), factor);
  return ((mixed ^ (mixed >>> 16)) >>> 0) / 2 ** 32;
}
