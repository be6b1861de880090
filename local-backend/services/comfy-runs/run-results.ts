// How ComfyUI's account of a finished prompt is read: which of its files are results, and why it failed.
import {
  type ComfyRunFailure,
  type ComfyRunOutput,
  type ComfyRunReceipt,
  comfyOutputMediaType,
  type OutputMediaType,
} from '../../../config/contracts/comfy/comfy-run.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { ProcessIdentity } from '../../runtime/helper-leases.ts';
import type { RuntimeState } from '../../runtime/runtime-state-store.ts';

const ONE_PICTURE = ['image.panorama', 'image.storyboard-grid'];
const MAX_MESSAGE = 320;
const MAX_NODE_ID = 80;

/** Every file that a history entry names. What was only shown on the way comes last: the first one fills its node. */
export function collectOutputs(entry: JsonObject): ComfyRunOutput[] {
  const named = Object.entries(objectOf(entry.outputs)).flatMap(([nodeId, kinds]) =>
    Object.entries(objectOf(kinds)).flatMap(([kind, files]) =>
      listOf(files)
        .map(objectOf)
        .flatMap(({ filename, subfolder, type }) =>
          isNonEmptyText(filename)
            ? {
                nodeId,
                kind,
                filename,
                subfolder: textOf(subfolder),
                type: typeof type === 'string' ? type : 'output',
                mediaType: comfyOutputMediaType(filename),
              }
            : [],
        ),
    ),
  );
  const isShown = ({ type }: ComfyRunOutput) => Number(type === 'temp');
  return named.toSorted((one, other) => isShown(one) - isShown(other));
}

/** Uploads that ComfyUI names again are no results, and neither is what a product doesn't declare. */
export function selectReviewedImageOutputs(
  run: ComfyRunReceipt,
  outputs: readonly ComfyRunOutput[],
): ComfyRunOutput[] {
  const made = outputs.filter(({ type }) => type !== 'input');
  const { videoRegionMask: region, outputs: declared = [] } = run.productExecutionSnapshot ?? {};
  const of = (nodeId: string | undefined, wanted: OutputMediaType) =>
    made.filter((each) => each.nodeId === nodeId && each.mediaType === wanted && each.type === 'output');
  if (region?.strategy) {
    const films = of(region.outputNodeId, 'video');
    return films.length === 1 ? films : [];
  }
  const [only, ...others] = declared;
  if (others.length > 0 || only?.kind !== 'image' || only.role !== 'primary') return made;
  const savers = Object.entries(run.executionSnapshot ?? {}).filter(
    ([, { class_type, inputs }]) => class_type === 'SaveImage' && Array.isArray(inputs?.images),
  );
  const pictures = savers.length === 1 ? of(savers[0]?.[0], 'image') : [];
  return pictures.length > 1 && ONE_PICTURE.includes(run.mediaActionId ?? '') ? [] : pictures;
}

const messagesOf = (entry: unknown): [type: unknown, data: JsonObject][] =>
  listOf(objectOf(objectOf(entry).status).messages)
    .filter((message) => Array.isArray(message) && isObject(message[1]))
    .map((message) => message as [unknown, JsonObject]);

/** ComfyUI takes a graph of which one output is sound, and passes over the others. */
export function refusedOutputsOf(nodeErrors: unknown): string[] {
  const nodes = Object.values(objectOf(nodeErrors)).map(objectOf);
  return [...new Set(nodes.flatMap((node) => listOf(node.dependent_outputs).filter(isNonEmptyText)))];
}

/** Somebody stopped this very prompt, and nothing went wrong before. */
export function wasInterrupted(entry: JsonObject, promptId: string | undefined): boolean {
  const messages = messagesOf(entry);
  const isInterruption = ([type, data]: [unknown, JsonObject]) =>
    type === 'execution_interrupted' && data.prompt_id === promptId;
  return (
    objectOf(entry.status).status_str === 'error' &&
    messages.some(isInterruption) &&
    !messages.some(([type]) => type === 'execution_error')
  );
}

/** When the steps of a prompt ended, by ComfyUI's clock. */
export function historyTimes(entry: unknown): Record<string, number> {
  const steps = ['execution_start', 'execution_success', 'execution_error', 'execution_interrupted'];
  const times = messagesOf(entry)
    .filter(([type, { timestamp }]) => steps.includes(String(type)) && Number.isFinite(timestamp))
    .map(([type, { timestamp }]) => [type, timestamp]);
  return Object.fromEntries(times);
}

export function comfyRunFailure(entry: unknown): ComfyRunFailure | undefined {
  const data = messagesOf(entry).findLast(([type]) => type === 'execution_error')?.[1];
  const exceptionMessage = safeText(data?.exception_message, MAX_MESSAGE);
  if (!data || !exceptionMessage) return undefined;
  const { exception_type: type, node_id: id, node_type: nodeType } = data;
  const nodeId = safeText(typeof id === 'number' ? String(id) : id, MAX_NODE_ID);
  return {
    exceptionType: /^[A-Za-z][A-Za-z0-9_.]{0,79}$/.test(textOf(type)) ? textOf(type) : 'ComfyExecutionError',
    exceptionMessage,
    ...(nodeId && { nodeId }),
    ...(/^[A-Za-z][A-Za-z0-9_.-]{0,119}$/.test(textOf(nodeType)) && { nodeType: textOf(nodeType) }),
  };
}

export function withComfyRunFailure(run: ComfyRunReceipt): ComfyRunReceipt {
  const failure = run.status === 'failed' ? comfyRunFailure(run.history) : undefined;
  return failure ? { ...run, failure } : run;
}

/** People share these texts: no path of their machine stays in them, in quotes or not. */
function safeText(value: unknown, most: number): string {
  return textOf(value)
    .replace(/(["'`])(?:[A-Za-z]:[\\/]|file:\/\/|\/[^\s/"'`]+\/|~\/).*?\1/gi, '$1[path]$1')
    .replace(/(?<![A-Za-z])[A-Za-z]:[\\/][^\s"'<>]*/g, '[path]')
    .replace(/file:\/\/[^\s"'<>]*/gi, '[path]')
    .replace(/(^|[\s"'`([{=,:<])\/(?:[^\s/"'<>]+\/)+[^\s"'<>]*/g, '$1[path]')
    .replace(/[\r\n\t]+/g, ' ')
    .replace(/ +/g, ' ')
    .trim()
    .slice(0, most);
}

/** Some failures leave the graphics device unusable for the process that had them. */
export function comfyRunDeviceFault(
  failure: ComfyRunFailure | undefined,
  runtime: RuntimeState | undefined,
): ProcessIdentity | undefined {
  if (!failure || runtime?.ownership !== 'managed' || runtime.pid === undefined) return undefined;
  const { exceptionType, exceptionMessage } = failure;
  const isRocmLoss =
    objectOf(runtime.providers?.accelerator).backend === 'amd-rocm' &&
    exceptionType === 'torch.AcceleratorError' &&
    /\bhipErrorLaunchFailure\b/.test(exceptionMessage);
  if (exceptionMessage !== 'aimdo memory compile error' && !isRocmLoss) return undefined;
  return { pid: runtime.pid, generation: runtime.generation };
}
