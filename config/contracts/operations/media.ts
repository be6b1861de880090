// Images, sound and video: looked into, changed, generated and exported.
import type { CanvasWriteAnswer } from '../asset-operations.ts';
import { READABILITY_CHECK, WAVEFORM_WRITING } from '../asset-requests.ts';
import { type CloudOrder, ORDER_QUERY } from '../cloud-media/cloud-orders.ts';
import type {
  MediaProviderCredentialSave,
  MediaProviderPublicState,
  MediaProviderQueryResult,
  MediaProviderSubmitRequest,
  MediaProviderSubmitResult,
  MediaProviderTaskQuery,
} from '../cloud-media/provider-requests.ts';
import type { Failure } from '../failure.ts';
import { NODE_CLAIM } from '../generation-claim.ts';
import { hasOnly, isObject, objectOf } from '../json-values.ts';
import type { AudioVoiceCatalog, AudioVoiceQuery } from '../media/audio-voice-catalog.ts';
import type { ClipExportResult, ClipFrame, ClipRenderedReceipt } from '../media/clip-export.ts';
import {
  CLIP_EXPORT,
  CLIP_EXPORT_CARD,
  CLIP_FRAME,
  RENDERED_CLIP,
  RENDERED_DIRECTOR_FILM,
} from '../media/clip-export.ts';
import type { CodexImageReceipt, CodexImageRecovery, CodexImageRequest } from '../media/codex-image.ts';
import type {
  CapturedFrame,
  DesktopProbeResult,
  FrameRequest,
  MasterRenderResult,
  MediaBytes,
  SilenceAnalysis,
  SilenceRequest,
  TimelineRenderRequest,
  TimelineRenderResult,
  WaveformRequest,
} from '../media/desktop-media.ts';
import type {
  DirectorComparisonFailure,
  DirectorComparisonMetrics,
  DirectorComparisonRequest,
  StagedSnapshots,
} from '../media/director-snapshots.ts';
import { SNAPSHOT_BATCH } from '../media/director-snapshots.ts';
import type {
  DerivedLastFrameRequest,
  DerivedLastFrameResult,
  MediaInspectionAnswer,
  MediaInspectionRequest,
} from '../media/media-inspection.ts';
import type {
  MediaTransformCancelled,
  MediaTransformResult,
  MediaTransformStarted,
} from '../media/media-transform.ts';
import { MEDIA_TRANSFORM, ONE_OPERATION } from '../media/media-transform.ts';
import type { VexloVideoAnalysisReport, VexloVideoAnalysisRequest } from '../media/video-analysis.ts';
import type {
  VoiceFileEntry,
  VoiceLibrarySnapshot,
  VoiceLibraryUpdate,
  VoiceRecordingSaved,
} from '../media/voice-library.ts';
import { PICKED_VOICES, VOICE_DIRECTORY, VOICE_RECORDING } from '../media/voice-library.ts';
import type { NativeImageCatalog } from '../models/native-image-catalog.ts';
import type { MotionRenderAnswer, MotionRenderCall } from '../motion/render-call.ts';
import { loose, object, optional, record, text } from '../schema.ts';
import { given, inNamedProject, inProject, nothing, perhapsGiven } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/** Which tool is asked, and how, is up to the settings alone. */
function imageCatalogView(value?: unknown): { view?: string } | undefined {
  // Nothing at all, null, or an object with no member but `view` may pass. { view: 'a', tool: 'b'
  // } is refused, and so is a plain text such as 'a'. A further member is thus refused openly
  // instead of being ignored, so a new one has to be added to this list before callers may send
  // it. `isObject` has to come before `hasOnly`, which is then asked about objects alone.
  if (value !== undefined && value !== null && !(isObject(value) && hasOnly(value, ['view']))) {
    throw new Error('CODEX_IMAGE_CATALOG_PARAMS_INVALID');
  }
  // What `view` holds is not tested above: that it is a text is stated by the return type alone,
  // so whoever reads it has to cope with other values.
  return objectOf(value);
}

