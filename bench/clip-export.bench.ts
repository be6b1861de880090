// A film of 40 clips against the same run of ffmpeg without bounds for its decoders, and a draft with 1 GiB of media against
// copying the files.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { shownColors } from '../local-backend/assets/film-colors.ts';
import { createMediaProbeService } from '../local-backend/assets/media-probe-service.ts';
import { exportJianyingDraft } from '../local-backend/media/timeline/draft-export.ts';
import { BOUNDED_DECODER, BOUNDED_FILTERS, buildPlan } from '../local-backend/media/timeline/render-plan.ts';
import { testTimeline } from '../local-backend/media/timeline/test-timeline.ts';

/**
 * Both films are cut from these numbers: 40 clips of one second each. The drafts use 4 parts of
 * 256 MiB, which make the 1 GiB named in the printed line, so a change to either number has to be
 * carried into that text too.
 */
const CLIPS = 40;
const PARTS = 4;
const PART_BYTES = 256 * 1024 ** 2;
const ROUNDS = 3;

/**
 * Everything the benchmark writes lies under this one folder, so removing it in the `finally`
 * below clears up after a failed run as well. The functions further down are hoisted but the
 * constants above are not, which is why those stand before these calls.
 */
const root = mkdtempSync(join(tmpdir(), 'fabrio-clip-bench-'));
try {
  await compareDrafts();
  await compareFilms();
} finally {
  rmSync(root, { recursive: true, force: true });
}

async function compareFilms(): Promise<void> {
  const film = join(root, 'film.mp4');
  const made = ['-f', 'lavfi', '-i', 'testsrc2=s=1920x1080:r=24:d=5', '-f', 'lavfi', '-i', 'sine=440:d=5'];
  execFileSync('ffmpeg', ['-v', 'error', ...made, film]);
  // The clips lie end to end, clip 7 running from second 7 to 8. `cropStart` goes round 0, 1, 2,
  // 3, so the furthest second taken from the source ends at 4, inside its 5 seconds.
  const clips = Array.from({ length: CLIPS }, (_, index) => ({
    id: `clip-${index}`,
    mediaId: 'v',
    startTime: index,
    duration: 1,
    cropStart: index % 4,
  }));
  // The maps are keyed by `asset:` and the media id, so `asset:v` has to agree with the `mediaId`
  // of the clips above. The colours are probed from the film that was just made, hence after
  // ffmpeg has written it.
  const places = {
    assetPaths: new Map([['asset:v', film]]),
    assetFolder: root,
    audioStreams: new Map([['asset:v', 1]]),
    colors: new Map([['asset:v', shownColors(await createMediaProbeService().probe(film))]]),
    temporaryAss: '',
    temporaryGraph: join(root, 'graph'),
    outputPath: join(root, 'out.mp4'),
  };
  const noFonts = { nativeCaptionFontDirectory: () => '', resolveCaptionFont: () => ({}) as never };
  const { args, files } = buildPlan(testTimeline({ v1: clips }), places, {}, noFonts);
  // The plan only names its side files and their content. They must be on disk before ffmpeg
  // starts, and both runs read the same ones.
  for (const { path, content } of files) writeFileSync(path, content);
  const bounds = new Set([...BOUNDED_DECODER, ...BOUNDED_FILTERS]);
  const ours = await measured(args);
  // The run to compare with is the same command less each argument that equals one of the bounds,
  // wherever it stands. A bound added to either list is therefore dropped here without further
  // change.
  const floor = await measured(args.filter((argument) => !bounds.has(argument)));
  // Each figure divides our run by the unbounded one, so less is better: 6 seconds against 10
  // prints 0.60, under the limit of 0.7.
  const figures = (['seconds', 'megabytes'] as const).map((unit) => {
    const most = unit === 'seconds' ? 0.7 : 0.4;
    const ratio = (ours[unit] / floor[unit]).toFixed(2);
    return `${floor[unit].toFixed(0)} ${unit} without bounds, ${ours[unit].toFixed(0)} with; ${ratio} × (at most ${most})`;
  });
  console.log(`film of ${CLIPS} clips: ${figures.join('. ')}`);
}

