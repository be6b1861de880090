// Has the files of an action made, looks at them, and saves them beside the source node.
import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import type {
  MediaTransformRecovery,
  MediaTransformResult,
} from '../../../config/contracts/media/media-transform.ts';
import { newWorkFolder, RECOVERY_FILE } from '../../files/work-folders.ts';
import { materializeSubtitleSource } from '../processing/linked-subtitles.ts';
import type { FreshWriteContext } from '../settlement/fresh-write.ts';
import { settlePreparedMediaBatch } from '../settlement/settle-batch.ts';
import { settleEach } from '../settlement/settle-each.ts';
import type {
  ActionRun,
  CheckedPlans,
  MediaTransformPlan,
  OwnRun,
  PlannedAction,
  SavedTogether,
  SourceMedia,
  TransformRepository,
} from './media-action.ts';
import { plansOf, runPlans } from './run-plans.ts';
import type { KeptWorkError, MediaTransformRunContext } from './transform-operations.ts';
import { withoutPaths } from './without-paths.ts';

/**
 * All that a planned action needs from the service, with the request already checked and the
 * source already read and measured.
 */
export interface PlannedRun {
  readonly actionId: string;
  readonly source: SourceMedia;
  /**
   * Source and place are left out because they are settled only during the run: the source may be
   * replaced by one with its subtitles written out, and place belongs to the work folder.
   */
  readonly given: Omit<ActionRun, 'source' | 'place'>;
  readonly target: Pick<OwnRun, 'sourceNodeId' | 'position' | 'mediaProbe'> &
    Pick<FreshWriteContext, 'projectId' | 'matchesSource'>;
  readonly repository: TransformRepository;
  /** Of the project. */
  readonly staging: string;
  workFolder(name: string): string;
  /** As a task that people see, where a local model takes part. */
  watched<Result>(work: (more: Pick<ActionRun, 'progress' | 'tell'>) => Promise<Result>): Promise<Result>;
  readonly onProgress?: MediaTransformRunContext['onProgress'];
}

/**
 * A UUID without its hyphens: 32 hexadecimal characters that can stand in a file name.
 */
export const newStem = (): string => randomUUID().replaceAll('-', '');

/** The folder goes when the work is done, unless what is in it has to be kept. */
export async function inWorkFolder<Result>(
  workDir: string,
  sourceFolder: string,
  work: (place: ActionRun['place']) => Promise<Result>,
): Promise<Result> {
  // Stays false unless the error names exactly this folder in its recovery, so an error that kept
  // some other folder does not save this one from removal.
  let isKept = false;
  try {
    return await work((fileName) => join(workDir, fileName));
  } catch (error) {
    isKept = (error as KeptWorkError).recovery?.workDir === workDir;
    // A kept error goes on untouched, since its paths are what leads to the files. In other errors
    // the paths of both folders are taken out.
    throw isKept ? error : withoutPaths(error as Error, [workDir, sourceFolder]);
  } finally {
    // A folder that cannot be removed is ignored, or it would hide the result or the first error.
    if (!isKept) await rm(workDir, { recursive: true, force: true }).catch(() => {});
  }
}

/**
 * Makes the files, then saves them one by one or all together. Only a failed save of files that
 * belong together keeps the folder; if making them fails, the folder goes in both cases.
 */
export async function runPlannedAction(
  action: PlannedAction,
  run: PlannedRun,
): Promise<MediaTransformResult> {
  const stem = newStem();
  const together = action.saves === 'each' ? undefined : action.saves;
  // What can't be saved is fetched from there later, and that is done from a project's own folder only.
  const workDir = together
    ? newWorkFolder(run.staging, `${action.source}-processing-`, stem)
    : run.workFolder(stem);
  return inWorkFolder(workDir, dirname(run.source.file), async (place) => {
    const { plans, checked, source } = await madeFiles(action, run, place);
    if (!together) return savedEach(action, run, { plans, source, stem });
    // The catch covers the saving alone. Everything in the plans has been made and checked by
    // then, so the kept files are complete.
    return savedTogether(together, run, { plans, checked, stem }).catch(async (error) => {
      throw await keptWork(error, { plans, ...checked }, together, workDir, run);
    });
  });
}

interface MadeFiles {
  readonly plans: readonly MediaTransformPlan[];
  /**
   * Present only when the recipe answered with a snapshot check beside its plans and not with a
   * bare list.
   */
  readonly checked?: CheckedPlans;
  readonly source: SourceMedia;
}

