// Makes a film of a drawing: a program draws each frame, in the places that the preview shows, and ffmpeg takes its pixels.
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type DrawingScene,
  drawingFrame,
  drawingPaperPixels,
  drawingSoundPcm,
  drawingSoundWave,
} from '../../../../config/contracts/drawingAnimation.ts';
import { callerText, failure, failureOf, finding } from '../../../../config/contracts/failure.ts';
import { WRITTEN_COLORS, WRITTEN_COLORS_AND_ALPHA } from '../../../assets/film-colors.ts';
import { firstUsableBinary, resolveMediaBinaryCandidates } from '../../../processes/media-binaries.ts';
import { createPythonFinder, missingPython, type PythonModule } from '../find-python.ts';
import { findFont, findWorker, type WorkerFolders, within } from '../worker-folders.ts';
import { type FrameProgram, runFramePipe } from './frame-pipe.ts';

export interface DrawingRuntimeOptions extends WorkerFolders {
  /** Holds the application's own Python. */
  readonly pythonRoot?: string;
  /** Holds `media-tools.json`. */
  readonly configRoot?: string;
  readonly ffmpegCandidates?: readonly string[];
}

export interface DrawingRenderJob {
  /** It has been normalised. */
  readonly scene: DrawingScene;
  /** The files of its pictures, by asset. */
  readonly images: Readonly<Record<string, string>>;
  /** And of its sounds. */
  readonly sounds?: Readonly<Record<string, string>>;
  readonly output: string;
  readonly workDir: string;
  /** Without background and paper, for films that lie over others. */
  readonly alpha: boolean;
  /** The film that the drawing lies over, from that second on. Its sound is heard. */
  readonly under?: { readonly file: string; readonly start: number; readonly hasSound: boolean };
}

export interface DrawingRenderOptions {
  readonly signal?: AbortSignal;
  onProgress?(percent: number): void;
}

export type DrawingRenderer = ReturnType<typeof createDrawingAnimationRuntime>;

const TIMEOUT_MS = 10 * 60_000;
const TIMED_OUT = 'drawing_film_timeout';
const MISSING = 'drawing_film_tools_missing';
const MODULES: readonly PythonModule[] = ['PIL'];
/**
 * Counted from the end, where a program usually says why it stopped.
 */
const LONGEST_REASON = 4000;
const QUIET = ['-hide_banner', '-loglevel', 'error', '-y'];
/**
 * This ProRes profile is 4444, which can carry alpha; the H.264 arguments below write yuv420p,
 * which can't.
 */
const TRANSPARENT = ['-vf', WRITTEN_COLORS_AND_ALPHA, '-c:v', 'prores_ks', '-profile:v', '4'];
/**
 * Kept apart from `-vf` because a drawing over a film takes its picture from a filter graph, and
 * ffmpeg refuses a simple filter on such a stream.
 */
