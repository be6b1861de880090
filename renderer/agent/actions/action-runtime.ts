// Carries out one call of a tool: written down, done, and written down with its proof. What was sent out and can't be confirmed
// stays unknown; nobody repeats it by himself.
import type { AgentAction } from '../../../config/contracts/agents/run-records.ts';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { ProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import type { AgentMethod, Place } from '../methods/agent-method.ts';
import type { NormalizedToolCall } from '../turns/tool-loop.ts';
import type { ToolReceipt } from './tool-receipt.ts';

export interface ActionHost {
  ledger: ProviderRequestLedger;
  methods: ReadonlyMap<string, AgentMethod>;
  backend(place: Place): LocalBackend;
  /** What the page hasn't saved yet comes first. */
  savePage(projectId: string): Promise<void>;
}

export interface ActionRuntime {
  invoke(place: Place, call: NormalizedToolCall, signal: AbortSignal): Promise<ToolReceipt>;
}

export function createActionRuntime({ ledger, methods, backend, savePage }: ActionHost): ActionRuntime {
  async function run(place: Place, method: AgentMethod, call: NormalizedToolCall, signal: AbortSignal) {
    const now = Date.now();
    const { pluginId, mutates, declaration } = method;
    const dispatched: AgentAction = {
      actionId: `action_${randomUUID()}`,
      ...place,
      callId: call.callId,
      source: 'provider',
      method: declaration.method,
      pluginId,
      params: call.params ?? {},
      mutates,
      status: 'running',
      canonicalState: 'dispatched',
      runtimeGeneration: 1,
      createdAt: now,
      updatedAt: now,
    };
    const { actionId } = dispatched;
    const receipt = { actionId, callId: call.callId, method: declaration.method };
    const target = { projectId: place.projectId, pluginId };
    await ledger.recordAction(dispatched);
    try {
      if (mutates) await savePage(place.projectId);
      const context = { place, actionId, signal, backend: backend(place) };
      const { data, historyRef, canonicalRevision } = await method.execute(dispatched.params, context);
      const isChange = mutates && historyRef !== undefined;
      await settle({
        ...dispatched,
        status: 'succeeded',
        canonicalState: 'completed',
        // A dry run has changed nothing, and needs no proof.
        mutates: isChange,
        result: data,
        ...(historyRef && { surfaceHistoryRef: historyRef }),
        ...(canonicalRevision && { surfaceCanonicalRevision: canonicalRevision }),
      });
      return { ...receipt, status: 'succeeded', target, data } satisfies ToolReceipt;
    } catch (thrown) {
      const error = { code: failureOf(thrown).code, message: messageOf(thrown) };
      await settle({ ...dispatched, status: 'failed', canonicalState: 'failed', error });
      return { ...receipt, status: 'failed', target, error } satisfies ToolReceipt;
    }
  }

  /** The work is done, whatever becomes of its record: the next opening finds the action and asks the project. */
  async function settle(action: AgentAction): Promise<void> {
    try {
      await ledger.recordAction({ ...action, updatedAt: Date.now() });
    } catch (error) {
      console.error('[agent] the outcome of an action could not be recorded', error);
    }
  }

  return Object.freeze({
    async invoke(place: Place, call: NormalizedToolCall, signal: AbortSignal) {
      const { callId, method: name, validation } = call;
      const refused = (code: string, message: string): ToolReceipt => ({
        actionId: '',
        callId,
        method: name,
        status: 'failed',
        error: { code, message },
      });
      const method = methods.get(name);
      if (!method) return refused('AGENT_TOOL_UNAVAILABLE', validation.error ?? `unknown tool: ${name}`);
      if (!validation.ok) return refused('INVALID_PARAMS', validation.error ?? 'the arguments are invalid');
      return run(place, method, call, signal);
    },
  });
}