/**
 * How strict a check is differs by operation. `loose` inputs tell callers the type and leave the
 * rest to whoever carries the operation out, while schemas such as MEDIA_TRANSFORM are tested
 * here. `inProject` falls back to the default project, where `inNamedProject` refuses a request
 * that names none, as for clips and cloud orders. Plain `String` turns its value into text, so a
 * missing argument becomes 'undefined' instead of being refused. Bridge requests get 900_000 ms
 * unless `timeout` says otherwise: 'long-media' makes it 3_720_000 by default, and 'none' sets no
 * limit.
 */
export const MEDIA = {
  mediaInspect: operation({
    channel: 'media:inspect',
    route: 'POST /api/media/inspect?view',
    // What may stand beside what is told in one place, with the service.
    input: given(loose<MediaInspectionRequest>()),
    answer: answers<MediaInspectionAnswer>(),
    service: 'mediaInspectionService.inspect',
    refusesOtherVerbs: true,
  }),
  mediaToolReadiness: operation({
    channel: 'media:tool-readiness',
    route: 'POST /api/media/tool-readiness',
    input: given(record({ actionId: text, settings: optional(object) })),
    answer: answers<{ problem: Failure | null }>(),
    service: 'toolReadiness.check',
  }),
  mediaAnalyzeVideo: operation({
    channel: 'media:vexlo-video',
    route: 'POST /api/media/vexlo-video',
    input: given(loose<VexloVideoAnalysisRequest>()),
    answer: answers<VexloVideoAnalysisReport>(),
    service: 'vexloVideoAnalysis.analyze',
    timeout: 'none',
    refusesOtherVerbs: true,
  }),
  mediaDeriveLastFrame: operation({
    channel: 'media:derive-last-frame',
    route: 'POST /api/media/frame-asset',
    scope: 'canvas',
    input: given(loose<DerivedLastFrameRequest>()),
    answer: answers<DerivedLastFrameResult>(),
    service: 'mediaInspectionService.deriveLastFrame',
    refusesOtherVerbs: true,
  }),

  audioVoiceCatalog: operation({
    channel: 'media:voices',
    route: 'POST /api/media/voices',
    // What may be asked depends on the model.
    input: given(loose<AudioVoiceQuery>()),
    answer: answers<AudioVoiceCatalog>(),
    service: 'voiceCatalogService.read',
    refusesOtherVerbs: true,
    // A model may have to be loaded first.
    timeout: 'long-media',
  }),
  projectSaveVoiceRecording: operation({
    channel: 'media:voice-recordings',
    route: 'POST /api/media/voice-recordings',
    input: inProject(VOICE_RECORDING),
    answer: answers<VoiceRecordingSaved>(),
    service: 'fileService.saveVoiceRecording',
  }),
  voiceLibraryList: operation({
    channel: 'media:voice-library-list',
    route: 'GET /api/media/voice-library?view',
    input: perhapsGiven(record({ view: optional(loose<string>()) })),
    answer: answers<VoiceLibrarySnapshot>(),
    service: 'fileService.voiceLibraryList',
  }),
  voiceLibraryUpdate: operation({
    channel: 'media:voice-library-update',
    route: 'POST /api/media/voice-library',
    // The library checks it together with the files that it names.
    input: given(loose<VoiceLibraryUpdate>()),
    answer: answers<VoiceLibrarySnapshot>(),
    service: 'fileService.voiceLibraryUpdate',
  }),
  scanVoiceDirectory: operation({
    channel: 'voice:scan-directory',
    route: 'POST /api/media/voice-directories',
    input: given(VOICE_DIRECTORY),
    answer: answers<VoiceFileEntry[]>(),
    service: 'fileService.scanVoiceDirectory',
  }),
  selectVoiceFiles: operation({
    channel: 'voice:select-files',
    input: nothing,
    answer: answers<VoiceFileEntry[]>(),
  }),
  selectVoiceDirectory: operation({
    channel: 'voice:select-directory',
    input: nothing,
    answer: answers<string | null>(),
  }),
  soundLibraryRead: operation({
    channel: 'sound-library:read',
    input: { from: String },
    answer: answers<string | null>(),
  }),
  soundLibraryAcquire: operation({
    channel: 'sound-library:acquire',
    input: { from: String },
    answer: answers<string | null>(),
  }),
  soundLibraryDirectory: operation({ channel: 'sound-library:directory', input: nothing }),
  soundLibrarySelectDirectory: operation({ channel: 'sound-library:select-directory', input: nothing }),

  mediaProviderSettings: operation({
    channel: 'media-provider-settings:get',
    input: nothing,
    answer: answers<MediaProviderPublicState>(),
  }),
  saveMediaProviderCredential: operation({
    channel: 'media-provider-settings:save',
    input: given(loose<MediaProviderCredentialSave>()),
    answer: answers<MediaProviderPublicState>(),
  }),
  submitMediaGeneration: operation({
    channel: 'media-provider-request:submit',
    input: given(loose<MediaProviderSubmitRequest>()),
    answer: answers<MediaProviderSubmitResult>(),
  }),
  queryMediaGeneration: operation({
    channel: 'media-provider-request:status',
    input: given(loose<MediaProviderTaskQuery>()),
    answer: answers<MediaProviderQueryResult>(),
  }),
  generationClaim: operation({
    channel: 'media:generation-claim',
    route: 'POST /api/media/generation-claim',
    input: given(NODE_CLAIM),
    answer: answers<{ ok: true }>(),
    service: 'generationClaims.claim',
  }),
  generationRelease: operation({
    channel: 'media:generation-release',
    route: 'POST /api/media/generation-release',
    input: given(NODE_CLAIM),
    answer: answers<{ ok: true }>(),
    service: 'generationClaims.release',
  }),
  /** The orders of a project whose cards don't know yet what became of them. */
  cloudOrders: operation({
    channel: 'media-provider-order:list',
    input: inNamedProject(record({})),
    answer: answers<CloudOrder[]>(),
  }),
  /** What the provider has answered, or will answer, to an order that left before. */
  cloudOrderAnswer: operation({
    channel: 'media-provider-order:answer',
    input: inNamedProject(ORDER_QUERY),
    answer: answers<MediaProviderSubmitResult>(),
  }),
  /** For whoever has what came of it, or has written down that nobody knows. */
  cloudOrderSettle: operation({
    channel: 'media-provider-order:settle',
    input: inNamedProject(ORDER_QUERY),
    answer: answers<void>(),
  }),
  codexImageCatalog: operation({
    channel: 'media:codex-image-catalog',
    route: 'POST /api/media/codex-image/catalog?view',
    input: { from: imageCatalogView },
    answer: answers<NativeImageCatalog>(),
    service: 'codexImageGenerationService.catalog',
  }),
  codexImageGenerate: operation({
    channel: 'media:codex-image-generate',
    route: 'POST /api/media/codex-image/generate',
    scope: 'canvas',
    // The route is checked first: which model serves it decides on the rest.
    input: given(loose<CodexImageRequest>()),
    answer: answers<CodexImageReceipt>(),
    service: 'codexImageGenerationService.generate',
  }),
  codexImageRecover: operation({
    channel: 'media:codex-image-recover',
    route: 'POST /api/media/codex-image/recover',
    scope: 'canvas',
    input: given(loose<CodexImageRecovery>()),
    answer: answers<CodexImageReceipt>(),
    service: 'codexImageGenerationService.recover',
  }),

  mediaTransform: operation({
    channel: 'media:transform',
    route: 'POST /api/media/transform',
    scope: 'canvas',
    input: given(MEDIA_TRANSFORM),
    answer: answers<MediaTransformResult>(),
    service: 'mediaTransformService.transform',
  }),
  mediaTransformStart: operation({
    channel: 'media:transform-start',
    route: 'POST /api/media/transform/start',
    scope: 'canvas',
    input: given(MEDIA_TRANSFORM),
    answer: answers<MediaTransformStarted>(),
    service: 'mediaTransformService.start',
  }),
  mediaTransformStatus: operation({
    channel: 'media:transform-status',
    route: 'POST /api/media/transform/status',
    input: given(ONE_OPERATION),
    answer: answers<MediaTransformStarted>(),
    service: 'mediaTransformService.status',
  }),
  mediaTransformCancel: operation({
    channel: 'media:transform-cancel',
    route: 'POST /api/media/transform/cancel',
    input: given(ONE_OPERATION),
    answer: answers<MediaTransformCancelled>(),
    service: 'mediaTransformService.cancel',
  }),

  stageDirectorSnapshotBatch: operation({
    channel: 'director:snapshot-stage',
    route: 'POST /api/snapshots/director',
    input: inProject(SNAPSHOT_BATCH),
    answer: answers<StagedSnapshots | DirectorComparisonFailure>(),
    service: 'snapshotStagingService.stage',
  }),
  stagePreviewSnapshotBatch: operation({
    channel: 'preview:snapshot-stage',
    route: 'POST /api/snapshots/preview',
    input: inProject(SNAPSHOT_BATCH),
    answer: answers<StagedSnapshots | DirectorComparisonFailure>(),
    service: 'snapshotStagingService.stage',
  }),
  directorModelCompare: operation({
    channel: 'director:model-compare',
    route: 'POST /api/director/model-compare',
    // Whatever is wrong with one is answered, not thrown.
    input: given(loose<DirectorComparisonRequest>()),
    answer: answers<DirectorComparisonMetrics | DirectorComparisonFailure>(),
    service: 'directorModelCompareService.compare',
  }),
  cancelDirectorModelCompare: operation({
    channel: 'director:model-compare-cancel',
    input: { from: String },
    answer: answers<{ ok: boolean; error?: string }>(),
  }),
  selectDirectorModel: operation({
    channel: 'director:select-model',
    input: nothing,
    answer: answers<string | null>(),
  }),

  clipExport: operation({
    channel: 'clip:export',
    route: 'POST /api/clip/export',
    scope: 'canvas',
    input: inNamedProject(CLIP_EXPORT),
    answer: answers<ClipExportResult>(),
    service: 'clipExportService.export',
    timeout: 'long-media',
  }),
  clipExportProgress: operation({
    channel: 'clip:export-progress',
    route: 'POST /api/clip/export-progress',
    scope: 'canvas',
    input: inNamedProject(CLIP_EXPORT_CARD),
    answer: answers<{ done: number | null }>(),
    service: 'clipExportService.progress',
  }),
  clipExportCancel: operation({
    channel: 'clip:export-cancel',
    route: 'POST /api/clip/export-cancel',
    scope: 'canvas',
    input: inNamedProject(CLIP_EXPORT_CARD),
    answer: answers<{ cancelled: boolean }>(),
    service: 'clipExportService.cancel',
  }),
  clipFrame: operation({
    channel: 'clip:frame',
    route: 'POST /api/clip/frame',
    scope: 'canvas',
    input: inNamedProject(CLIP_FRAME),
    answer: answers<ClipFrame>(),
    service: 'clipExportService.frame',
    timeout: 120_000,
  }),
  openAvatarWorkbench: operation({
    channel: 'avatar-workbench:open',
    input: given(loose<{ projectId: string; canvasId: string; nodeId: string; assetId: string }>()),
    answer: answers<{ opened: true }>(),
  }),
  probeMedia: operation({
    channel: 'media:probe',
    input: { from: String },
    answer: answers<DesktopProbeResult>(),
  }),
  readMediaBytes: operation({
    channel: 'media:read-bytes',
    input: { from: String },
    answer: answers<MediaBytes>(),
  }),
  selectMediaFiles: operation({
    channel: 'media:select-files',
    input: nothing,
    answer: answers<string[]>(),
  }),
  analyzeSilences: operation({
    channel: 'media:analyze-silences',
    input: given(loose<SilenceRequest>()),
    answer: answers<SilenceAnalysis>(),
  }),
  renderWaveform: operation({
    channel: 'media:render-waveform',
    input: given(loose<WaveformRequest>()),
    answer: answers<CanvasWriteAnswer>(),
  }),
  captureFrame: operation({
    channel: 'media:capture-frame',
    input: given(loose<FrameRequest>()),
    answer: answers<CapturedFrame>(),
  }),
  renderMaster: operation({
    channel: 'media:render-master',
    input: given(loose<{ inputs: readonly string[]; format?: string }>()),
    answer: answers<MasterRenderResult>(),
  }),
  renderTimeline: operation({
    channel: 'media:render-timeline',
    input: given(loose<TimelineRenderRequest>()),
    answer: answers<TimelineRenderResult>(),
  }),
  renderMotionScript: operation({
    channel: 'media:render-motion-script',
    // Its forms are told apart where the script runs.
    input: given(loose<MotionRenderCall>()),
    answer: answers<MotionRenderAnswer>(),
  }),
};

