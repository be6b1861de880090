// Makes a dialogue of many lines, as the workspace does when somebody presses play.
import { drawingSoundWave } from '../../config/contracts/drawing/drawingSound.ts';
import { type DialogueMixItem, mixDialogue } from '../../renderer/dialogue/mix/mix-dialogue.ts';

export interface MixTimes {
  /** In milliseconds, each the middle of all rounds. */
  readonly mix: number;
  readonly pass: number;
  /** The longest time for which the page could do nothing else. */
  readonly stop: number;
}

function spokenLines(count: number, ms: number): DialogueMixItem[] {
  return Array.from({ length: count }, (_, at) => {
    const samples = Float32Array.from({ length: 24 * ms }, (__, frame) => 0.5 * Math.sin(frame / (at + 3)));
    const bytes = drawingSoundWave(samples);
    return {
      line: { id: `line-${at}`, pauseMs: 0, startMs: at * ms, fadeInMs: 30, fadeOutMs: 30, gainDb: 2 },
      take: { key: 'a'.repeat(64), blob: new Blob([bytes]), durationMs: ms, pcm: bytes.subarray(44) },
    };
  });
}

/** Reads each sample, and puts it down as a number. */
function passOnce(items: readonly DialogueMixItem[]): Float32Array {
  const samples = items.map(
    ({ take: { pcm } }) => new Int16Array(pcm!.buffer, pcm!.byteOffset, pcm!.length / 2),
  );
  const sum = new Float32Array(samples.reduce((total, { length }) => total + length, 0));
  let place = 0;
  for (const take of samples) {
    for (let at = 0; at < take.length; at += 1) sum[place + at] = take[at]! / 32_768;
    place += take.length;
  }
  return sum;
}

async function measureMix(lines: number, ms: number, rounds: number): Promise<MixTimes> {
  const items = spokenLines(lines, ms);
  const [mixes, passes, stops]: [number[], number[], number[]] = [[], [], []];
  for (let round = 0; round < rounds; round += 1) {
    passes.push(await timed(() => passOnce(items)));
    const ended = watchStops();
    mixes.push(await timed(() => mixDialogue(items)));
    stops.push(await ended());
  }
  const [mix, pass, stop] = [mixes, passes, stops].map(median) as [number, number, number];
  return { mix, pass, stop };
}

/** A message to itself comes at once, unless the page is at work. */
function watchStops(): () => Promise<number> {
  const { port1, port2 } = new MessageChannel();
  let [last, longest, isOver] = [performance.now(), 0, false];
  let told = () => {};
  port1.onmessage = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
    if (isOver) told();
    else port2.postMessage(0);
  };
  port2.postMessage(0);
  return () =>
    new Promise((resolve) => {
      isOver = true;
      told = () => resolve(longest);
    });
}

async function timed(work: () => unknown): Promise<number> {
  const begin = performance.now();
  await work();
  return performance.now() - begin;
}

function median(values: readonly number[]): number {
  return values.toSorted((one, other) => one - other)[values.length >> 1]!;
}

declare global {
  interface Window {
    measureMix: typeof measureMix;
  }
}

window.measureMix = measureMix;
