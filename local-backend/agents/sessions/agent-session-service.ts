// The server's door to what a project keeps of its agents. What is written here is told to everybody who follows the project.
import type { ControllerContextSnapshot } from '../../../config/contracts/agents/controller-context.ts';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { AgentRunRecord } from '../../../config/contracts/agents/run-records.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { PROJECT_ID, RUN_ID } from '../../../config/contracts/identifiers.ts';
import { isCount, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { CheckpointAnswer } from '../../repositories/agents/controllers/controller-checkpoint.ts';
import type {
  DispatchRequest,
  ProviderDispatchAdmission,
} from '../../repositories/agents/dispatch-admission.ts';
import type { OwnWorkQuery } from '../../repositories/agents/own-work.ts';
import type { ProjectMethods } from '../../repositories/manager/method-table.ts';
import {
  type AgentSessionResume,
  consistentController,
  resumeOf,
  sessionEpoch,
} from './controller-sessions.ts';
import { type ControllerTurn, verifiedControllerContext } from './controller-turns.ts';

export type AgentSessionStore = Pick<
  ProjectMethods,
  | 'agentSessionIndex'
  | 'getAgentConversation'
  | 'upsertAgentConversation'
  | 'updateAgentConversationView'
  | 'deleteAgentConversation'
  | 'listAgentConversations'
  | 'upsertAgentRun'
  | 'getAgentRun'
  | 'listAgentRuns'
  | 'isOwnAgentWork'
  | 'admitAgentProviderDispatch'
  | 'checkpointAgentController'
>;

/**
 * Ids arrive as unknown and are checked by the service itself, so callers may hand over what a
 * request contained. A bad id shows as a rejected promise.
 */
export interface AgentSessionService {
  admitProviderDispatch(
    payload: DispatchRequest & { projectId?: string },
  ): Promise<ProviderDispatchAdmission>;
  sessionIndex(projectId: unknown): Promise<unknown>;
  getConversation(projectId: unknown, conversationId: unknown): Promise<unknown>;
  upsertConversation(payload: JsonObject): Promise<unknown>;
  updateConversationView(payload: JsonObject): Promise<unknown>;
  deleteConversation(payload: JsonObject): Promise<unknown>;
  listConversations(projectId: unknown, limit?: unknown): Promise<unknown>;
  getRun(projectId: unknown, requestId: unknown): Promise<unknown>;
  listRuns(projectId: unknown, query?: unknown): Promise<AgentRunRecord[]>;
  upsertRun(payload: JsonObject): Promise<unknown>;
  isOwnWork(payload: OwnWorkQuery & { projectId?: string }): Promise<boolean>;
  checkpoint(payload: JsonObject): Promise<CheckpointAnswer>;
  getSession(projectId: unknown, requestId: unknown): Promise<AgentControllerRun | null>;
  listSessions(projectId: unknown, limit?: unknown): Promise<AgentRunRecord[]>;
  resume(
    projectId: unknown,
    requestId: unknown,
    cursor?: unknown,
    epoch?: unknown,
  ): Promise<AgentSessionResume>;
  verifyControllerProviderContext(
    turn: ControllerTurn,
  ): Promise<ControllerContextSnapshot & { sequence: number }>;
}

export interface AgentSessionCollaborators {
  store: AgentSessionStore;
  publish(projectId: string, kind: string, payload: JsonObject): unknown;
}

/**
 * Anything falsy, an empty text or null included, means the project "default". Every method of the
 * service that reaches the store passes its project through here first.
 */
function projectOf(value: unknown): string {
  const id = String(value || 'default');
  if (!PROJECT_ID.test(id)) throw new Error('agent_project_id_invalid');
  return id;
}

/**
 * Unlike a project, a run has no default: null and undefined become an empty text that has to pass
 * RUN_ID like any other.
 */
function requestOf(value: unknown): string {
  const id = String(value ?? '');
  if (!RUN_ID.test(id)) throw new Error('agent_session_id_invalid');
  return id;
}

export function createAgentSessionService({
  store,
  publish,
}: AgentSessionCollaborators): AgentSessionService {
  // Null means that there is no such run or that it is of another kind. A controller run whose
  // stored record contradicts itself throws "agent_session_not_found" through consistentController
  // instead.
  async function getSession(projectId: unknown, requestId: unknown): Promise<AgentControllerRun | null> {
    const project = projectOf(projectId);
    const id = requestOf(requestId);
    const run = await store.getAgentRun(project, id);
    return objectOf(run).kind === 'agent-controller' ? consistentController(run, project, id) : null;
  }
  return Object.freeze({
    async admitProviderDispatch({ projectId, ...request }) {
      const project = projectOf(projectId);
      // Called for its check alone: a malformed request id is refused before the store is asked,
      // and outside the try, so it isn't taken for a failure of the store.
      requestOf(request.requestId);
      try {
        // The await is needed: without it a rejection would pass by the catch below. That turns a
        // missing project into { bounded: false }, but only for a request without a dispatchRoot;
        // other failures go on to the caller.
        return await store.admitAgentProviderDispatch(project, request);
      } catch (error) {
        // Who runs without a project has no budget either.
        if (failureOf(error).code === 'project_not_found' && !request.dispatchRoot) return { bounded: false };
        throw error;
      }
    },
    // The async arrow matters here and below: it turns a throw from projectOf into a rejected
    // promise, so callers have one way of failing to handle.
    sessionIndex: async (projectId) => store.agentSessionIndex(projectOf(projectId)),
    getConversation: async (projectId, conversationId) =>
      store.getAgentConversation(projectOf(projectId), conversationId),
    listConversations: async (projectId, limit) => store.listAgentConversations(projectOf(projectId), limit),
    updateConversationView: async (payload) =>
      store.updateAgentConversationView(projectOf(payload.projectId), payload as never),
    deleteConversation: async (payload) =>
      store.deleteAgentConversation(projectOf(payload.projectId), payload as never),
    async upsertConversation(payload) {
      const projectId = projectOf(payload.projectId);
      const answer = await store.upsertAgentConversation(projectId, payload as never);
      const { id, updatedAt } = objectOf(payload.conversation);
      // Told only after the store has accepted it, and only as id and time: followers have to
      // fetch the conversation itself.
      if (answer.ok) publish(projectId, 'agent.conversation', { conversationId: id, updatedAt });
      return answer;
    },
    getRun: async (projectId, requestId) => store.getAgentRun(projectOf(projectId), requestOf(requestId)),
    listRuns: async (projectId, query) =>
      (await store.listAgentRuns(projectOf(projectId), query)) as AgentRunRecord[],
    async upsertRun(payload) {
      const projectId = projectOf(payload.projectId);
      const answer = await store.upsertAgentRun(projectId, payload as never);
      const { requestId, status, kind } = objectOf(payload.run);
      // An answer that has the member "idempotent", whatever its value, goes back to the caller
      // without an event, so followers aren't told of it.
      if (answer.ok && !('idempotent' in answer)) {
        publish(projectId, 'agent.run', { requestId: textOf(requestId), status, runKind: kind });
      }
      return answer;
    },
    isOwnWork: async ({ projectId, ...query }) => store.isOwnAgentWork(projectOf(projectId), query),
    getSession,
    // Of the newest runs of every kind: there may be more.
    listSessions: async (projectId, limit) =>
      ((await store.listAgentRuns(projectOf(projectId), limit)) as AgentRunRecord[]).filter(
        ({ kind }) => (kind as string) === 'agent-controller',
      ),
    // Checks the identity, stores the checkpoint, reads the run back and tells the followers, in
    // this order. A refused checkpoint is returned as it is, with nothing published.
    async checkpoint(payload) {
      const projectId = projectOf(payload.projectId);
      const run = objectOf(payload.run);
      // A run with a checkpointFormat carries its identity in its state; without one, the run is
      // the state itself. Kind and request id have to be taken from the right place before
      // anything is written.
      const identity = run.checkpointFormat === undefined ? run : objectOf(run.state);
      if (identity.kind !== 'agent-controller') throw new Error('agent_controller_checkpoint_invalid');
      const requestId = requestOf(identity.requestId);
      const answer = await store.checkpointAgentController(projectId, payload as never);
      if (!answer.ok) return answer;
      // Read back so that followers hear what is stored and not what was sent. If the stored run
      // is inconsistent, this throws after the write and before the event.
      const stored = consistentController(
        await store.getAgentRun(projectId, requestId),
        projectId,
        requestId,
      );
      const { status, stage, pending } = stored;
      // The newest event goes along with its sequence, so a follower can tell whether he missed
      // any. A run without events gives undefined for both.
      const event = stored.events.at(-1);
      // The same value that resume answers with: a follower who sees it change knows that the run
      // began anew.
      const epoch = sessionEpoch(stored);
      const sessionSequence = event?.sequence;
      const told = { requestId, sessionSequence, sessionEpoch: epoch, status, stage, pending, event };
      publish(projectId, 'agent.session', told);
      return { ...answer, requestId, sessionEpoch: epoch, status };
    },
    // A cursor of 0 asks for all events, and text such as "12" is read as a number. Without an
    // epoch only the cursor decides whether the asker has to begin anew.
    async resume(projectId, requestId, cursor = 0, epoch = undefined) {
      const run = await getSession(projectId, requestId);
      if (!run) throw new Error('agent_session_not_found');
      const after = Number(cursor);
      if (!isCount(after)) throw new Error('agent_event_cursor_invalid');
      return resumeOf(run, after, epoch);
    },
    async verifyControllerProviderContext(turn) {
      // The run is looked up in the project of the turn, not in the one that its context names, so
      // a context can't lead to a run of another project.
      return verifiedControllerContext(turn, (requestId) => getSession(turn.projectId, requestId));
    },
  } satisfies AgentSessionService);
}
