/**
 * Gives the position of a damped spring from a closed formula, without state between calls: the
 * options become a frequency and a decay rate, and these choose how the share of the way still to
 * go is worked out.
 */
export interface SpringOptions {
  from?: number;
  to?: number;
  mass?: number;
  stiffness?: number;
  damping?: number;
}

const NEARLY_CRITICAL = 0.00001;

/** Where a damped spring stands after so many seconds. Worked out at once, so any time can be asked for. */
export function spring(
  time: number,
  { from = 0, to = 1, mass = 1, stiffness = 100, damping = 10 }: SpringOptions = {},
): number {
  const t = Math.max(0, time);
  return to + (from - to) * remaining(t, Math.sqrt(stiffness / mass), damping / (2 * mass));
}

function remaining(t: number, frequency: number, decay: number): number {
  if (decay < frequency) {
    const swing = Math.sqrt(frequency ** 2 - decay ** 2);
    return Math.exp(-decay * t) * (Math.cos(swing * t) + (decay / swing) * Math.sin(swing * t));
  }
  const spread = Math.sqrt(Math.max(0, decay ** 2 - frequency ** 2));
  // At critical damping spread is 0 and the division below would fail; with the default mass and
  // stiffness, damping 20 lands here.
  if (spread < NEARLY_CRITICAL) return Math.exp(-decay * t) * (1 + decay * t);
  const slow = (decay + spread) * Math.exp((spread - decay) * t);
  const fast = (decay - spread) * Math.exp((-decay - spread) * t);
  return (slow - fast) / (2 * spread);
}
