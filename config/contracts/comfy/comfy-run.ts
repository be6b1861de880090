// One generation on ComfyUI, as it is written down before it is submitted and told to everybody afterwards.
import * as s from '../schema.ts';
import { PRODUCT_EXECUTION } from './product-execution.ts';
import { GRAPH } from './prompt-graph.ts';
import { SOURCE_BINDING } from './source-binding.ts';

export type TerminalRunStatus = 'succeeded' | 'failed' | 'cancelled';

// Records outlive the version that wrote them. Whatever one of them has lost, it is still that of a run: nothing here may
// keep it from being read.
const word = s.otherwise('', s.text);
const text = s.optional(s.text);
const number = s.optional(s.number);
const flag = s.optional(s.flag);

const MEDIA_TYPE = s.oneOf('video', 'audio', '3d', 'image', 'file');
export type OutputMediaType = s.Of<typeof MEDIA_TYPE>;

const MEDIA_TYPES: [OutputMediaType, RegExp][] = [
  ['video', /\.(mp4|webm|mov|mkv)$/i],
  ['audio', /\.(wav|mp3|m4a|ogg|opus|flac)$/i],
  ['3d', /\.(glb|gltf|obj|fbx|ply|stl)$/i],
  ['image', /\.(png|jpe?g|webp|gif|bmp|tiff?|avif)$/i],
];

export function comfyOutputMediaType(filename: string): OutputMediaType {
  return MEDIA_TYPES.find(([, pattern]) => pattern.test(filename))?.[0] ?? 'file';
}

const OUTPUT = s.record({
  /** Of ComfyUI's graph. */
  nodeId: word,
  /** ComfyUI's name for the list that held it. */
  kind: word,
  filename: word,
  subfolder: word,
  type: word,
  mediaType: s.otherwise('file', MEDIA_TYPE),
});
export type ComfyRunOutput = s.Of<typeof OUTPUT>;

/** Older records don't say what their files are. */
const STORED_OUTPUT: s.Schema<ComfyRunOutput> = {
  ...OUTPUT,
  known(value) {
    const output = OUTPUT.known(value);
    const isTyped = !output || output.mediaType === (value as ComfyRunOutput).mediaType;
    return isTyped ? output : { ...output, mediaType: comfyOutputMediaType(output.filename) };
  },
};

const FAILURE = s.record({
  exceptionType: word,
  exceptionMessage: word,
  nodeId: text,
  nodeType: text,
  at: number,
});
export type ComfyRunFailure = s.Of<typeof FAILURE>;

/** Where a prompt runs. */
const ENDPOINT = s.record({ mode: word, origin: word, serviceId: text });
export type RunEndpoint = s.Of<typeof ENDPOINT>;

const INPUT_VALUE = s.record({ node_id: word, parameter: word, value: s.optional(s.anything) });
export type ComfyInputValue = s.Of<typeof INPUT_VALUE>;

const pixels = s.otherwise(Number.NaN, s.number);

/** How a file was changed before the model saw it. */
const PREPARATION = s.record({
  method: text,
  /** The settings of the tool that changed it. */
  recipe: s.optional(s.record({ operation: text })),
  /** Width and height. */
  sourceDimensions: s.optional(s.list(s.number)),
  selectionMaskSha256: text,
  selectedPixels: number,
  geometry: s.optional(s.record({ outputWidth: number, outputHeight: number })),
  workDimensions: s.optional(s.record({ width: pixels, height: pixels })),
  referenceFrame: s.optional(s.oneOf('model-stretch', 'model-contain')),
  modelCanvasMapping: s.optional(s.anything),
  /** Of a region in a film: where it was marked, what was cut out, and its interval. */
  atSec: number,
  crop: s.optional(s.record({ x: pixels, y: pixels, width: pixels, height: pixels })),
  start: number,
  duration: number,
});
export type SourcePreparation = s.Of<typeof PREPARATION>;

