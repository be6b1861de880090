// Whether a change that an agent reports has really happened. A method without a proof of its own is never believed.
import { agentTool, isHostProven, type ToolProof } from '../../../../config/contracts/agents/agent-tools.ts';
import type { AgentActionRecord } from '../../../../config/contracts/agents/run-records.ts';
import { isNonEmptyText, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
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

/**
 * One way of proving, with the codes for its two failures. The reference to the ledger is checked
 * before holds is called, so a rule that sets unnamed can count on a ledger id.
 */
interface ProofRule {
  /** Said when the action names no entry of the project's ledger; nothing where it needs none. */
  readonly unnamed?: string;
  /**
   * Thrown when holds gives false, whichever of its conditions failed.
   */
  readonly unproven: string;
  holds(claim: ActionClaim): boolean;
}

const PROJECT = 'agent_action_project_evidence_invalid';
const MEDIA = 'agent_action_media_evidence_invalid';
const DIALOGUE = 'agent_action_dialogue_evidence_invalid';
const FILE = 'agent_action_file_content_evidence_invalid';
/**
 * Also thrown outside the table, for an action that says it changed nothing and yet reports a
 * saved kind of card.
 */
const CARD_KIND = 'agent_action_custom_node_registry_receipt_invalid';
/**
 * Exactly 36 hexadecimal digits and hyphens, the length of a UUID written as text.
 */
const INVOCATION = /^[0-9A-Fa-f-]{36}$/;

/**
 * Leaving out the last argument asks for an entry of the ledger under the general project code. A
 * rule that needs no entry has to pass an empty text, because undefined would bring the default
 * back.
 */
const rule = (
  unproven: string,
  holds: ProofRule['holds'],
  unnamed: string | undefined = PROJECT,
): ProofRule => ({ unproven, holds, ...(unnamed && { unnamed }) });

/** The host's receipts are judged by themselves: whoever has none may still be a plug-in. */
const PROOFS: Readonly<Record<Exclude<ToolProof, 'host'>, ProofRule>> = {
  ledger: rule('agent_action_history_identity_mismatch', isNamedByLedger),
  workflow: rule('agent_action_workflow_edit_evidence_invalid', isWorkflowEditSettled),
  dialogue: rule(DIALOGUE, isDialogueGrouped, DIALOGUE),
  text: rule('agent_action_canvas_text_evidence_invalid', isTextEditSettled),
  'own-file': rule('agent_action_owned_import_evidence_invalid', isOwnFileImported),
  'file-content': rule(FILE, isFileContentWritten, FILE),
  'browser-selection': rule('agent_action_browser_import_evidence_invalid', isBrowserSelectionImported),
  suggestion: rule('agent_action_asset_suggestion_evidence_invalid', isAssetSuggested),
  film: rule('agent_action_video_evidence_invalid', isFilmMade),
  motion: rule('agent_action_motion_evidence_invalid', isMotionRenderSettled),
  media: rule(MEDIA, isMediaMade),
  transcript: rule(MEDIA, audioTranscriptionEvidence),
  prompt: rule('agent_action_comfy_evidence_invalid', isPromptKnown, ''),
  export: rule('agent_action_clip_export_evidence_invalid', isClipExported),
  'plugin-card': rule('agent_action_plugin_instantiate_evidence_invalid', isPluginInstantiated),
  'card-kind': rule(CARD_KIND, ({ record, prior }) => isCustomNodeSaved(record, prior), ''),
};

/** Throws the code of what is missing. */
export function requireSettlementProof(
  store: ProjectStore,
  prior: AgentActionRecord | null,
  record: AgentActionRecord,
): void {
  const { action } = record;
  const { method, mutates, surfaceHistoryRef, pluginId } = action;
  const isSaved = method === 'custom_node.save' && objectOf(action.result).persisted === true;
  // An action that changes nothing needs no proof, unless its own result contradicts that by
  // reporting a saved kind of card.
  if (!mutates) {
    if (isSaved) throw new Error(CARD_KIND);
    return;
  }
  if (!isNonEmptyText(surfaceHistoryRef)) throw new Error('agent_action_settlement_evidence_missing');
  // Built only now, after the cases that end without any look at the evidence.
  const claim = claimOf(store, prior, record);
  const proof = agentTool(method)?.proof;
  // Methods that have no declared proof, and those proven by the host, go on to the receipts
  // below.
  if (proof !== undefined && proof !== 'host') {
    const { unnamed, unproven, holds } = PROOFS[proof];
    // Asked first, so that a missing entry gets its own code and is not reported as evidence that
    // failed.
    if (unnamed && claim.ledgerId === undefined) throw new Error(unnamed);
    if (!holds(claim)) throw new Error(unproven);
    // A proof from the table is enough; no receipt is asked for in addition.
    return;
  }
  // The order decides the code: without a valid host receipt, an owner that is no plug-in is
  // unsupported, while a plug-in may still show a receipt of its runtime.
  if (hasHostReceipt(claim)) return;
  if (!pluginId.startsWith('plugin:')) throw new Error('agent_action_method_settlement_unsupported');
  if (!hasReceipt(claim, 'plugin-runtime')) throw new Error('agent_action_plugin_receipt_invalid');
}

/**
 * Needs more than a runtime receipt does: the method must be declared as proven by the host for
 * this owner, and the receipt must name this very action.
 */
function hasHostReceipt(claim: ActionClaim): boolean {
  const { method, actionId, pluginId } = claim.action;
  return (
    isHostProven(method, plainId(pluginId)) &&
    objectOf(claim.result.hostReceipt).actionId === actionId &&
    hasReceipt(claim, 'host-authority')
  );
}

/** Written by whoever has carried the method out. */
function hasReceipt({ action, result }: ActionClaim, kind: 'host-authority' | 'plugin-runtime'): boolean {
  const { type, acknowledged, pluginId, method, invocationId } = objectOf(result.hostReceipt);
  const own = plainId(action.pluginId);
  // The reference is built anew from the action's owner and the receipt's invocation. For
  // "plugin:studio" it must read "plugin-runtime:studio:" followed by the invocation id, so a
  // receipt of another plug-in or another call does not fit.
  return (
    type === kind &&
    acknowledged === true &&
    pluginId === own &&
    method === action.method &&
    INVOCATION.test(textOf(invocationId)) &&
    action.surfaceHistoryRef === `${kind}:${own}:${invocationId}`
  );
}

/**
 * Removes the prefix at the start and leaves other ids, such as "core-canvas", as they are.
 */
const plainId = (pluginId: string): string => pluginId.replace(/^plugin:/, '');
