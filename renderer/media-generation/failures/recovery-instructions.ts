// What an agent is told to do after a generation failed. Each text keeps it from generating a second time by itself.
import type { ModelNodeFailure } from '../../../config/contracts/comfy/model-node-failure.ts';

export const RECOVERY_INSTRUCTIONS = {
  foregroundIncomplete:
    'Inspect this same failed operation and its source/point overlay. No new image was produced; preserve the previous image and native state. Do not retry processing, switch backends, download weights or adapt configuration automatically. Changed hints require a separately authorized request.',
  sameImageOperation: 'Inspect and recover the same native image operation; never resubmit generation.',
  uncertainStoryboard: '读取同一工程的节点与资产身份；不要再次渲染或导入分镜。',
  codexImage:
    'Read the same Codex CLI image operation record through workspace.read and current project assets. Recover/import any preserved output; do not repeat image generation or replace CLI login with an API key.',
  keptOutput:
    'The valid generated file is preserved. Recover/import this output against the current project; do not repeat the generation request.',
  unconfirmedOutput:
    'The existing submission is retained but a recoverable file is not confirmed. Inspect the original task; do not repeat generation or claim an output is preserved.',
  unconfirmedOrder:
    'The order left and no answer came: the provider may have taken it and may charge for it. Tell the user where to look, and order again only when the user says so.',
  paintedPartAlone:
    'The service made the part, and it was paid for, but the picture that it belongs into can no longer be read. The part is on the canvas as a card of its own. Tell the user; order again only when the user says so.',
  endedCloudTask: '原云端任务已结束。仅在用户明确重新发起生成时提交新任务。',
} as const;

export const comfyRunInstruction = (runId: string, projectId = '<projectId>'): string =>
  `Read the existing run record .quillion/comfy-runs/${projectId}/${runId}.json through workspace.read. Preserve prior assets and inspect the actual execution error. Workflow diagnostics do not require an attached workflow editor. Do not label the failure temporary without evidence, and do not generate again automatically.`;

/** For a failure of which no more is known than the receipt of its node. */
export function nodeFailureInstruction({ phase, code, issues = [] }: ModelNodeFailure): string {
  if (code === 'AUDIO_REFERENCE_MODEL_UNSUPPORTED') {
    return 'Generation was not submitted. For reference cloning, use model.catalog and model.voice_catalog to identify the registered model that supports reference audio and the exact recording ID. Apply /model and /referenceVoiceId through configuration.update on the node, then confirm the saved binding. For voice design or TTS, clear the stale reference via /referenceVoiceId before submitting the intended generation. The host prepares the selected runtime automatically.';
  }
  if (phase === 'preparation') {
    if (code === 'MEDIA_GRAPH_INPUT_UNSUPPORTED') {
      return 'Generation was not submitted. Inspect the source node and declared model input modes. Preserve all required references and use a mode or edit action that can actually consume them. Do not retry the same request, silently disconnect a required reference, or start a second run when its outcome is uncertain.';
    }
    const unbound = issues.find((issue) => issue.code === 'MODEL_PARAMETER_BINDING_MISSING')?.parameter;
    if (unbound) {
      return `Generation was not submitted. The selected model and mode have no invocation binding for ${unbound}. Inspect the declared controls. Correct the unsupported optional argument and preserve the source image and all supported user requirements. If the field is required by the user, report the limitation or request a supported choice. Never replay the same invalid parameters or an operation with uncertain completion.`;
    }
    if (code !== UNKNOWN_CAUSE) {
      return 'Generation was not submitted. Identify the specific configuration, input or runtime issue from the receipt and use the existing settings or input controls to resolve it. Keep supplied inputs and parameters. The host prepares the selected runtime automatically.';
    }
  }
  const diagnostics = code.startsWith('COSYVOICE_')
    ? 'Read .quillion/runtime-diagnostics/cosyvoice.jsonl through workspace.read for the retained process exit, startup timing and stderr. '
    : '';
  return `${diagnostics}Inspect the original node, source, and retained run/output identities. Do not resubmit automatically. Keep the supplied inputs and report the specific cause.`;
}

const UNKNOWN_CAUSE = 'MODEL_NODE_PREPARATION_FAILED';