/**
 * Progress runs from 8 over 12 to 75 while files are made, then to 80. The plan may itself write
 * files, so the work folder is in use before any plan is run.
 */
async function madeFiles(
  action: PlannedAction,
  { given, source: stored, target, watched }: PlannedRun,
  place: ActionRun['place'],
): Promise<MadeFiles> {
  const { settings, progress, transcode } = given;
  const runner = { transcode, mediaProbe: target.mediaProbe };
  progress('processing', 8);
  // An action that handles subtitles itself gets the stored source; for others the source first
  // goes through the subtitle step, which may need the transcoder.
  const source = action.takesSubtitlesApart?.(settings)
    ? stored
    : await materializeSubtitleSource({ ...given, source: stored, place }, runner);
  const planned = await watched(async (more) => action.plan({ ...given, ...more, source, place }));
  const plans = plansOf(planned);
  await runPlans(plans, {
    ...runner,
    // With three plans this reports 33, 54 and 75.
    onDone: (count) => progress('processing', 12 + (63 * count) / plans.length),
  });
  // The last report that can still stop a cancelled run before saving. An operation that shows
  // this stage refuses to be cancelled.
  progress('committing', 80);
  return { plans, source, ...('validateSnapshot' in planned && { checked: planned }) };
}

const savedEach = (
  { recordsTransform }: PlannedAction,
  { target, given, repository, actionId, onProgress }: PlannedRun,
  made: MadeFiles & { stem: string },
): Promise<MediaTransformResult> =>
  settleEach({
    ...target,
    ...made,
    repository,
    actionId,
    ...(recordsTransform && { recordedSettings: given.settings }),
    // Bypasses the throwing progress, so files already saved are not followed by a cancellation
    // from here. Four plans give 85, 90, 94 and 99; 100 is left to the caller.
    onSaved: (count) =>
      onProgress?.({ stage: 'committing', progress: Math.round(80 + (19 * count) / made.plans.length) }),
  });

const savedTogether = (
  { label, unsaved, prepareItems }: SavedTogether,
  { target, given, source, repository, actionId }: PlannedRun,
  { plans, stem, checked }: Omit<MadeFiles, 'source'> & { stem: string },
): Promise<MediaTransformResult> =>
  settlePreparedMediaBatch({
    ...target,
    plans,
    stem,
    repository,
    actionId,
    signal: given.signal,
    unsaved,
    label: label(source.asset),
    ...(checked && { validateSnapshot: checked.validateSnapshot }),
    // Optional: without it the items are saved as they were settled.
    prepareItems: (items) => prepareItems?.(items, { settings: given.settings, plans, stem }),
  });

interface KeptFor extends Pick<PlannedRun, 'actionId' | 'source'> {
  readonly target: Pick<PlannedRun['target'], 'projectId' | 'sourceNodeId'>;
}

/** The finished files stay, with a description beside them: nothing is computed twice for a save that failed. */
export async function keptWork(
  cause: Error,
  { plans, recovery: more }: Pick<CheckedPlans, 'plans' | 'recovery'>,
  { kept }: Pick<SavedTogether, 'kept'>,
  workDir: string,
  { actionId, source, target: { projectId, sourceNodeId } }: KeptFor,
): Promise<KeptWorkError> {
  // Needs at least one plan, because the path of the first output is put on the error below.
  const outputs = plans.map(({ output, kind, mimeType, suffix, attachOnly }) => ({
    path: output,
    kind,
    mimeType,
    role: suffix,
    attachment: attachOnly === true,
  }));
  const sourceAssetId = source.asset.assetId;
  // What the recipe adds is spread first, so it cannot replace the folder, the source or the
  // outputs. The folder named here is what stops inWorkFolder from removing it.
  const recovery: MediaTransformRecovery = {
    ...more,
    retryGeneration: false,
    workDir,
    sourceNodeId,
    sourceAssetId,
    outputs,
  };
  const record = { ...recovery, projectId, actionId, failure: cause.message };
  // If the description cannot be written, the caller still gets the error with the same recovery
  // details.
  await writeFile(join(workDir, RECOVERY_FILE), JSON.stringify(record)).catch(() => {});
  return Object.assign(failure(kept.code, kept.values, { cause }), {
    recovery,
    recoverableOutputPath: outputs[0]!.path,
    retryGeneration: false as const,
  });
}
