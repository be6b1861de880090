// Why ComfyUI can't make something, for people in whichever language.
import { type Failure, finding } from '../failure.ts';
import { isNonBlank } from '../json-values.ts';
import type { ComfyInputIssue } from './comfy-input-constraints.ts';
import { isAnyModelFile } from './open-model-file.ts';
import type { ComfyRunRefusal } from './run-requests.ts';

/**
 * The ending alone tells a model file, in upper or lower case: `pth?` takes both `.pt` and `.pth`.
 */
const MODEL_FILE = /\.(?:safetensors|ckpt|gguf|pth?|onnx|bin)$/i;

/**
 * Issues outrank the refusal's own code and message, which are then left out.
 */
export function runRefusalFailure(refusal: Partial<Omit<ComfyRunRefusal, 'ok'>>): Failure {
  const { error, code, message, issues = [], values } = refusal;
  if (issues.length > 0) return finding('COMFY_WORKFLOW_PREFLIGHT_FAILED', { reason: issueReason(issues) });
  // The message becomes `text` unless it only repeats the code. As `values` are spread last, a
  // `text` of theirs replaces it.
  return finding(code ?? error ?? '', { ...(message && message !== code && { text: message }), ...values });
}

export const isSizeIssue = ({ requestedDimensions, suggestedDimensions }: ComfyInputIssue): boolean =>
  requestedDimensions !== undefined && suggestedDimensions !== undefined;

/** A size that doesn't fit comes first: people can change it at once. */
export function issueReason(issues: readonly ComfyInputIssue[]): Failure {
  // Without a size issue the first one speaks for all. An empty list gives `{}`, which falls
  // through to `comfy_workflow_not_runnable`.
  const {
    code,
    model,
    node_id,
    parameter,
    value,
    requestedDimensions: asked,
    suggestedDimensions: fitting,
  } = issues.find(isSizeIssue) ?? issues[0] ?? {};
  if (asked && fitting) {
    return finding('comfy_workflow_size_invalid', {
      width: String(asked.width),
      height: String(asked.height),
      fittingWidth: fitting.width,
      fittingHeight: fitting.height,
    });
  }
  if (code === 'model_file_missing' && isNonBlank(model)) {
    return isAnyModelFile(model)
      ? finding('comfy_workflow_model_folder_empty', { folder: model.replace('/*', '') })
      : finding('comfy_workflow_model_missing', { model });
  }
  // A choice like `a.ckpt` is told as a missing model, one like `euler` as an invalid input of its
  // node.
  if (code === 'choice_unavailable' && typeof value === 'string' && MODEL_FILE.test(value)) {
    return finding('comfy_workflow_model_missing', { model: value });
  }
  if (!node_id || !parameter) return finding('comfy_workflow_not_runnable');
  return finding('comfy_workflow_input_invalid', { node: node_id, parameter });
}