const H264 = ['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '18', '-pix_fmt', 'yuv420p'];
const OPAQUE = ['-vf', WRITTEN_COLORS, ...H264];

/**
 * Nothing is searched for until a film is rendered; each render resolves its tools anew, so one
 * installed meanwhile can be found.
 */
export function createDrawingAnimationRuntime(options: DrawingRuntimeOptions = {}) {
  const { resourceRoot, pythonRoot, configRoot, env = process.env } = options;
  const findPython = createPythonFinder(options);

  async function resolveRuntime({ layers }: DrawingScene) {
    const python = process.platform === 'win32' ? 'python.exe' : 'python3';
    const interpreter = await findPython({
      variable: 'FABRIO_DRAWING_PYTHON',
      modules: MODULES,
      before: [within(pythonRoot, python), within(resourceRoot, 'app-python', python)],
    });
    const worker = findWorker('drawing-animation/render.py', options);
    const font = findFont('FABRIO_DRAWING_FONT', options);
    const ffmpeg = firstUsableBinary(
      options.ffmpegCandidates ??
        resolveMediaBinaryCandidates('ffmpeg', { resourcesRoot: resourceRoot, env }),
    );
    // A font is demanded only for a scene with text; without one the job simply carries none.
    const needsFont = layers.some(({ type }) => type === 'text');
    if (!worker || !ffmpeg || (needsFont && !font)) throw failure(MISSING);
    // Missing Python has a failure of its own, which names the modules needed and is raised only
    // once the other tools are there.
    if (!interpreter) throw missingPython(MODULES, { configRoot, text: callerText(finding(MISSING)) });
    return { interpreter, worker, font, ffmpeg };
  }

  async function render(
    { scene, images, sounds = {}, output, workDir, under, alpha: isAlone }: DrawingRenderJob,
    { signal, onProgress }: DrawingRenderOptions = {},
  ): Promise<{ frameCount: number }> {
    if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
    const { interpreter, worker, font, ffmpeg } = await resolveRuntime(scene);
    const { width, height, fps, duration } = scene;
    // Rounded up, so that a started frame is still drawn: 2.5 seconds at 25 frames a second are
    // 62.5, and make 63.
    const frameCount = Math.ceil(fps * duration);
    // A drawing over a film needs see-through pixels on their way to ffmpeg, even though the
    // finished film is opaque. `isAlone` is what decides between the transparent and the opaque
    // output.
    const alpha = isAlone || under !== undefined;

    // Three answers for the worker: a path to the grain, false when alpha rules paper out, and
    // undefined when the scene yields no grain, which `JSON.stringify` leaves out of the job.
    let paper: string | false | undefined = alpha ? false : undefined;
    const grain = alpha ? undefined : drawingPaperPixels(scene);
    if (grain) {
      paper = join(workDir, 'drawing-paper.rgb');
      await writeFile(paper, grain);
    }
    const job = join(workDir, 'drawing-job.json');
    await writeFile(job, JSON.stringify({ scene, images, font, paper, alpha }));
    // Sound made from the scene itself, unlike the files in `sounds`. Without samples no file is
    // written, and no input may name it.
    const samples = drawingSoundPcm(scene);
    const cues = join(workDir, 'drawing-cues.wav');
    if (samples) await writeFile(cues, drawingSoundWave(samples));

    // The error is the program's last words, else the error of starting it, else its exit code.
    const program = (command: string, args: readonly string[]): FrameProgram => ({
      command,
      args,
      env: { ...env, OMP_NUM_THREADS: '1' },
      failed: (words, { code, error }) =>
        words
          ? new Error(words.slice(-LONGEST_REASON))
          : (error ?? failure('drawing_program_ended', { exit: String(code) })),
    });
    // Raw pixels have no header, so format and size must match what the worker writes: four bytes
    // a pixel with alpha, three without.
    const pixels = ['-f', 'rawvideo', '-pix_fmt', alpha ? 'rgba' : 'rgb24', '-s:v', `${width}x${height}`];
    // Also needed on the output: the film below and the mixed sound are both padded without end,
    // and only this stops them.
    const length = ['-t', String(duration)];
    // Standing before `-i`, both options apply to reading: ffmpeg jumps to `start` and takes no
    // more than the drawing's length.
    const film = under && ['-ss', String(under.start), ...length, '-i', under.file];
    // The film is the base and the drawing, input 0, goes on top. `filmUnder` reads input 1, so
    // the film must come right after the pixels.
    const seen = under && `${filmUnder(scene)}[film];[film][0:v]overlay=format=yuv420[seen]`;
    // The order here is the order of the sound inputs; `mixed` counts on it to number them.
    const heard: HeardFile[] = [
      ...(under?.hasSound ? [{ input: film!, time: 0, gain: 1 }] : []),
      ...(samples ? [{ input: ['-i', cues], time: 0, gain: 1 }] : []),
      ...(scene.sounds ?? []).map(({ assetId, time, gain }) => ({
        input: [...length, '-i', sounds[assetId]!],
        time,
        gain,
      })),
    ];
    // The film is the first of them, with or without a sound.
    const inputs = [...(film && !under.hasSound ? [film] : []), ...heard.map(({ input }) => input)];
    // Input 0 is the pixels, and a silent film shifts the sounds by one. With a silent film, cues
    // and one sound there are 3 inputs and 2 heard, so the first sound is input 2; were the film
    // heard too, it would be 3 - 3 + 1 = 1.
    const graph = [...(seen ? [seen] : []), ...mixed(heard, inputs.length - heard.length + 1)];
    const track = heard.length > 0 ? ['-map', '[heard]', '-c:a', 'aac', '-b:a', '160k', ...length] : ['-an'];
    try {
      await runFramePipe({
        encoder: program(ffmpeg, [
          ...[
            ...QUIET,
            ...pixels,
            '-r',
            String(fps),
            '-i',
            'pipe:0',
            ...inputs.flat(),
            ...(graph.length > 0 ? ['-filter_complex', graph.join(';')] : []),
            ...['-map', seen ? '[seen]' : '0:v:0', ...track],
          ],
          ...(seen ? [...H264, ...length] : isAlone ? TRANSPARENT : OPAQUE),
          ...['-threads', '1', '-movflags', '+faststart', output],
        ]),
        artist: program(interpreter, ['-I', '-B', '-X', 'utf8', worker, job]),
        lines: frameLines(scene, frameCount, onProgress),
        signal,
        timeout: TIMEOUT_MS,
        timedOut: TIMED_OUT,
      });
    } catch (error) {
      // Cancelling and running out of time keep their own errors, so that a caller can tell them
      // apart; all else is wrapped, with the reason inside.
      const reason = failureOf(error);
      if (signal?.aborted || reason.code === TIMED_OUT) throw error;
      throw failure('drawing_film_failed', { reason }, { cause: error });
    }
    return { frameCount };
  }

  return Object.freeze({ render });
}

/** The last picture of a film that ends sooner stays. */
const filmUnder = ({ width, height, fps }: DrawingScene): string =>
  `[1:v:0]fps=${fps},scale=${width}:${height},setsar=1,tpad=stop=-1:stop_mode=clone`;

interface HeardFile {
  /**
   * Whole ffmpeg arguments, `-i` included, as they are spread into the command.
   */
  readonly input: readonly string[];
  /** Seconds of the drawing. */
  readonly time: number;
  /**
   * A factor: 1 leaves the sound as it is.
   */
  readonly gain: number;
}

/** All at once, as loud as each is; silence follows the last one. */
function mixed(heard: readonly HeardFile[], first: number): string[] {
  // Without filters there is no `[heard]`, which is why the caller then passes `-an`.
  if (heard.length === 0) return [];
  const placed = heard.map(({ time, gain }, index) => {
    // In milliseconds, so 1.5 seconds become `adelay=1500`; `all=1` delays both channels, not just
    // the first.
    const delay = Math.round(time * 1000);
    return `[${first + index}:a:0]aformat=sample_rates=48000:channel_layouts=stereo,adelay=${delay}:all=1,volume=${gain}[s${index}]`;
  });
  const all = heard.map((_, index) => `[s${index}]`).join('');
  return [...placed, `${all}amix=inputs=${heard.length}:normalize=0,apad[heard]`];
}

/** Where every layer stands, frame by frame; news of it once a second of the film. */
function* frameLines(
  scene: DrawingScene,
  count: number,
  onProgress?: (percent: number) => void,
): Generator<string> {
  for (let index = 0; index < count; index += 1) {
    // Progress runs from 8 to below 73. With 60 frames at 30 a second it tells 8 and then 40.5.
    if (index % scene.fps === 0) onProgress?.(8 + (65 * index) / count);
    const poses = drawingFrame(scene, index / scene.fps).map(({ id, x, y, rotation, scale, opacity }) => ({
      id,
      x,
      y,
      rotation,
      scale,
      opacity,
    }));
    // One line is one frame: JSON escapes line breaks inside texts, so the only real one ends the
    // line. Being a generator, it works out poses as the pipe asks for them.
    yield `${JSON.stringify(poses)}\n`;
  }
}
