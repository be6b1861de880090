// Actions of an agent as tests of their proofs need them.
import {
  ACTION_IDENTITY,
  type AgentAction,
  type AgentActionRecord,
} from '../../../../config/contracts/agents/run-records.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { requireSnapshot } from '../../canvases/snapshots.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import { upsertAgentRun } from '../agent-runs.ts';

/**
 * Read at the moment of each write: an upsert names the revision it expects, and an earlier write
 * may have moved it on.
 */
export const revisionOf = (store: ProjectStore): number => requireSnapshot(store).revision;

export const put = (store: ProjectStore, run: object) =>
  upsertAgentRun(store, { run: run as AgentActionRecord, expectedRevision: revisionOf(store) });

/**
 * Shared by the whole module, so two actions in one project never get the same ids. It is raised
 * before use: the first action is action_1 with call_1.
 */
let count = 0;
/** An action that was sent out, and what is said of it afterwards. */
export function sentOut(store: ProjectStore, members: Partial<AgentAction>) {
  count += 1;
  // The given members come last and so replace these defaults, as a test does with its method and
  // params.
  const action = {
    actionId: `action_${count}`,
    requestId: 'r1',
    threadKey: 'chat_1',
    callId: `call_${count}`,
    projectId: 'film',
    provider: 'local',
    source: 'provider',
    pluginId: 'core-canvas',
    params: {},
    mutates: true,
    createdAt: Date.now(),
    ...members,
  } as AgentAction;
  // Lays the news over the action as it was sent. Status and state also stand on the record
  // itself, while a result or history reference lands only in its action.
  const record = (now: JsonObject) => {
    const changed = { ...action, ...now } as AgentAction;
    // Identity members that the action lacks are left out, so that none is stored as undefined.
    const named = ACTION_IDENTITY.filter((name) => changed[name] !== undefined);
    return {
      kind: 'agent-action',
      requestId: action.actionId,
      projectId: 'film',
      status: changed.status,
      canonicalState: changed.canonicalState,
      identity: Object.fromEntries(named.map((name) => [name, changed[name]])),
      action: changed,
    };
  };
  // Stored as running first, so that completing it is a transition of a known action and not its
  // first write.
  put(store, record({ status: 'running', canonicalState: 'dispatched' }));
  const { actionId } = action;
  return {
    actionId,
    record,
    // Uses the same action id as the first write and hands back the answer of the upsert. What the
    // rules refuse is thrown from here.
    complete: (proof: JsonObject) =>
      put(store, record({ status: 'succeeded', canonicalState: 'completed', ...proof })),
  };
}
