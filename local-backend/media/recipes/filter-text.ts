// How numbers, paths and delays are written inside the text of a filter.

/** Half away from zero. */
export const fixed = (value: number, decimals: number): string => value.toFixed(decimals);

/** The shortest decimal that reads back as the same number, without an exponent. */
export function plain(value: number): string {
  const text = String(value);
  return text.includes('e') ? value.toFixed(20).replace(/\.?0+$/, '') : text;
}

/**
 * A path between single quotes of a filter's argument. It is read twice: once with the graph, where a quote can only stand
 * outside the quotes, and once with the options of its filter, which end at a colon.
 */
export const filterPath = (path: string): string =>
  path.replaceAll('\\', '/').replaceAll(':', '\\:').replaceAll("'", "'\\\\\\''");

/** Anything that is no finite number counts as 0. */
export function numberWithin(value: unknown, minimum: number, maximum: number): number {
  const number = Number(value);
  return Math.min(maximum, Math.max(minimum, Number.isFinite(number) ? number : 0));
}

/** For a sound without gaps. Newer programs lose the times of one that comes to the delay as a whole, as a reversed one does. */
export const delayed = (milliseconds: number): string =>
  `adelay=${Math.round(milliseconds)}:all=1,asetpts=N/SR/TB`;
