// An agent's action on media that were made over HTTP, as the page writes it down.
import type { JsonObject } from '../config/contracts/json-values.ts';
import type { TestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

/**
 * Shared by all calls in this process, so each action gets an id and a call id of its own, even
 * within one project.
 */
let count = 0;

/** Answers what the project says to it. `changed` is what the action claims besides. */
export async function settleMediaAction(
  host: TestMediaServer,
  method: string,
  params: JsonObject & { projectId: string; sourceNodeId: string; actionId: string },
  response: Answer,
  changed: JsonObject = {},
): Promise<Answer> {
  count += 1;
  // The project stands in the record itself, so it is taken out of the parameters that the action
  // lists.
  const { projectId, ...asked } = params;
  const { assetId, nodeId, outputPath, revision, ledgerId } = response;
  const historyRef = `project-ledger:${ledgerId}`;
  const actionId = `action_${count}`;
  const identity = {
    actionId,
    requestId: 'r1',
    threadKey: 'chat_1',
    callId: `call_${count}`,
    projectId,
    provider: 'local',
    pluginId: 'core-canvas',
  };
  const action = { ...identity, source: 'provider', method, params: asked, mutates: true, createdAt: 1 };
  // Saves the run at one step. The revision is read each time, because the first save may have
  // moved it on. Status and canonicalState go both into the record and into the action inside it.
  const put = async (step: JsonObject): Promise<Answer> => {
    const { revision: expectedRevision } = await host.open();
    const { status, canonicalState } = step;
    const record = { kind: 'agent-action', requestId: actionId, projectId, identity, status, canonicalState };
    const run = { ...record, action: { ...action, ...step } };
    return host.server.ask('/api/agent/runs/upsert', { projectId, run, expectedRevision });
  };
  // The action is first recorded as running and then, under the same requestId, as completed. If
  // the first is refused, that answer goes back and the second isn't sent.
  const sent = await put({ status: 'running', canonicalState: 'dispatched' });
  if (!sent.ok) return sent;
  const { sourceNodeId } = params;
  const made = { assetId, nodeId, outputPath, canonicalRevision: revision, ledgerId, historyRef, response };
  const of = { ok: true, backend: 'native-runtime', sourceNodeId, actionId: params.actionId };
  // What is in changed comes last and so wins over the true values. A test can make the action
  // claim another assetId, for instance, than the response gave.
  return put({
    status: 'succeeded',
    canonicalState: 'completed',
    result: { ...of, ...made, ...changed },
    surfaceHistoryRef: historyRef,
    surfaceCanonicalRevision: revision,
  });
}