/** Files that were dropped on a page, whose paths it knows. */
export const VOICE_FILES = {
  describeVoiceFiles: serverOperation({
    route: 'POST /api/media/voice-files',
    input: given(PICKED_VOICES),
    answer: answers<VoiceFileEntry[]>(),
    service: 'fileService.describeVoiceFiles',
  }),
};

/**
 * Found by method and path, as these keys are not among the operations that pages call by name.
 * The method matters: GET /api/media/voices is the picker here, while POST on the same path is
 * `audioVoiceCatalog`. For the two finalizers the request itself carries a stream, so what
 * describes the film stands in the query, where values come as texts. Both end in
 * `finalizeRendered`, which therefore has to be told which kind it got. Renaming a query member
 * means changing the route and the schema together.
 */
export const MEDIA_ROUTES = {
  clipFinalizeRendered: serverOperation({
    route: 'POST /api/clip/finalize-rendered?projectId&canvasId&nodeId&requestId&format',
    input: inNamedProject(RENDERED_CLIP),
    answer: answers<ClipRenderedReceipt>(),
    service: 'clipExportService.finalizeRendered',
    takes: 'stream',
  }),
  directorFinalizeRendered: serverOperation({
    route: 'POST /api/director/finalize-rendered?projectId&canvasId&nodeId&requestId&lengthMs',
    input: inNamedProject(RENDERED_DIRECTOR_FILM),
    answer: answers<ClipRenderedReceipt>(),
    service: {
      method: 'clipExportService.finalizeRendered',
      // From the query { nodeId: 'a', lengthMs: '2500' } the service gets { nodeId: 'a', kind:
      // 'director', format: 'mp4', lengthMs: 2500 }. The length is taken out first, so that its
      // text form never stays in the record. If it is absent or empty, spreading it adds nothing,
      // and the member is missing instead of being NaN or 0; the text '0' is not empty and does
      // become 0. `kind` and `format` come after the spread, so a request can't override them.
      with: ({ lengthMs, ...film }) => [
        { ...film, kind: 'director', format: 'mp4', ...(lengthMs && { lengthMs: Number(lengthMs) }) },
      ],
    },
    takes: 'stream',
  }),
  mediaReadability: serverOperation({
    route: 'POST /api/media/readability',
    input: inProject(READABILITY_CHECK),
    service: 'mediaService.readability',
  }),
  waveformWrite: serverOperation({
    route: 'POST /api/media/waveform',
    input: inNamedProject(WAVEFORM_WRITING),
    service: 'artifactService.writeWaveform',
  }),
  audioVoicePicker: serverOperation({
    route: 'GET /api/media/voices?view&modelId',
    input: given(record({ view: optional(loose<string>()), modelId: loose<string>() })),
    service: 'voiceCatalogService.readForPicker',
    statuses: { method_not_allowed: 405 },
  }),
};
