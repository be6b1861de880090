// Films and voices of this machine: a timeline of four clips against one encode of them by ffmpeg, and a voice library that
// nobody has changed against a look at its file and a copy of the answer.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createMediaAnalysis } from '../desktop/media/media-analysis.ts';
import { createMediaTools } from '../desktop/media/media-tools.ts';
import { FAST_START, H264 } from '../desktop/media/timeline/film-form.ts';
import { renderTimeline } from '../desktop/media/timeline/render-timeline.ts';
import { createCaptionFonts } from '../local-backend/media/timeline/caption-fonts.ts';
import { createVoiceLibraryRepository } from '../local-backend/repositories/voices/voice-library-repository.ts';

/**
 * Two comparisons run one after the other in a shared temporary folder, which is removed even when
 * one fails. The first makes clips with the ffmpeg on the path and times renderTimeline against a
 * single ffmpeg call that joins them. The second fills a voice library once and times its list
 * against a file lookup and a clone. In both, floor and own time are taken in turn, and tell
 * prints their ratio beside a limit that it doesn't enforce.
 */
const CLIPS = 4;
const SECONDS = 3;
const VOICES = 500;
const ROUNDS = 3;
const READS = 200;

const root = mkdtempSync(join(tmpdir(), 'fabrio-local-media-bench-'));
// The functions called here stand further down and are hoisted, but the constants they use are
// not, so those have to stay above this block.
try {
  await compareFilms();
  await compareVoices();
} finally {
  rmSync(root, { recursive: true, force: true });
}

async function compareFilms(): Promise<void> {
  // Blocks until ffmpeg has ended and throws if it fails. With -y, each round may overwrite the
  // floor.mp4 of the round before.
  const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-v', 'error', '-y', ...args]);
  const films = Array.from({ length: CLIPS }, (_, index) => {
    const film = join(root, `${index}.mp4`);
    // Noise and tone differ from clip to clip: the first has strength 4 and 220 Hz, the fourth 7
    // and 880 Hz.
    const noise = `testsrc2=s=1920x1080:r=24:d=${SECONDS},noise=alls=${4 + index}:allf=t`;
    ffmpeg('-f', 'lavfi', '-i', noise, '-f', 'lavfi', '-i', `sine=${220 * (index + 1)}:d=${SECONDS}`, film);
    return film;
  });
  // concat wants its inputs segment by segment, picture before sound: [0:v][0:a][1:v][1:a] and so
  // on, then concat=n=4.
  const joined = `${films.map((_, index) => `[${index}:v][${index}:a]`).join('')}concat=n=${CLIPS}:v=1:a=1[v][a]`;
  const inputs = films.flatMap((film) => ['-i', film]);
  // The encoding options are imported and not written out, so the floor follows when film-form.ts
  // changes.
  const output = [...H264, ...FAST_START, join(root, 'floor.mp4')];
  const tools = createMediaTools({ isPackaged: false, resourceRoot: root });
  const { probeMedia } = createMediaAnalysis(tools, root);
  const context = { tools, probeMedia, exportFolder: join(root, 'exports'), fonts: createCaptionFonts() };
  const clips = films.map((videoUrl) => ({ videoUrl, duration: SECONDS }));
  const [floors, ours]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round += 1) {
    floors.push(
      await timed(() =>
        ffmpeg(...inputs, '-filter_complex', joined, '-map', '[v]', '-map', '[a]', ...output),
      ),
    );
    ours.push(await timed(() => renderTimeline(context, { clips })));
  }
  tell(`a film of ${CLIPS} clips`, Math.min(...ours), Math.min(...floors), 3.5);
}

async function compareVoices(): Promise<void> {
  const library = createVoiceLibraryRepository(root);
  const entries = Array.from({ length: VOICES }, (_, index) => {
    const filePath = join(root, `${index}.wav`);
    // Each voice has a small file of its own, with its number as content, so no two are alike.
    writeFileSync(filePath, String(index));
    return { filePath, referenceText: 'What this voice says. '.repeat(10) };
  });
  // Awaited before the first read, so the library stays unchanged while it is timed. The answer
  // also serves as the object that the floor clones.
  const answer = await library.update({ action: 'upsert', entries });
  const file = join(library.folder, 'voices.sqlite');
  const [floors, ours]: [number[], number[]] = [[], []];
  for (let read = 0; read < READS; read += 1) {
    floors.push(
      await timed(() => {
        statSync(file);
        return structuredClone(answer);
      }),
    );
    // Passed without its object, so list must not depend on this.
    ours.push(await timed(library.list));
  }
  // 200 short reads allow a median, which a few slow ones don't move; the three long film rounds
  // above use their minimum.
  tell(`an unchanged library of ${VOICES} voices`, median(ours), median(floors), 3);
}

function tell(what: string, time: number, floor: number, most: number): void {
  const ratio = (time / floor).toFixed(2);
  console.log(`${what}: ${time.toFixed(2)} ms to ${floor.toFixed(2)} ms; ${ratio} × (at most ${most})`);
}

async function timed(work: () => unknown): Promise<number> {
  const begun = performance.now();
  // Awaiting also accepts plain values, so synchronous and asynchronous work can be timed by the
  // same function.
  await work();
  return performance.now() - begun;
}

function median(values: readonly number[]): number {
  return values.toSorted((one, other) => one - other)[values.length >> 1]!;
}
