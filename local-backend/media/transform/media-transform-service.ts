/*
 * Runs media actions on canvas nodes and library voices and returns what they produced. A request
 * that names a voice goes to transcription; any other is checked and then handled by the kind of
 * its action: work on a node, work the action performs itself, a preview, or a plan whose files
 * are made and then saved. Direct calls and started operations take the same entry, which joins
 * their abort signals and remembers each run until it ends. That is how dispose can stop them and
 * wait.
 */
import { dirname } from 'node:path';
import type { AssetImportBatch } from '../../../config/contracts/asset-operations.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { requireProjectId } from '../../../config/contracts/identifiers.ts';
import { type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import { audioTranscriptionSettings } from '../../../config/contracts/media/audio-transcription.ts';
import type {
  MediaTransformRequest,
  MediaTransformResult,
} from '../../../config/contracts/media/media-transform.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { createWorkFolders } from '../../files/work-folders.ts';
import { resolveMediaBinaryCandidates } from '../../processes/media-binaries.ts';
import { scopedCanvasRepository } from '../../repositories/canvases/scoped-canvas-repository.ts';
import type { VoiceLibraryRepository } from '../../repositories/voices/voice-library-repository.ts';
import { requireVoiceScope, transcribeVoiceReference } from '../processing/transcription/voice-reference.ts';
import { clearLostRecognitions } from '../processing/transcription/work-files.ts';
import type { MediaRuntimes } from '../runtimes/media-runtimes.ts';
import { resolveSubtitleFile } from '../subtitle-file.ts';
import { type Execute, run, runWithCandidates } from '../tools/transcoder.ts';
import { MEDIA_ACTIONS } from './action-table.ts';
import { runInference } from './inference-run.ts';
import type {
  ActionRun,
  MediaAction,
  NodeAction,
  TransformRepository,
  TransformStorage,
} from './media-action.ts';
import { inWorkFolder, newStem, runPlannedAction } from './planned-run.ts';
import { createTransformOperations, type MediaTransformRunContext } from './transform-operations.ts';
import { measuredSource, readSource, readStoredAsset, showsAsset } from './transform-source.ts';
import { withoutPaths } from './without-paths.ts';

/**
 * Only the repository, the storage and the probe have to be given. The action table, the ffmpeg
 * candidates and the way a process is executed fall back to defaults, so a test can replace each
 * of them alone.
 */
export interface MediaTransformCollaborators {
  repository: TransformRepository;
  storage: TransformStorage;
  mediaProbe: MediaProbeService;
  runtimes?: MediaRuntimes;
  voiceLibrary?: VoiceLibraryRepository;
  actions?: ReadonlyMap<string, MediaAction>;
  ffmpegCandidates?: readonly string[];
  execute?: Execute;
  tempRoot?: string;
}

/** What is brought in so is the agent's own step. The repository finds its operations by name: they can't be copied. */
const importingForAgent = (repository: TransformRepository): TransformRepository =>
  Object.create(repository, {
    importAssets: {
      // The mark is spread last, so a batch cannot bring its own value for it. The call goes to
      // the wrapped repository itself, not to this derived object, which would call itself without
      // end.
      value: (projectId: string, batch: AssetImportBatch) =>
        repository.importAssets(projectId, { ...batch, byAgent: true }),
    },
  });

/** As a run has it, whoever asked for it. */
interface OpenRun extends MediaTransformRunContext {
  /**
   * Required here although a caller may leave it out: progress and the transcoder read it without
   * asking whether it exists.
   */
  readonly signal: AbortSignal;
  cancel(): void;
}

export type MediaTransformService = ReturnType<typeof createMediaTransformService>;

export function createMediaTransformService({
  repository,
  storage,
  mediaProbe,
  runtimes = {},
  voiceLibrary,
  actions = MEDIA_ACTIONS,
  ffmpegCandidates = resolveMediaBinaryCandidates('ffmpeg'),
  execute = run,
  tempRoot,
}: MediaTransformCollaborators) {
  // Refused when the service is created, so a missing collaborator does not first show in the
  // middle of a run.
  if (!repository || !storage) throw new Error('MEDIA_TRANSFORM_AUTHORITY_REQUIRED');
  const workFolder = createWorkFolders(tempRoot);
  // Started once per service. Actions that perform their own work and voice runs wait for this
  // same promise before they begin; planned, preview and node actions do not.
  const lostRecognitions = clearLostRecognitions(storage, voiceLibrary?.folder);

  // Throws on an invalid project id or an unknown action. Both the early check of a started
  // operation and the run itself come through here, so they refuse the same requests.
  function requireAction({ projectId: named, actionId }: MediaTransformRequest) {
    const projectId = requireProjectId(named);
    const action = actions.get(actionId);
    if (!action) throw new Error(`MEDIA_TRANSFORM_ACTION_UNSUPPORTED:${textOf(actionId)}`);
    return { projectId, actionId, action };
  }

  // Absent or null settings reach the action as an empty object, so its own defaults and refusals
  // decide.
  const checkedSettings = (action: MediaAction, { settings }: MediaTransformRequest): JsonObject =>
    action.settings(settings ?? {});

  // The signal is spread after the options, so a recipe cannot swap it for another and have its
  // process outlive a cancelled run.
  const transcoderWith =
    (signal: AbortSignal): ActionRun['transcode'] =>
    (args, options) =>
      runWithCandidates(ffmpegCandidates, args, execute, { ...options, signal });

  /** Never goes back: what a recipe tells of itself overlaps with what is told of its files. */
  function progressOf({ signal, onProgress }: OpenRun): ActionRun['progress'] {
    // Values are clamped to 0 to 100, rounded, and held at the highest so far. Reports of 3, 40.4
    // and 12 are passed on as 3, 40 and 40; a report of 130 counts as 100. The stage still changes
    // when the number does not.
    let furthest = 0;
    return (stage, value) => {
      // Every report is also a cancellation point: a recipe that never looks at the signal still
      // stops at its next report.
      if (signal.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
      furthest = Math.max(furthest, Math.round(Math.min(100, Math.max(0, value))));
      onProgress?.({ stage, progress: furthest });
    };
  }

  const busy = new Set<string>();
  // Does not queue: while work under a name is running, a second call with that name fails at once
  // with the given code. Nothing is awaited between the look and the add, so two calls cannot both
  // get in. The names are shared by all runs of this service.
  async function alone<Result>(name: string, busyCode: string, work: () => Promise<Result>): Promise<Result> {
    if (busy.has(name)) throw failure(busyCode);
    busy.add(name);
    try {
      return await work();
    } finally {
      // Released after a failure too, or the name would stay busy for as long as the service
      // lives.
      busy.delete(name);
    }
  }

  // Cheap refusals come first, then reading the source, then the work. The three shapes of action
  // are told apart by the members they have: shows, perform, or neither, which means planned.
  async function transform(request: MediaTransformRequest, context: OpenRun): Promise<MediaTransformResult> {
    const { projectId, actionId, action } = requireAction(request);
    const onCanvas = scopedCanvasRepository(repository, projectId, request.canvasId);
    const scoped = request.byAgent === true ? importingForAgent(onCanvas) : onCanvas;
    const canRefer = 'perform' in action && action.answersReference;
    // The mere presence of the key counts. A request with referenceOnly set to false is refused
    // just like one sent to an action that cannot answer a reference, so callers have to leave the
    // key out.
    if ('referenceOnly' in request && !(request.referenceOnly === true && canRefer)) {
      throw new Error('AUDIO_REFERENCE_TRANSCRIPTION_SCOPE_INVALID');
    }
    const preview = 'preview' in action ? action.preview : undefined;
    // Same rule as for references: preview may be present only as true, and only where the action
    // has one.
    if ('preview' in request && !(request.preview === true && preview)) {
      throw new Error('MEDIA_TRANSFORM_PREVIEW_UNSUPPORTED');
    }
    const { assetId = '', sourceNodeId = '' } = request;
    // A node id is needed in any case; an asset id may be missing only where the action works on
    // the node itself. Empty strings count as missing.
    if (!sourceNodeId || !(assetId || 'shows' in action)) throw new Error('MEDIA_TRANSFORM_SOURCE_REQUIRED');
    if ('shows' in action)
      return transformNode(action, { ...request, projectId, sourceNodeId }, scoped, context);
    const progress = progressOf(context);
    const { signal, onProgress, operationId, cancel } = context;
    progress('preparing', 3);
    const settings = checkedSettings(action, request);

    const files = { repository: scoped, storage };
    const stored = await readSource(files, projectId, assetId, action.source);
    const { document } = await scoped.openProject(projectId);
    const matchesSource = showsAsset(sourceNodeId, assetId, action.source);
    // The asset must still be shown by the named node in the document as it is now, not merely
    // exist in the project. The same predicate is handed on in the target for the later steps.
    if (!document.nodes.some(matchesSource)) throw new Error('MEDIA_TRANSFORM_SOURCE_MISMATCH');
    // Measured only after the match, so a request for the wrong node ends before this work.
    const source = await measuredSource(stored, action.source, mediaProbe);
    const transcode = transcoderWith(signal);
    const project = {
      projectId,
      repository: scoped,
      storage,
      mediaProbe,
      sourceNodeId,
      ...(operationId !== undefined && { operationId }),
    };
    // What every action with an asset gets, whichever way it runs. The readers are bound to this
    // project, so a recipe names an asset by its id alone.
    const given = {
      project,
      settings,
      signal,
      transcode,
      runtimes,
      progress,
      // Stands in where nobody watches, as in a preview. Watched work spreads its own progress and
      // tell over these.
      tell() {},
      readAsset: (id: string) => readStoredAsset(files, projectId, id),
      listAssets: () => scoped.listAssets(projectId),
      readSubtitles: (id: string) => resolveSubtitleFile({ ...files, projectId, assetId: id }),
    };
    // Depends on the checked settings, so one action may need a local model for some settings and
    // none for others; without a task, undefined is passed on.
    const task = action.inference?.(settings);
    const watched = <Result>(work: (more: Pick<ActionRun, 'progress' | 'tell'>) => Promise<Result>) =>
      runInference(task, { projectId, operationId, cancel, progress }, work);
    const target = { projectId, sourceNodeId, matchesSource, position: request.position, mediaProbe };

    if ('perform' in action) {
      await lostRecognitions;
      // Such an action saves its own results, so it gets the target, the repository and the
      // storage as well as what every recipe gets.
      const own = {
        ...given,
        ...target,
        ...files,
        source,
        referenceOnly: request.referenceOnly === true,
        alone,
      };
      try {
        return (await watched((more) => action.perform({ ...own, ...more }))) as MediaTransformResult;
      } catch (error) {
        throw withoutPaths(error as Error, [storage.roots(projectId).project]);
      }
    }

    if (preview && request.preview) {
      // The folder is removed as soon as the preview resolves, so its result must carry the
      // content itself and not a path into that folder.
      return inWorkFolder(workFolder(newStem()), dirname(stored.file), (place) =>
        preview({ ...given, source, place }),
      ) as Promise<MediaTransformResult>;
    }
    const result = await runPlannedAction(action, {
      given,
      target,
      source,
      actionId,
      watched,
      onProgress,
      workFolder,
      repository: scoped,
      staging: storage.roots(projectId).staging,
    });
    // Sent directly and not through progress, which throws once the signal is aborted: a cancel
    // that comes after saving must not turn a saved result into a failure.
    onProgress?.({ stage: 'completed', progress: 100 });
    return result;
  }

  // For actions that work on a node and not on a stored asset. No source file is read or measured
  // here; the action gets the repository and a work folder and does the rest.
  async function transformNode(
    action: NodeAction,
    request: MediaTransformRequest & { projectId: string; sourceNodeId: string },
    repository: TransformRepository,
    context: OpenRun,
  ): Promise<MediaTransformResult> {
    const { projectId, sourceNodeId } = request;
    const progress = progressOf(context);
    progress('preparing', 3);
    const settings = checkedSettings(action, request);
    // Both must hold: the node has the requested id, and the action accepts what that node shows
    // at present.
    const matchesSource = (node: CanvasNode) => node.id === sourceNodeId && action.shows(node);
    const { document } = await repository.openProject(projectId);
    if (!document.nodes.some(matchesSource)) throw new Error('MEDIA_TRANSFORM_SOURCE_MISMATCH');
    const { signal, onProgress } = context;
    // One stem names the folder and is also given to the action. There is no source file, so the
    // parent of the work folder takes the place of the source's folder when errors are stripped of
    // paths.
    const stem = newStem();
    const workDir = workFolder(stem);
    const result = await inWorkFolder(workDir, dirname(workDir), () => {
      progress('processing', 8);
      return action.performOnNode({
        settings,
        projectId,
        sourceNodeId,
        matchesSource,
        position: request.position,
        repository,
        storage,
        mediaProbe,
        runtimes,
        transcode: transcoderWith(signal),
        signal,
        progress,
        workDir,
        stem,
      });
    });
    onProgress?.({ stage: 'completed', progress: 100 });
    return result;
  }

  /** Of a voice that belongs to no project. */
  async function transcribeVoice(
    request: MediaTransformRequest,
    context: OpenRun,
  ): Promise<MediaTransformResult> {
    // Checked again here because a direct call has not been through the check that started
    // operations get.
    const voiceId = requireVoiceScope(request);
    await lostRecognitions;
    const { signal, operationId, cancel } = context;
    const verifyOnly = request.verifyOnly === true;
    const task = { kind: 'audio', label: '准备参考音色', phase: '准备语音识别' } as const;
    const progress = progressOf(context);
    const watching = { operationId, cancel, progress };
    // A verification passes no task, so it is not announced as recognition work; the same call to
    // the transcriber follows either way, with verifyOnly telling it which is wanted.
    const receipt = await runInference(verifyOnly ? undefined : task, watching, (more) =>
      transcribeVoiceReference({
        ...more,
        voiceLibrary,
        audioTranscriber: runtimes.audioTranscriber,
        mediaProbe,
        voiceId,
        verifyOnly,
        settings: request.settings,
        signal,
        transcode: transcoderWith(signal),
      }),
    );
    // Who asks for a voice knows what comes.
    return receipt as unknown as MediaTransformResult;
  }

  // Once aborted it stays so: a run that is asked for after dispose begins with an aborted signal
  // and stops at its first progress report.
  const closing = new AbortController();
  const running = new Set<Promise<unknown>>();
  /** A run ends with this service as it ends with its own signal. */
  const transformWhileOpen = (payload: MediaTransformRequest, context: MediaTransformRunContext = {}) => {
    const own = new AbortController();
    const signals = [closing.signal, own.signal, ...(context.signal ? [context.signal] : [])];
    // The caller's cancel comes first, so a started operation is marked as cancelling before its
    // run begins to fail. The own controller makes cancelling work for a direct call that brought
    // neither a signal nor a cancel.
    const cancel = () => {
      context.cancel?.();
      own.abort();
    };
    // Spread after the context, so the joined signal and the wrapped cancel replace the caller's.
    const open = { ...context, cancel, signal: AbortSignal.any(signals) };
    const result = isOfVoice(payload) ? transcribeVoice(payload, open) : transform(payload, open);
    // This copy swallows the failure, so dispose can wait for it without being rejected; the
    // caller still gets the failure from the result itself.
    const ended = result.catch(() => {}).finally(() => running.delete(ended));
    running.add(ended);
    return result;
  };

  return Object.freeze({
    transform: (payload: MediaTransformRequest, context?: MediaTransformRunContext) =>
      transformWhileOpen(payload, context),
    ...createTransformOperations({
      transform: transformWhileOpen,
      // Runs before an operation exists, so bad settings, an unknown action or a wrong scope are
      // thrown to the caller of start. The source is not looked at here: a missing or mismatched
      // one shows up later as a failed operation.
      check(request) {
        if (isOfVoice(request)) {
          requireVoiceScope(request);
          audioTranscriptionSettings(request.settings);
        } else checkedSettings(requireAction(request).action, request);
      },
    }),
    /** Ends what still runs, with its processes and files. */
    async dispose(): Promise<void> {
      // Aborting comes before waiting; otherwise dispose would last until each run had finished by
      // itself.
      closing.abort();
      await Promise.all([...running, runtimes.audioTranscriber?.dispose()]);
    },
  });
}

/**
 * Any value but undefined counts, even an empty one, so such a request is never treated as one for
 * a project.
 */
const isOfVoice = ({ voiceId }: MediaTransformRequest): boolean => voiceId !== undefined;
