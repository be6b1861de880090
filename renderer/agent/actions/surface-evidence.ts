// By what a change is proven, as the answer of whoever has made it names it. The project judges the proof once more.
import { isHostProven } from '../../../config/contracts/agents/agent-tools.ts';
import type { AgentAction } from '../../../config/contracts/agents/run-records.ts';
import {
  isNonBlank,
  isNonEmptyText,
  isObject,
  isPositiveWhole,
  isSameText,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { customNodeRegistry } from '../../canvas-engine/custom-nodes/custom-node-registry.ts';

export interface SurfaceEvidence {
  readonly historyRef: string;
  /**
   * Left out when the answer gives no positive whole revision, when the proof is the host's
   * receipt, and for a saved kind of card.
   */
  readonly canonicalRevision?: number;
  /** Of a kind of card, which the page keeps: what it has saved. */
  readonly registrySettlement?: JsonObject;
}

type Claimant = Pick<
  AgentAction,
  'actionId' | 'method' | 'pluginId' | 'projectId' | 'nodeId' | 'authorityRevision'
>;

/**
 * Checks length and signs alone: 36 hex digits or hyphens, as a UUID is written, wherever the
 * hyphens stand.
 */
const INVOCATION = /^[0-9A-Fa-f-]{36}$/;
const plainId = (pluginId: string) => pluginId.replace(/^plugin:/, '');

/** Nothing for an answer that proves no change of this very action. */
export function readSurfaceEvidence(answer: unknown, action: Claimant): SurfaceEvidence | undefined {
  const result = objectOf(answer);
  // This method and workflow.edit have proofs of their own. When these fail the answer is
  // undefined, with no falling back to a receipt or a bare historyRef.
  if (action.method === 'custom_node.save') return savedCardKind(result, action);
  // Without either revision this is NaN, which the check for a positive whole number below drops
  // from the evidence.
  const revision = Number(result.canonicalRevision ?? result.revision);
  const { historyRef } = result;
  if (action.method === 'workflow.edit') {
    return isOwnWorkflowEdit(result, action)
      ? { historyRef: String(historyRef), canonicalRevision: revision }
      : undefined;
  }
  const receipt = receiptOf(result, action);
  // The host's receipt goes before a historyRef in the same answer. That of a plug-in comes last,
  // when no historyRef is given.
  if (receipt?.startsWith('host-authority:')) return { historyRef: receipt };
  if (isNonBlank(historyRef)) {
    return { historyRef, ...(isPositiveWhole(revision) && { canonicalRevision: revision }) };
  }
  return receipt === undefined ? undefined : { historyRef: receipt };
}

function savedCardKind(result: JsonObject, { method, pluginId, actionId }: Claimant) {
  const receipt = objectOf(result.registryReceipt);
  const { definition } = receipt;
  const id = isObject(definition) ? definition.id : undefined;
  // The receipt must agree with each of these. The actionId ties it to this save, so that the
  // receipt of an earlier one proves nothing.
  const own = { type: 'custom-node-registry', method, pluginId, actionId, acknowledged: true };
  const isOwn =
    pluginId === 'core-canvas' &&
    result.persisted === true &&
    Object.entries(own).every(([name, value]) => receipt[name] === value);
  if (!isOwn || !isNonEmptyText(id)) return undefined;
  // The registry itself is asked as well: what it holds under this id must be the same as the
  // definition in the receipt and the one in the answer.
  const kept = customNodeRegistry.findCustomNodeDefinition(id);
  const isKept = kept && isSameText(kept, definition) && isSameText(kept, result.definition);
  return isKept
    ? { historyRef: `custom-node-registry:${id}:${actionId}`, registrySettlement: receipt }
    : undefined;
}

function isOwnWorkflowEdit(result: JsonObject, action: Claimant): boolean {
  const { ok, revision, canonicalRevision, ledgerId, historyRef } = result;
  // The revision must have moved on: with an authorityRevision of 7, 8 passes and 7 does not. A
  // ledgerId of 12 asks for exactly "project-ledger:12" as historyRef.
  return (
    action.pluginId === 'plugin:comfyui' &&
    ok === true &&
    (['actionId', 'projectId', 'nodeId', 'pluginId'] as const).every(
      (name) => result[name] === action[name],
    ) &&
    isPositiveWhole(revision) &&
    revision === canonicalRevision &&
    revision > (action.authorityRevision ?? 0) &&
    isPositiveWhole(ledgerId) &&
    historyRef === `project-ledger:${ledgerId}`
  );
}

/** Written by the host for this very action, or by a plug-in for its own method. */
function receiptOf({ hostReceipt }: JsonObject, action: Claimant): string | undefined {
  const { type, acknowledged, pluginId, method, invocationId, actionId } = objectOf(hostReceipt);
  const own = plainId(action.pluginId);
  const isOfHost =
    type === 'host-authority' && actionId === action.actionId && isHostProven(action.method, own);
  const isValid =
    (isOfHost || type === 'plugin-runtime') &&
    acknowledged === true &&
    pluginId === own &&
    method === action.method &&
    INVOCATION.test(textOf(invocationId));
  // The type stands in front because readSurfaceEvidence tells by it whether the host or a plug-in
  // has written the receipt.
  return isValid ? `${type}:${own}:${invocationId}` : undefined;
}
