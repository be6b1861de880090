// Putting a repaired second back into a film of a minute, against the bare encoding of that film with the same settings.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pasteIntoFilm } from '../local-backend/media/local-edits/paste-into-film.ts';

/**
 * Two films are generated, a long one and a second of a smaller one, and then the plain encoding
 * and the repair run by turns. The best round of each is kept, since other load on the machine can
 * only add time. Both go through the same synchronous ffmpeg helper.
 */
const ROUNDS = 3;
const folder = mkdtempSync(join(tmpdir(), 'fabrio-film-repair-'));
const place = (name: string) => join(folder, name);
const ffmpeg = (...args: readonly string[]) => execFileSync('ffmpeg', ['-v', 'error', '-y', ...args]);
const film = place('film.mp4');
const part = place('part.mp4');
/**
 * Only the inputs and the pixel format; the caller puts the output path last, where ffmpeg expects
 * it.
 */
const drawn = (size: string, seconds: number) => [
  ...[
    '-f',
    'lavfi',
    '-i',
    `testsrc2=s=${size}:r=24:d=${seconds}`,
    '-f',
    'lavfi',
    '-i',
    `sine=440:d=${seconds}`,
  ],
  ...['-pix_fmt', 'yuv420p'],
];
ffmpeg(...drawn('1280x720', 60), film);
ffmpeg(...drawn('1024x576', 1), part);

const bare = () =>
  ffmpeg(
    '-i',
    film,
    '-fps_mode',
    'passthrough',
    '-c:v',
    'libx264',
    '-qp',
    '0',
    '-c:a',
    'copy',
    place('bare.mp4'),
  );
/**
 * The part starts at frame 62 of 24 a second, about 2.58 s; the filter's shift and the region must
 * name the same moment. Its 1024 × 576 picture sits in the middle of 1280 × 720: (1280 - 1024) / 2
 * is 128 and (720 - 576) / 2 is 72.
 */
const repair = () =>
  pasteIntoFilm({
    inputs: [film, part],
    report: undefined,
    patch: '[1:v]setpts=PTS-STARTPTS+62/24/TB[p]',
    place: { x: 128, y: 72 },
    region: { start: 62 / 24, duration: 1 },
    output: place('repaired.mp4'),
    execute: async (args) => ffmpeg(...args),
  });

const times: [bare: number, repair: number][] = [];
for (let round = 0; round < ROUNDS; round += 1) times.push([await timed(bare), await timed(repair)]);
rmSync(folder, { recursive: true, force: true });
/**
 * Turns the pairs into two columns and takes the least of each, so the two numbers may come from
 * different rounds.
 */
const [floor, ours] = [0, 1].map((at) => Math.min(...times.map((pair) => pair[at]!))) as [number, number];
console.log(
  `a repaired second in a film of a minute: bare encoding ${floor.toFixed(0)} ms, repair ${ours.toFixed(0)} ms; ` +
    `${(ours / floor).toFixed(2)} × (at most 1.5)`,
);

async function timed(work: () => unknown): Promise<number> {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
}
