// Finds when, in the composition, a component stands at one of its own times.
import type { CommandTools, InstanceMoment } from './command-context.ts';

/**
 * Neighbouring samples lie a 96th of the duration apart, so in a composition of 8 seconds each
 * step covers a twelfth of a second.
 */
const SAMPLES = 96;
/**
 * Each halving keeps the half with the crossing; 24 of them narrow a twelfth of a second to about
 * five billionths.
 */
const HALVINGS = 24;
const EXACT = 0.0000001;

/** Of several such times, the one nearest to where the batch takes effect. */
export function findProjectTime(
  id: string,
  wanted: number,
  clock: keyof InstanceMoment,
  { document, read, time }: CommandTools,
): number {
  const { duration } = document.settings;
  const missing = (at: number): number => read(id, at)[clock] - wanted;
  const candidates: number[] = [];
  let before = { at: 0, missing: missing(0) };
  if (Math.abs(before.missing) < EXACT) candidates.push(0);
  for (let sample = 1; sample <= SAMPLES; sample += 1) {
    const at = (duration * sample) / SAMPLES;
    const here = { at, missing: missing(at) };
    // A product of zero means that a sample stands exactly on the wanted time; the check for EXACT
    // has added that one.
    if (before.missing * here.missing < 0) candidates.push(crossing(before.at, at, missing));
    if (Math.abs(here.missing) < EXACT) candidates.push(at);
    before = here;
  }
  const [nearest] = candidates.sort((one, other) => Math.abs(one - time) - Math.abs(other - time));
  if (nearest === undefined) throw new Error('控件关键帧在项目时间中没有对应位置。');
  return nearest;
}

function crossing(from: number, to: number, missing: (at: number) => number): number {
  let [low, high] = [from, to];
  // A remapped clock can run backwards, so the sign at the start decides which half to keep.
  const isRising = missing(low) < 0;
  for (let step = 0; step < HALVINGS; step += 1) {
    const middle = (low + high) / 2;
    if (missing(middle) < 0 === isRising) low = middle;
    else high = middle;
  }
  return (low + high) / 2;
}
