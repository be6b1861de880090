// Whether a change that an agent reports has really happened. A method without a proof of its own is never believed.
import type { AgentActionRecord } from '../../../../config/contracts/agents/run-records.ts';
import { AGENT_SETTLEMENT_METHODS } from '../../../../config/contracts/agents/settlement-methods.ts';
import { isNonEmptyText, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { AUDIO_DIALOGUE_WRITE_METHODS } from '../../../../config/contracts/media/audio-dialogue.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import { type ActionClaim, claimOf } from './action-claim.ts';
import { isCustomNodeSaved } from './custom-node-receipt.ts';
import { isMotionRenderSettled, isTextEditSettled, isWorkflowEditSettled } from './edit-settlements.ts';
import { isFilmMade, isMediaMade, isPromptKnown } from './media-proofs.ts';
import {
  isAssetSuggested,
  isBrowserSelectionImported,
  isClipExported,
  isDialogueGrouped,
  isFileContentWritten,
  isNamedByLedger,
  isOwnFileImported,
  isPluginInstantiated,
} from './project-proofs.ts';
import { audioTranscriptionEvidence } from './transcript-proof.ts';

interface ProofRule {
  readonly methods: readonly string[];
  /** Said when the action names no entry of the project's ledger; nothing where it needs none. */
  readonly unnamed?: string;
  readonly unproven: string;
  holds(claim: ActionClaim): boolean;
}

const PROJECT = 'agent_action_project_evidence_invalid';
const CUSTOM_NODE = 'agent_action_custom_node_registry_receipt_invalid';
const INVOCATION = /^[0-9A-Fa-f-]{36}$/;

const rule = (
  methods: readonly string[],
  unproven: string,
  holds: ProofRule['holds'],
  unnamed: string | undefined = PROJECT,
): ProofRule => ({ methods, unproven, holds, ...(unnamed && { unnamed }) });

/** The first that knows the method decides. */
const RULES: readonly ProofRule[] = [
  rule(['workflow.edit'], 'agent_action_workflow_edit_evidence_invalid', isWorkflowEditSettled),
  rule(
    AUDIO_DIALOGUE_WRITE_METHODS,
    'agent_action_dialogue_evidence_invalid',
    isDialogueGrouped,
    'agent_action_dialogue_evidence_invalid',
  ),
  rule(AGENT_SETTLEMENT_METHODS.project, 'agent_action_history_identity_mismatch', isNamedByLedger),
  rule(['canvas.apply_text_edits'], 'agent_action_canvas_text_evidence_invalid', isTextEditSettled),
  rule(['asset.import'], 'agent_action_owned_import_evidence_invalid', isOwnFileImported),
  rule(
    ['file.content.write'],
    'agent_action_file_content_evidence_invalid',
    isFileContentWritten,
    'agent_action_file_content_evidence_invalid',
  ),
  rule(
    ['browser.import_selection'],
    'agent_action_browser_import_evidence_invalid',
    isBrowserSelectionImported,
  ),
  rule(['asset.suggest'], 'agent_action_asset_suggestion_evidence_invalid', isAssetSuggested),
  rule(['video.generate'], 'agent_action_video_evidence_invalid', isFilmMade),
  rule(['video.render_motion'], 'agent_action_motion_evidence_invalid', isMotionRenderSettled),
  rule(AGENT_SETTLEMENT_METHODS.media, 'agent_action_media_evidence_invalid', isMediaMade),
  rule(['audio.transcribe'], 'agent_action_media_evidence_invalid', audioTranscriptionEvidence),
  rule(['workflow.queue', 'workflow.interrupt'], 'agent_action_comfy_evidence_invalid', isPromptKnown, ''),
  rule(['project.export'], 'agent_action_clip_export_evidence_invalid', isClipExported),
  rule(['plugin.instantiate'], 'agent_action_plugin_instantiate_evidence_invalid', isPluginInstantiated),
  rule(['custom_node.save'], CUSTOM_NODE, ({ record, prior }) => isCustomNodeSaved(record, prior), ''),
];

/** Throws the code of what is missing. */
export function requireSettlementProof(
  store: ProjectStore,
  prior: AgentActionRecord | null,
  record: AgentActionRecord,
): void {
  const { action } = record;
  const { method, mutates, surfaceHistoryRef, pluginId } = action;
  const isSaved = method === 'custom_node.save' && objectOf(action.result).persisted === true;
  if (!mutates) {
    if (isSaved) throw new Error(CUSTOM_NODE);
    return;
  }
  if (!isNonEmptyText(surfaceHistoryRef)) throw new Error('agent_action_settlement_evidence_missing');
  const claim = claimOf(store, prior, record);
  const found = RULES.find(({ methods }) => methods.includes(method));
  if (found) {
    if (found.unnamed && claim.ledgerId === undefined) throw new Error(found.unnamed);
    if (!found.holds(claim)) throw new Error(found.unproven);
    return;
  }
  if (hasHostReceipt(claim)) return;
  if (!pluginId.startsWith('plugin:')) throw new Error('agent_action_method_settlement_unsupported');
  if (!hasReceipt(claim, 'plugin-runtime')) throw new Error('agent_action_plugin_receipt_invalid');
}

function hasHostReceipt(claim: ActionClaim): boolean {
  const { method, actionId, pluginId } = claim.action;
  const { host } = AGENT_SETTLEMENT_METHODS;
  return (
    Object.hasOwn(host, method) &&
    host[method] === plainId(pluginId) &&
    objectOf(claim.result.hostReceipt).actionId === actionId &&
    hasReceipt(claim, 'host-authority')
  );
}

/** Written by whoever has carried the method out. */
function hasReceipt({ action, result }: ActionClaim, kind: 'host-authority' | 'plugin-runtime'): boolean {
  const { type, acknowledged, pluginId, method, invocationId } = objectOf(result.hostReceipt);
  const own = plainId(action.pluginId);
  return (
    type === kind &&
    acknowledged === true &&
    pluginId === own &&
    method === action.method &&
    INVOCATION.test(textOf(invocationId)) &&
    action.surfaceHistoryRef === `${kind}:${own}:${invocationId}`
  );
}

const plainId = (pluginId: string): string => pluginId.replace(/^plugin:/, '');
