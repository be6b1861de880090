// Runs a row of the table on a real file, for tests: what came out is looked at, not the arguments.
import { execFileSync } from 'node:child_process';
import { createHash, randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { createMediaProbeService } from '../../assets/media-probe-service.ts';
import type { TestMedia } from '../test-media.ts';
import { run, runWithCandidates } from '../tools/transcoder.ts';
import { MEDIA_ACTIONS } from '../transform/action-table.ts';
import type { ActionRun, MediaTransformPlan, PlannedAction, SourceMedia } from '../transform/media-action.ts';
import { plansOf, runPlans } from '../transform/run-plans.ts';
import { measuredSource } from '../transform/transform-source.ts';

export const mediaProbe = createMediaProbeService();

export interface RecipeRunner {
  (actionId: string, file: string, settings?: object): Promise<readonly MediaTransformPlan[]>;
  /** What a recipe is given. */
  prepare(actionId: string, file: string, settings?: object): Promise<ActionRun>;
}

/** `assets` are the other files of the project. */
export function recipeRunner(media: TestMedia, assets: Readonly<Record<string, string>> = {}): RecipeRunner {
  const transcode: ActionRun['transcode'] = (args, options) =>
    runWithCandidates(['ffmpeg'], args, run, options);

  const measured = new Map<string, SourceMedia>();

  async function prepare(actionId: string, file: string, settings: object = {}): Promise<ActionRun> {
    const action = MEDIA_ACTIONS.get(actionId) as PlannedAction;
    const folder = join(media.folder, randomUUID());
    mkdirSync(folder);
    const { source: kind } = action;
    if (!measured.has(file)) {
      const asset = assetOf(file, 'asset:source', kind);
      measured.set(file, await measuredSource({ asset, file }, kind, mediaProbe));
    }
    return {
      settings: action.settings(settings),
      source: measured.get(file)!,
      place: (name) => join(folder, name),
      transcode,
      async readAsset(assetId) {
        if (assetId === 'asset:source') return measured.get(file);
        const found = assets[assetId];
        const kindOf = found?.endsWith('.cube') ? 'file' : 'image';
        return found === undefined ? undefined : { asset: assetOf(found, assetId, kindOf), file: found };
      },
      listAssets: async () => [],
      readSubtitles: () => Promise.reject(new Error('no subtitles here')),
      runtimes: {},
      progress() {},
      tell() {},
      // No recipe that is tested here looks further into it.
      project: { mediaProbe } as ActionRun['project'],
    };
  }

  async function perform(actionId: string, file: string, settings?: object) {
    const { plan } = MEDIA_ACTIONS.get(actionId) as PlannedAction;
    const plans = plansOf(await plan(await prepare(actionId, file, settings)));
    await runPlans(plans, { transcode, mediaProbe, onDone() {} });
    return plans;
  }
  return Object.assign(perform, { prepare });
}

export interface Pixels {
  width: number;
  height: number;
  /** Red, green, blue and opacity. */
  at(x: number, y: number): number[];
}

/** Of a picture, or of the frame of a video at a time. */
export function pixelsOf(file: string, time = 0): Pixels {
  const input = time > 0 ? ['-ss', String(time), '-i', file] : ['-i', file];
  const picture = ['-frames:v', '1', '-c:v', 'pam', '-pix_fmt', 'rgba', '-f', 'image2pipe', '-'];
  const pam = execFileSync('ffmpeg', ['-v', 'error', ...input, ...picture], { maxBuffer: 64 * 1024 ** 2 });
  const end = pam.indexOf('ENDHDR\n') + 'ENDHDR\n'.length;
  const header = pam.toString('latin1', 0, end);
  const side = (name: string) => Number(new RegExp(`${name} (\\d+)`).exec(header)?.[1]);
  const [width, height, bytes] = [side('WIDTH'), side('HEIGHT'), pam.subarray(end)];
  const at = (x: number, y: number) => [...bytes.subarray((y * width + x) * 4, (y * width + x) * 4 + 4)];
  return { width, height, at };
}

/** The digest of every frame as it is stored, or of all sound. */
export const framesOf = (file: string, stream = '0:v', more: readonly string[] = []): string[] =>
  execFileSync('ffmpeg', ['-v', 'error', '-i', file, '-map', stream, ...more, '-f', 'framemd5', '-'])
    .toString()
    .split('\n')
    .filter((line) => line && !line.startsWith('#'))
    .map((line) => line.split(',').at(-1)!.trim());

/** The numbers of the frames that are not what they were; none may be missing. */
export function changedFrames(before: string, after: string): number[] {
  const [old, now] = [before, after].map((file) => framesOf(file, '0:v', ['-pix_fmt', 'yuv420p']));
  if (old!.length !== now!.length) throw new Error(`${old!.length} frames became ${now!.length}`);
  return old!.flatMap((frame, index) => (frame === now![index] ? [] : [index]));
}

/** As many as there are, of one channel. */
export function samplesOf(file: string): Int16Array {
  const raw = ['-ac', '1', '-f', 's16le', '-'];
  const bytes = execFileSync('ffmpeg', ['-v', 'error', '-i', file, ...raw], { maxBuffer: 64 * 1024 ** 2 });
  return new Int16Array(new Uint8Array(bytes).buffer);
}

const assetOf = (file: string, assetId: string, kind: string): ProjectAsset => ({
  assetId,
  kind,
  sha256: createHash('sha256').update(readFileSync(file)).digest('hex'),
});
