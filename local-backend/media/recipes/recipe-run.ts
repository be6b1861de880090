// Runs a row of the table on a real file, for tests: what came out is looked at, not the arguments.
import { execFileSync } from 'node:child_process';
import { createHash, randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { createMediaProbeService } from '../probe/media-probe-service.ts';
import type { TestMedia } from '../test-media.ts';
import { run, runWithCandidates } from '../tools/transcoder.ts';
import { MEDIA_ACTIONS } from '../transform/action-table.ts';
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';
import { runPlans } from '../transform/run-plans.ts';

export const mediaProbe = createMediaProbeService();

/**
 * A function that also carries `prepare`: call it to have the action carried out, or use `prepare`
 * to look at the input alone.
 */
export interface RecipeRunner {
  (actionId: string, file: string, settings?: object): Promise<readonly MediaTransformPlan[]>;
  /** What a recipe is given. */
  prepare(actionId: string, file: string, settings?: object): Promise<ActionRun>;
}

/** `assets` are the other files of the project. */
export function recipeRunner(media: TestMedia, assets: Readonly<Record<string, string>> = {}): RecipeRunner {
  const transcode: ActionRun['transcode'] = (args, options) =>
    runWithCandidates(['ffmpeg'], args, run, options);

  async function prepare(actionId: string, file: string, settings: object = {}): Promise<ActionRun> {
    // An id that the table doesn't have ends in a TypeError at the next use of `action`.
    const action = MEDIA_ACTIONS.get(actionId)!;
    // Each call gets a folder of its own, so two runs in one test can use the same output names.
    const folder = join(media.folder, randomUUID());
    mkdirSync(folder);
    const { source: kind } = action;
    // Sound isn't probed; its width, height and duration stay undefined.
    const size = kind === 'audio' ? {} : await mediaProbe.inspect(file, kind);
    const { duration, width, height } = size as { duration?: number; width?: number; height?: number };
    return {
      settings: action.settings(settings),
      source: { asset: assetOf(file, 'asset:source', kind), file, width, height, duration },
      place: (name) => join(folder, name),
      transcode,
      async readAsset(assetId) {
        // An unknown id is answered with undefined, not with an error. The ending decides the
        // kind: `.cube` is a file, the rest count as images.
        const found = assets[assetId];
        const kindOf = found?.endsWith('.cube') ? 'file' : 'image';
        return found === undefined ? undefined : { asset: assetOf(found, assetId, kindOf), file: found };
      },
      progress() {},
    };
  }

  // The plans are returned after `runPlans` has ended, so a test can open their outputs at once.
  async function perform(actionId: string, file: string, settings?: object) {
    const plans = await MEDIA_ACTIONS.get(actionId)!.plan(await prepare(actionId, file, settings));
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
  /**
   * Row by row from the top, four bytes for a pixel.
   */
  bytes: Buffer;
}

/** Of a picture, or of the frame of a video at a time. */
export async function pixelsOf(file: string, time = 0): Promise<Pixels> {
  // Ahead of `-i`, `-ss` seeks in the input instead of decoding and dropping all that comes
  // before.
  const input = time > 0 ? ['-ss', String(time), '-i', file] : ['-i', file];
  // The limit of 64 MiB is enough for 4096 x 4096 pixels of four bytes; more makes the call throw.
  const bytes = execFileSync(
    'ffmpeg',
    ['-v', 'error', ...input, '-frames:v', '1', '-f', 'rawvideo', '-pix_fmt', 'rgba', '-'],
    { maxBuffer: 64 * 1024 ** 2 },
  );
  // Raw video has no header, so the width that finds a row comes from the probe.
  const { width = 0, height = 0 } = await mediaProbe.inspect(file);
  // In a picture 40 wide, (1, 2) begins at byte (2 * 40 + 1) * 4 = 324.
  const at = (x: number, y: number) => [...bytes.subarray((y * width + x) * 4, (y * width + x) * 4 + 4)];
  return { width, height, at, bytes };
}

/** As many as there are, of one channel. */
export function samplesOf(file: string): Int16Array {
  const raw = ['-ac', '1', '-f', 's16le', '-'];
  const bytes = execFileSync('ffmpeg', ['-v', 'error', '-i', file, ...raw], { maxBuffer: 64 * 1024 ** 2 });
  // The copy has a buffer of its own that starts at the first sample. A Buffer may be a view into
  // a larger one, whose other bytes would be read as sound.
  return new Int16Array(new Uint8Array(bytes).buffer);
}

/**
 * The digest is that of the real content, so recipes that compare it can be tested.
 */
const assetOf = (file: string, assetId: string, kind: string): ProjectAsset => ({
  ...{ assetId, kind, sha256: createHash('sha256').update(readFileSync(file)).digest('hex') },
});

export type Settings = JsonObject;
