/**
 * Writes seconds as minutes and seconds. Rounding comes before splitting, so that it carries over:
 * 59.96 with tenths becomes 600 parts and reads 1:00.0, not 0:60.0.
 */
export function shortTime(seconds: number, withTenths = false): string {
  return clock(seconds, withTenths ? 1 : 0);
}

/** Tells one frame from the next. */
export const exactTime = (seconds: number): string => clock(seconds, 2);

function clock(seconds: number, decimals: 0 | 1 | 2): string {
  const parts = Math.round(seconds * 10 ** decimals);
  const whole = Math.floor(parts / 10 ** decimals);
  const text = `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
  const rest = String(parts % 10 ** decimals).padStart(decimals, '0');
  return decimals ? `${text}.${rest}` : text;
}
