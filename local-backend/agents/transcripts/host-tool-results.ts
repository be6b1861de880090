// A conversation may have been cut off between a call and its result, while the call went on. Before the next turn the model is
// told what the project knows of it. Nothing is guessed: two records for one call are none.
import { boundedProviderToolContent } from '../../../config/contracts/agents/provider-feedback.ts';
import type { AgentActionRecord, AgentRunRecord } from '../../../config/contracts/agents/run-records.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { type JsonObject, listOf, objectOf, pick } from '../../../config/contracts/json-values.ts';
import type { AgentSessionService } from '../sessions/agent-session-service.ts';
import type { HttpConversationStore } from './http-conversations.ts';

/**
 * Finds results for calls that a stored conversation still waits for. Calls already answered by
 * the caller are left alone; for the others the action records of the project are searched, and
 * only where none matches, the records of failed controller runs. Each call that is settled by
 * exactly one record gets a receipt, appended to the supplied results. A call without clear proof
 * gets none and stays pending.
 */
export interface HostToolResultRequest {
  store: Pick<HttpConversationStore, 'pendingCalls'>;
  namespace: string;
  conversationId?: string;
  projectId?: string;
  threadKey?: string;
  toolResults?: readonly ProviderToolResult[];
  agentSessionService: Pick<AgentSessionService, 'listRuns'>;
}

const MAX_RECEIPT_BYTES = 10 * 1024;
/**
 * The fields that remain of a result too large to send whole: enough to find the thing again, not
 * to describe it.
 */
const SUMMARY = ['runId', 'assetId', 'nodeId', 'status', 'canonicalRevision', 'historyRef'];

const TOO_LARGE =
  'The host action settled, but its full result is too large for this turn. Read current project state before claiming the deliverable.';
const READ_NODES =
  'Read the known target by its exact persisted node ids (nodeIds) and use the index view only to discover unknown ids. The recovered result is historical and incomplete. Saved media product selections and editor settings are structured node metadata, not editable text or project files; do not search for them with canvas text reads, text greps or workspace tools.';
const DISPATCHED =
  'This receipt closes the earlier persisted provider exchange and keeps its source request id; it is not an invocation or a failure within a new controller request. Follow the latest user request and its current execution scope. The old host action was dispatched, so do not repeat an unknown mutation: read its authoritative status and the current project state before deciding whether a newly authorised action is safe.';
const NOT_DISPATCHED =
  'The controller durably recorded that this call was not dispatched after an earlier call ended its serial batch. No generation was submitted by it. Follow the current user request; this is not a missing result of an executed mutation.';

export async function recoverHostToolResults(
  request: HostToolResultRequest,
): Promise<readonly ProviderToolResult[]> {
  const { store, namespace, conversationId, projectId = '', threadKey, agentSessionService } = request;
  const supplied = listOf(request.toolResults) as ProviderToolResult[];
  // Results that came with the request take precedence, so no call is answered twice.
  const answered = new Set(supplied.map(({ callId }) => String(callId)));
  const pending = store.pendingCalls(namespace, conversationId).filter((callId) => !answered.has(callId));
  // Project and thread are what records are matched by. Without both, a record of another
  // conversation could be taken for this one, so nothing is looked up.
  if (pending.length === 0 || !PROJECT_ID.test(projectId) || !threadKey) return supplied;

  // A failed lookup becomes undefined instead of an error: the turn goes on with the supplied
  // results alone.
  const list = (query: JsonObject) => agentSessionService.listRuns(projectId, query).catch(() => undefined);
  const runs = await list({
    kind: 'agent-action',
    actionThreadKey: threadKey,
    callIds: pending,
    limit: pending.length,
  });
  if (!runs) return supplied;
  // Controller runs are fetched at most once, by the first call that needs them, and the promise
  // is shared by the rest.
  let controllers: Promise<AgentRunRecord[] | undefined> | undefined;
  const recovered: ProviderToolResult[] = [];
  for (const callId of pending) {
    // The query has already narrowed the runs, yet each one is compared again in full before it
    // may count as proof.
    const matches = runs.filter((run) => isActionOf(run, { projectId, threadKey, callId }));
    let receipt: JsonObject | undefined;
    // With two or more matches the receipt stays undefined, and the controller runs aren't asked
    // either, since an action on record contradicts a call that was never dispatched.
    if (matches.length === 1) receipt = receiptOf(matches[0] as AgentActionRecord);
    else if (matches.length === 0) {
      // Between 8 and 64 runs are read, two for each pending call: 1 call gives 8, 10 give 20, and
      // 40 give 64.
      const limit = Math.min(Math.max(2 * pending.length, 8), 64);
      controllers ??= list({ kind: 'agent-controller', threadKey, limit });
      receipt = deferralOf((await controllers) ?? [], { projectId, threadKey, callId });
    }
    if (receipt) recovered.push({ callId, content: boundedProviderToolContent(receipt) });
  }
  return [...supplied, ...recovered];
}

