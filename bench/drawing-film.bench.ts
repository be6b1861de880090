// A drawing becomes a film: against the same program piped into ffmpeg by hand, and the memory that ten seconds and a minute
// take.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { drawingFrame, normalizeDrawingScene } from '../config/contracts/drawingAnimation.ts';
import { createDrawingAnimationRuntime } from '../local-backend/media/runtimes/films/drawing-animation.ts';
import { countedPython } from '../stand-ins/workers/counted-python.ts';

const ROUNDS = 3;
const root = mkdtempSync(join(tmpdir(), 'fabrio-film-bench-'));
const artist = countedPython();
/**
 * The same interpreter goes to the runtime here and into the command in `byHand`, so the two sides
 * differ only in what surrounds it.
 */
const runtime = createDrawingAnimationRuntime({
  env: { ...process.env, FABRIO_DRAWING_PYTHON: artist.python },
});
const worker = join(import.meta.dirname, '../workers/drawing-animation/render.py');

try {
  // Infinity lets the first round win. The smallest time is kept, since other work on the machine
  // can only add to it.
  const times = { ours: Number.POSITIVE_INFINITY, floor: Number.POSITIVE_INFINITY };
  for (let round = 0; round < ROUNDS; round += 1) {
    // Ours goes first: `byHand` reads `drawing-job.json` from the folder `10`, which is the work
    // folder of `film(10)`.
    times.ours = Math.min(times.ours, await timed(() => film(10)));
    times.floor = Math.min(times.floor, await timed(byHand));
  }
  console.log(
    `a drawing of 10 s: by hand ${times.floor.toFixed(0)} ms, ours ${times.ours.toFixed(0)} ms; ` +
      `${(times.ours / times.floor).toFixed(2)} × (at most 1.3)`,
  );
  const short = await peakWhile(() => film(10));
  const long = await peakWhile(() => film(60));
  console.log(
    `memory of host, artist and ffmpeg: 10 s ${short.toFixed(0)} MB, 60 s ${long.toFixed(0)} MB; ` +
      `${(long / short).toFixed(2)} × (as good as the same)`,
  );
} finally {
  artist.remove();
  rmSync(root, { recursive: true, force: true });
}

/**
 * Twelve layers, each moving and turning for the whole length, so no two moments are alike. The
 * later `y` overrides the one from `place`: layer 5 starts at y = 200 and ends at 150.
 */
function sceneOf(duration: number) {
  const place = { x: 200, y: 150, rotation: 0, scale: 1, opacity: 1 };
  return normalizeDrawingScene({
    version: 1,
    width: 960,
    height: 540,
    fps: 24,
    duration,
    background: '#f3eee6',
    layers: Array.from({ length: 12 }, (_, index) => ({
      id: `layer_${index}`,
      name: '',
      type: index % 2 ? 'rect' : 'ellipse',
      width: 200,
      height: 120,
      color: '#2255cc',
      keyframes: [
        { time: 0, ...place, y: 40 * index },
        { time: duration, ...place, x: 800, rotation: 180 },
      ],
    })),
  });
}

async function film(seconds: number): Promise<void> {
  // One folder for each length, used again by later rounds, which `recursive` allows.
  const workDir = join(root, String(seconds));
  mkdirSync(workDir, { recursive: true });
  const output = join(workDir, 'film.mp4');
  await runtime.render({ scene: sceneOf(seconds), images: {}, output, workDir, alpha: false });
}

/** What is known beforehand is no part of the time. */
function byHand(): void {
  const scene = sceneOf(10);
  const lines = join(root, 'lines');
  // 10 s at 24 frames a second are 240 lines, for the moments 0 to 239/24, about 9.96 s. Length
  // and rate must agree with `sceneOf`.
  const frames = Array.from({ length: 240 }, (_, index) => JSON.stringify(drawingFrame(scene, index / 24)));
  writeFileSync(lines, `${frames.join('\n')}\n`);
  // Raw video carries neither size nor rate, so both are told here and must match the scene:
  // ffmpeg cuts the stream into frames of 960 × 540 × 3 = 1,555,200 bytes.
  const encode =
    'ffmpeg -v error -y -f rawvideo -pix_fmt rgb24 -s:v 960x540 -r 24 -i pipe:0 -an -c:v libx264 ' +
    `-pix_fmt yuv420p -preset veryfast -crf 18 -threads 1 -movflags +faststart '${root}/bare.mp4'`;
  const draw = `'${artist.python}' -I -B -X utf8 '${worker}' '${root}/10/drawing-job.json' < '${lines}'`;
  execFileSync('sh', ['-c', `${draw} | ${encode}`], { env: { ...process.env, OMP_NUM_THREADS: '1' } });
}

async function timed(work: () => unknown): Promise<number> {
  const begun = performance.now();
  await work();
  return performance.now() - begun;
}

/** The most that this process and its children held at once, in megabytes. */
async function peakWhile(work: () => Promise<void>): Promise<number> {
  let peak = 0;
  // A sample every 50 ms, so a shorter peak can be missed. The timer needs a free event loop: work
  // that blocks it, as `byHand` does, couldn't be measured this way.
  const timer = setInterval(() => {
    // Lists the direct children of the main thread, whose id is that of the process. With no
    // children the split gives one empty string, which the filter drops.
    const children = readFileSync(`/proc/self/task/${process.pid}/children`, 'latin1').trim().split(' ');
    const held = ['self', ...children].filter(Boolean).map(residentMegabytes);
    peak = Math.max(
      peak,
      held.reduce((sum, part) => sum + part, 0),
    );
  }, 50);
  await work().finally(() => clearInterval(timer));
  return peak;
}

function residentMegabytes(pid: string): number {
  try {
    // The system gives kilobytes: 204800 become 200. A process without this entry counts as 0.
    return Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'latin1'))?.[1] ?? 0) / 1024;
  } catch {
    // A child may end between being listed and being read.
    return 0;
  }
}
