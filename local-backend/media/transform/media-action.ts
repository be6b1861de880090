/*
 * What an action on a picture, a sound or a video is made of. `config/contracts/media/media-actions.ts` names them all. To
 * add one:
 * 1. Write its recipe in `media/recipes/`: settings and the measured source in, plans out. A plan is one file to come:
 *    what it is, where it goes, and the arguments with which ffmpeg writes it (the output path is the last of them).
 *    `recipes/video-resize.ts` is an example. What is pure (filters, argument lists) is a function of its own.
 * 2. Give it a row in `action-table.ts`, under the name by which callers ask for it.
 * The service runs the plans, checks the files, saves them beside the source node and cleans up. It knows no action by
 * its name.
 */
import type {
  AssetImportItem,
  AssetUpdateAnswer,
  ManagedAssetUpdate,
} from '../../../config/contracts/asset-operations.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { Failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type {
  MediaTransformRecovery,
  MediaTransformResult,
} from '../../../config/contracts/media/media-transform.ts';
import type {
  CanonicalPatchAnswer,
  CanonicalPatchRequest,
  ProjectSnapshot,
} from '../../../config/contracts/project-answers.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { FilmReport } from '../../assets/film-colors.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import type { MediaKind } from '../../files/file-identity.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import type { MediaRuntimes } from '../runtimes/media-runtimes.ts';
import type { RecognitionTelemetry } from '../runtimes/recognition.ts';
import type { FreshWriteContext } from '../settlement/fresh-write.ts';
import type { ImportingRepository } from '../settlement/importing-repository.ts';
import type { ResolvedSubtitleFile } from '../subtitle-file.ts';

/** One row of the table. */
export type MediaAction = PlannedAction | OwnAction | NodeAction;

interface ActionBase {
  readonly source: MediaKind;
  /** Checks what a caller set, and fills in the rest. Throws the code of what is wrong; runs before anything else. */
  settings(given: unknown): JsonObject;
  /** The task under which people see a local model at work, and end it; nothing when none takes part. */
  inference?(settings: JsonObject): InferenceTask | undefined;
}

export interface InferenceTask {
  readonly kind: MediaKind;
  readonly label: string;
  /** What is said of a recogniser until it says more itself. */
  readonly phase?: string;
}

/** What it answers is no file for the canvas, or comes there in a way of its own. */
export interface OwnAction extends ActionBase {
  perform(run: OwnRun): Promise<unknown>;
  /** Whether a caller may have the answer alone, and nothing in the project. */
  readonly answersReference?: true;
}

/** Makes something of what a node holds itself, and of no file. */
export interface NodeAction extends Omit<ActionBase, 'source'> {
  /** Recognises such a node. */
  shows(node: CanvasNode): boolean;
  performOnNode(run: NodeRun): Promise<MediaTransformResult>;
}

export interface PlannedAction extends ActionBase {
  plan(run: ActionRun): Plans | Promise<Plans>;
  /** One by one, keeping those that were saved when a later one fails; or all together or none. */
  readonly saves: 'each' | SavedTogether;
  /** Of a video with linked subtitles: whether it is given as it is. Otherwise they stand in its picture. */
  takesSubtitlesApart?(settings: JsonObject): boolean;
  /** Whether each result keeps a record of the settings and sizes that made it. */
  readonly recordsTransform?: true;
  /** Answers a short taste of the result to a caller who asks for one; nothing is saved. */
  preview?(run: ActionRun): Promise<unknown>;
}

export type Plans = readonly MediaTransformPlan[] | CheckedPlans;

/** Only of files that are saved together. */
export interface CheckedPlans {
  readonly plans: readonly MediaTransformPlan[];
  /** Throws when what they were made of has changed. Asked on each state of the project that they might be saved in. */
  validateSnapshot(snapshot: ProjectSnapshot): void | Promise<void>;
  /** What else there is to say of the kept files when they can't be saved. */
  readonly recovery?: Partial<MediaTransformRecovery>;
}

/** Finished files that can't be saved stay on disk. */
export interface SavedTogether {
  /** Begins the name of each result. */
  label(source: ProjectAsset): string;
  /** The code of the failure when the files could not be saved. */
  readonly unsaved: string;
  /** What a caller is told then. */
  readonly kept: Failure;
  /** May link the items to each other. */
  prepareItems?(items: AssetImportItem[], batch: PreparedBatch): void | Promise<void>;
}

export interface PreparedBatch {
  readonly settings: JsonObject;
  /** In the order of the items. */
  readonly plans: readonly MediaTransformPlan[];
  /** Part of all names that the files get in the project. */
  readonly stem: string;
}

/** For recipes that bind their results to more of the project than the source. */
export interface RunProject {
  readonly projectId: string;
  readonly repository: TransformRepository;
  readonly storage: TransformStorage;
  readonly mediaProbe: MediaProbeService;
  readonly sourceNodeId: string;
  readonly operationId?: string | undefined;
}