/** The peak of its memory is told by Linux only. */
async function measured(args: readonly string[]): Promise<{ seconds: number; megabytes: number }> {
  const begun = performance.now();
  const ffmpeg = spawn('ffmpeg', ['-v', 'error', ...args], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  // With no reading at all the result stays NaN and shows as such in the printed line, where a
  // zero would look like a measurement.
  let kilobytes = Number.NaN;
  const watch = setInterval(() => {
    try {
      const status = readFileSync(`/proc/${ffmpeg.pid}/status`, 'utf8');
      // VmHWM is the highest resident size so far, in kB, so the last sample covers all the
      // earlier ones and only a rise in the final 50 ms can be missed. A status without that line
      // keeps the previous reading.
      kilobytes = Number(/VmHWM:\s+(\d+)/.exec(status)?.[1] ?? kilobytes);
    } catch {
      // It has just ended.
    }
  }, 50);
  const [code] = await once(ffmpeg, 'exit');
  clearInterval(watch);
  // A process ended by a signal has a null code, so it is refused here just like a failing one.
  if (code !== 0) throw new Error(`ffmpeg ended with ${code}`);
  return { seconds: (performance.now() - begun) / 1000, megabytes: kilobytes / 1024 };
}

async function compareDrafts(): Promise<void> {
  const sources = Array.from({ length: PARTS }, (_, index) => join(root, `media-${index}`));
  // The buffer is filled with the file's own path over and over, so the four files differ from one
  // another in content.
  for (const source of sources) writeFileSync(source, Buffer.alloc(PART_BYTES, source));
  const clips = sources.map((_, index) => ({ mediaId: `v${index}`, startTime: index, duration: 1 }));
  const timeline = testTimeline({ v1: clips });
  const assetPaths = new Map(sources.map((source, index) => [`asset:v${index}`, source]));
  const exportRoot = join(root, 'exports');
  const copies = join(root, 'copies');
  // The clock stops before the folders are deleted, so cleaning up costs neither side. Each call
  // leaves one of the two folders at most, hence `force`, and the `mkdirSync` of the next round
  // needs its folder gone.
  const timed = async (work: () => Promise<unknown>) => {
    const begun = performance.now();
    await work();
    const time = performance.now() - begun;
    for (const folder of [exportRoot, copies]) rmSync(folder, { recursive: true, force: true });
    return time;
  };
  let grown = 0;
  const pairs: [copying: number, packing: number][] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const copying = await timed(async () => {
      mkdirSync(copies);
      for (const [index, source] of sources.entries()) await copyFile(source, join(copies, String(index)));
    });
    const before = process.memoryUsage.rss();
    const packing = await timed(async () => {
      const { output } = await exportJianyingDraft({ timeline, assetPaths, exportRoot });
      // An archive smaller than the media put into it would make the packing look faster than it
      // is, so such a round fails instead of being counted.
      if (statSync(output).size < PARTS * PART_BYTES) throw new Error('The archive is too small.');
      grown = Math.max(grown, process.memoryUsage.rss() - before);
    });
    pairs.push([copying, packing]);
  }
  // The best round of each column is kept, as other work on the machine can only add time. From
  // [900, 1200], [800, 1300] and [850, 1100] come 800 and 1100, or 1.38 ×.
  const [copying, packing] = [0, 1].map((at) => Math.min(...pairs.map((pair) => pair[at]!))) as [
    number,
    number,
  ];
  console.log(
    `draft with 1 GiB of media: copying ${copying.toFixed(0)} ms, archive ${packing.toFixed(0)} ms; ` +
      `${(packing / copying).toFixed(2)} × (at most 1.5), ${(grown / 1024 ** 2).toFixed(0)} MiB more memory`,
  );
}