/** What a run was made from. */
const SOURCE_REFERENCE = s.record({
  kind: text,
  role: text,
  /** The input that it fills. */
  node_id: text,
  parameter: text,
  /** Whether a person chose it, or an edge leads to it. */
  selection: text,
  sourceNodeId: text,
  /** Of a text that several nodes make up. */
  sourceNodeIds: s.optional(s.list(s.text)),
  assetId: text,
  sha256: text,
  size: number,
  /** Of the file that the model saw. */
  stagedSha256: text,
  stagedSize: number,
  preparation: s.optional(PREPARATION),
});
export type SourceReference = s.Of<typeof SOURCE_REFERENCE>;

/** Connected, and not needed. */
const UNUSED_REFERENCE = s.record({
  sourceNodeId: text,
  assetId: text,
  kind: text,
  reason: text,
  sourceRunId: text,
  sha256: text,
});
export type UnusedSourceReference = s.Of<typeof UNUSED_REFERENCE>;

const edit = s.optional(s.object);

/** A result that is on the canvas. */
const PROMOTED_OUTPUT = s.record({
  assetId: word,
  nodeId: word,
  sha256: word,
  size: s.otherwise(0, s.number),
  mediaUrl: word,
  assetUrl: text,
  artifactPath: text,
  /** Its copy in the project's "exports" folder. */
  outputPath: text,
  mediaType: s.optional(MEDIA_TYPE),
  duration: number,
  width: number,
  height: number,
  codec: text,
  /** What was done to it after ComfyUI had made it. */
  imageLocalEdit: edit,
  videoLocalEdit: edit,
  voiceAdjustment: edit,
  revision: s.otherwise(0, s.number),
  ledgerId: number,
  historyRef: word,
});
export type PromotedOutput = s.Of<typeof PROMOTED_OUTPUT>;
const NOTHING = s.read(PROMOTED_OUTPUT, {})!;

const KEPT_FILE = s.record({ path: text, sha256: text, size: number });

/** A result that could not be written; its files wait for the next try. */
const PROMOTION_FAILURE = s.record({
  status: text,
  retryGeneration: flag,
  outputNodeId: text,
  filename: text,
  model: s.optional(KEPT_FILE),
  trackedMask: s.optional(KEPT_FILE),
  composite: s.optional(KEPT_FILE),
  error: text,
  at: number,
});
export type PromotionFailure = s.Of<typeof PROMOTION_FAILURE>;

const COMFY_RUN = s.record({
  schemaVersion: s.otherwise(1, s.oneOf(1)),
  runId: word,
  projectId: word,
  endpoint: s.optional(ENDPOINT),
  endpointMigratedAt: number,
  clipTaskId: text,
  managedRuntimeRoot: text,
  canvasId: text,
  agentRequestId: text,
  executionGroupId: text,
  canvasGroupId: text,
  workflowId: text,
  workflowTitle: text,
  mediaActionId: text,
  /** The node that the run generates for. */
  sourceNodeId: text,
  sourceNodeIds: s.optional(s.list(s.text)),
  sourceBindings: s.optional(s.list(SOURCE_BINDING)),
  sourceReferences: s.optional(s.list(SOURCE_REFERENCE)),
  unusedSourceReferences: s.optional(s.list(UNUSED_REFERENCE)),
  sourceSha256: text,
  snapshotSha256: text,
  /** The graph exactly as it was submitted. */
  executionSnapshot: s.optional(GRAPH),
  productExecutionSnapshot: s.optional(PRODUCT_EXECUTION),
  productExecutionDigest: text,
  inputValues: s.optional(s.list(INPUT_VALUE)),
  submissionClientId: text,
  submissionPhase: s.optional(s.oneOf('prepared', 'accepted', 'rejected')),
  /** "unknown" while nobody knows where the prompt is. */
  status: s.otherwise(
    'unknown',
    s.oneOf('unknown', 'queued', 'running', 'cancelling', 'succeeded', 'failed', 'cancelled'),
  ),
  outputs: s.otherwise([], s.list(STORED_OUTPUT)),
  createdAt: number,
  updatedAt: number,
  completedAt: number,
  outputBinding: text,
  generationOperation: text,
  /** What the store has written down of the source, to be handed back to it. */
  audioOutputBasis: s.optional(s.record({ contextResolutionVersion: number })),
  audioPreview: text,
  /** The settings of the node that the sound is made from. */
  audioGenerationRecipe: s.optional(s.record({ sourceNodeId: word, data: s.otherwise({}, s.object) })),
  voiceAdjustment: s.optional(s.object),
  promptId: text,
  submissionRecovered: s.optional(s.oneOf(true)),
  /** Nodes whose files ComfyUI won't make, though it has taken the rest of the graph. */
  refusedOutputs: s.optional(s.list(s.text)),
  /** ComfyUI's own account. */
  history: s.optional(s.object),
  error: text,
  failure: s.optional(FAILURE),
  /** The answer to a submission that was refused, for whoever repeats it. */
  rejection: s.optional(s.object),
  cancelAttemptId: text,
  cancelQueueRemovalConfirmed: flag,
  observationFailure: s.optional(FAILURE),
  /** In the order of the outputs: one that can't be read keeps its place. */
  materializedOutputs: s.optional(s.list(s.otherwise(NOTHING, PROMOTED_OUTPUT))),
  outputPromotionFailure: s.optional(PROMOTION_FAILURE),
  /** Why its results can't be brought in, however often that is tried. */
  outputUnavailable: text,
  attachmentClipId: text,
  /** Its node doesn't say yet how it ended: perhaps no window was open. */
  isUntold: s.optional(s.oneOf(true)),
  timedOut: s.optional(s.oneOf(true)),
});
export type ComfyRunReceipt = s.Of<typeof COMFY_RUN>;