/** What a recipe is given. */
export interface ActionRun {
  readonly settings: JsonObject;
  readonly source: SourceMedia;
  /** A path in the folder of this run, which is removed with all that is in it once the results are saved. */
  place(fileName: string): string;
  readonly project: RunProject;
  /** Runs ffmpeg while planning, to measure something: it ends with the action. Plans are run by the service. */
  readonly transcode: RunTranscoder;
  /** Another asset of the project with its file; nothing when it is gone or has none. */
  readAsset(assetId: string): Promise<{ asset: ProjectAsset; file: string } | undefined>;
  /** All of the project; the latest first. */
  listAssets(): Promise<readonly ProjectAsset[]>;
  /** A file of subtitles of the project; throws what is wrong with it. */
  readSubtitles(assetId: string): Promise<ResolvedSubtitleFile>;
  /** The models of this machine; one that is missing is not installed. */
  readonly runtimes: MediaRuntimes;
  readonly signal?: AbortSignal;
  progress(stage: MediaStage, percent: number): void;
  /** What a local model is at, for those who watch its task. */
  tell(telemetry: RecognitionTelemetry): void;
}

/** What an action is given that sees to everything itself. */
export interface OwnRun extends Omit<ActionRun, 'place'>, Omit<FreshWriteContext, 'signal'> {
  readonly repository: TransformRepository;
  readonly storage: TransformStorage;
  readonly mediaProbe: MediaProbeService;
  readonly sourceNodeId: string;
  readonly position: unknown;
  readonly referenceOnly: boolean;
  /** Does the work unless somebody is at it under the same name: then it throws the sentence. */
  alone<Result>(name: string, busy: string, work: () => Promise<Result>): Promise<Result>;
}

export interface NodeRun
  extends Omit<
    OwnRun,
    'source' | 'referenceOnly' | 'readAsset' | 'listAssets' | 'readSubtitles' | 'tell' | 'project' | 'alone'
  > {
  /** Removed with all that is in it when the run ends. */
  readonly workDir: string;
  /** Names the results. */
  readonly stem: string;
}

export type TransformRepository = ImportingRepository & {
  listAssets(projectId: string): Promise<readonly ProjectAsset[]>;
  canonicalPatch(projectId: string, request: CanonicalPatchRequest): Promise<CanonicalPatchAnswer>;
  updateManagedAsset(projectId: string, update: ManagedAssetUpdate): Promise<AssetUpdateAnswer>;
};
export type TransformStorage = Pick<
  ProjectFileStorage,
  'projectsRoot' | 'resolveAsset' | 'roots' | 'hashFile' | 'readText'
>;

/** What is absent could not be measured: a recipe that needs it throws its code. */
export interface SourceMedia {
  readonly asset: ProjectAsset;
  readonly file: string;
  /** Of a picture or a video, as people see it: a portrait photo is higher than wide, however it is stored. */
  readonly width?: number;
  readonly height?: number;
  /** Of a video, in seconds. */
  readonly duration?: number;
  /** Of a video, in seconds: its sound may go on. */
  readonly pictureEnd?: number;
  /** Of a video: the kinds of its streams ("video", "audio", "subtitle"). */
  readonly streams?: readonly string[];
  /** Of a video: what ffprobe tells of it. */
  readonly report?: FilmReport;
}

export type MediaStage = 'preparing' | 'transcribing' | 'processing' | 'committing' | 'completed';

export type RunTranscoder = (
  args: readonly string[],
  options?: { timeout?: number },
) => Promise<{ stdout: string; stderr: string }>;

export type MediaTransformPlan = PlannedOutput & (TranscoderRun | { readonly prepared: true });

export interface PlannedOutput {
  readonly kind: MediaKind | 'file';
  readonly mimeType: string;
  /** With its leading dot. */
  readonly extension: string;
  /** From `place`. */
  readonly output: string;
  /** The part that this result has among those of the action. */
  readonly suffix: string;
  /** How the label ends, where it isn't the suffix. */
  readonly named?: string;
  readonly provenance?: JsonObject;
  readonly metadata?: JsonObject;
  /** The picture must come out with exactly this size, or the action fails with the code. */
  readonly exactly?: { width: number; height: number; otherwise: string };
  /** A video that shows what the source shows, at the same times: subtitles that belong to the source go with it. */
  readonly keepsSubtitles?: true;
  /** Saved without a node of its own. Only among files that are saved together, as the next one. */
  readonly attachOnly?: true;
  /** Saved as an asset of its own, even when the project has the same bytes. */
  readonly forceCopy?: true;
  /** A layer of a picture: the file that lists all of them. */
  readonly layerManifest?: string;
  /** A cut-out that can be refined later: what it shares with the selection behind it. */
  readonly nativeSelection?: SelectionBinding;
}

export interface SelectionBinding {
  readonly actionId: string;
  readonly settings: JsonObject;
  /** The picture that was worked on. */
  readonly source: { readonly assetId: string; readonly sha256: string; readonly contentVersion: number };
  readonly dimensions: readonly [width: number, height: number];
  /** The file that lists what belongs to the selection. */
  readonly manifest: string;
}

export interface TranscoderRun {
  readonly args: readonly string[];
  /**
   * Asked after each failed attempt, with the text of its failure and the number of attempts so far: answers other
   * arguments to try, nothing to let the failure stand, or throws a clearer one. An attempt that left no file fails with
   * "MEDIA_TRANSFORM_OUTPUT_MISSING".
   */
  otherwise?(failure: string, attempts: number): readonly string[] | undefined;
}