interface PendingCall {
  projectId: string;
  threadKey: string;
  callId: string;
}

/**
 * The call id must agree in both the identity and the action; a record that contradicts itself
 * matches nothing.
 */
function isActionOf(run: AgentRunRecord, { projectId, threadKey, callId }: PendingCall): boolean {
  const { identity, action } = run as AgentActionRecord;
  return (
    run.kind === 'agent-action' &&
    identity?.projectId === projectId &&
    identity.threadKey === threadKey &&
    identity.callId === callId &&
    action?.callId === callId
  );
}

function receiptOf({ action, identity }: AgentActionRecord): JsonObject {
  const { actionId, method, status, result, error } = action;
  const sourceRequestId = identity.requestId;
  if (status === 'succeeded') {
    const whole = { ok: true, recovered: true, sourceRequestId, actionId, method, result };
    // The size is measured in bytes of the whole receipt, not of the result alone. Up to 10240 it
    // goes out unchanged; above that the summary is sent, marked as truncated.
    if (Buffer.byteLength(JSON.stringify(whole)) <= MAX_RECEIPT_BYTES) return whole;
    return {
      ok: true,
      recovered: true,
      actionId,
      sourceRequestId,
      method,
      result: pick(objectOf(result), SUMMARY),
      resultTruncated: true,
      instruction: TOO_LARGE,
      ...(method === 'canvas.get' && { nextRead: { method, instruction: READ_NODES } }),
    };
  }
  // A call still running is reported as unknown as well: it may yet take effect, so the model must
  // not treat it as failed and repeat it. Other states keep their own name as the outcome.
  const isUnknown = status === 'running' || status === 'outcome-unknown';
  return {
    ok: false,
    recovered: true,
    sourceRequestId,
    actionId,
    method,
    status,
    outcome: isUnknown ? 'unknown' : status,
    error: isUnknown ? 'HOST_TOOL_OUTCOME_UNCONFIRMED' : (error?.code ?? status),
    instruction: DISPATCHED,
  };
}

/** The record of a task that ended before it came to this call. */
function deferralOf(
  runs: readonly unknown[],
  { projectId, threadKey, callId }: PendingCall,
): JsonObject | undefined {
  const proofs = runs.map(objectOf).flatMap((run) => {
    const isMeant =
      run.kind === 'agent-controller' &&
      run.projectId === projectId &&
      run.threadKey === threadKey &&
      run.status === 'failed' &&
      Array.isArray(run.events);
    // A start event for this call rules the run out, whatever its receipt says, because the tool
    // may have done something.
    const wasStarted = listOf(run.events)
      .map(objectOf)
      .some(({ type, detail }) => type === 'tool.started' && objectOf(detail).callId === callId);
    if (!isMeant || wasStarted) return [];
    // Status, error code and the dispatched flag must all agree. The flag has to be exactly false;
    // a missing one proves nothing.
    const receipt = listOf(run.toolResults)
      .map(objectOf)
      .find(
        (result) =>
          result.callId === callId &&
          result.status === 'not-executed' &&
          objectOf(result.error).code === 'TOOL_BATCH_DEFERRED' &&
          objectOf(result.data).dispatched === false,
      );
    return receipt ? [{ run, receipt }] : [];
  });
  // Two runs that both claim the call leave it open, just as two action records do.
  const [proof, another] = proofs;
  if (!proof || another) return undefined;
  return {
    ok: false,
    recovered: true,
    sourceRequestId: proof.run.requestId,
    method: proof.receipt.method,
    status: 'not-executed',
    outcome: 'not-executed',
    dispatched: false,
    error: 'TOOL_BATCH_DEFERRED',
    instruction: NOT_DISPATCHED,
  };
}