/** As it comes out of its store. Nothing for what is no record at all. */
export const readComfyRun = (stored: unknown): ComfyRunReceipt | undefined => s.read(COMFY_RUN, stored);

const TERMINAL: readonly unknown[] = ['succeeded', 'failed', 'cancelled'] satisfies TerminalRunStatus[];

export const isTerminalRun = ({ status }: { status?: unknown }): boolean => TERMINAL.includes(status);

/** Also a ComfyUI that is loading a model tells sooner what it was given, and ends sooner what it was told to end. */
const LOST_MS = 10 * 60_000;

export const isLongAgo = (time: number): boolean => Date.now() - time > LOST_MS;

/** Its prompt never got to ComfyUI, or ended together with it. */
export const isLongLostRun = ({
  status,
  updatedAt = Date.now(),
}: Pick<ComfyRunReceipt, 'status' | 'updatedAt'>): boolean =>
  (status === 'unknown' || status === 'cancelling') && isLongAgo(updatedAt);

/** Nothing will come of it. A ComfyUI that knows a prompt no more that it had taken was restarted since. */
export const isForgottenRun = (run: Pick<ComfyRunReceipt, 'status' | 'promptId' | 'updatedAt'>): boolean =>
  (run.status === 'unknown' && run.promptId !== undefined) || isLongLostRun(run);

/** Begins the name under which a person has the nodes of a group run. */
export const CANVAS_REQUEST = 'ui-';

/**
 * Whether a node still waits for the run, for its result, or for the word that there is none. Whoever asked for any other kind of run takes the result
 * himself, and a result that could not be written waits for somebody who looks at it.
 */
export function awaitsItsNode(run: ComfyRunReceipt): boolean {
  const { status, sourceNodeId, materializedOutputs, outputPromotionFailure, outputUnavailable } = run;
  const { audioPreview, clipTaskId, agentRequestId, executionGroupId, workflowId = '', isUntold } = run;
  const isForAgent = !agentRequestId?.startsWith(CANVAS_REQUEST) && (agentRequestId ?? executionGroupId);
  const isForAnother = audioPreview ?? clipTaskId ?? isForAgent;
  return (
    Boolean(sourceNodeId) &&
    !isForAnother &&
    !workflowId.startsWith('native:') &&
    (status === 'succeeded'
      ? !materializedOutputs?.length && !outputPromotionFailure && !outputUnavailable
      : !isTerminalRun(run) || (status === 'failed' && isUntold === true))
  );
}

export const validComfyPromptId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9_-]{1,256}$/.test(value);
