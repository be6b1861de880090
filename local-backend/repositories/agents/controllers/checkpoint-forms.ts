// The short forms in which the steps of a run are sent, and the whole run that each stands for.
import {
  type AgentControllerEvent,
  type AgentControllerRun,
  CONTINUATION,
  DELTA,
} from '../../../../config/contracts/agents/controller-runs.ts';
import { canContinueWithProvider } from '../../../../config/contracts/agents/provider-threads.ts';
import {
  equalJson,
  hasOnly,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isSameText,
  isTextUpTo,
  type JsonObject,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { bounded } from './controller-objects.ts';

/**
 * The full set: a delta with one more member is refused.
 */
const DELTA_MEMBERS = ['checkpointFormat', 'state', 'event', 'toolResultsFrom', 'toolResults'];
/**
 * The state of a delta may not name these. Events and tool results are joined from the stored run
 * instead, and `controllerStorage` belongs to the row, not to the writer.
 */
const HISTORY_MEMBERS = ['events', 'toolResults', 'controllerStorage'];

/** A whole run is answered as it came. */
export function expandControllerDelta(
  given: JsonObject,
  prior: AgentControllerRun | undefined,
): AgentControllerRun {
  // Only a missing format means a whole run. An unknown one falls through to the check below and
  // is refused.
  if (given.checkpointFormat === undefined) return given as unknown as AgentControllerRun;
  const { checkpointFormat, state, event, toolResultsFrom, toolResults } = given;
  const isDelta =
    checkpointFormat === DELTA &&
    hasOnly(given, DELTA_MEMBERS) &&
    isObject(state) &&
    !HISTORY_MEMBERS.some((name) => name in state) &&
    Array.isArray(toolResults);
  if (!isDelta) throw new Error('agent_controller_delta_invalid');
  const stored = prior?.toolResults ?? [];
  // The writer says how many results it believes are stored. With three stored it must send 3,
  // without a prior run 0; otherwise results would be lost or doubled.
  if (toolResultsFrom !== stored.length) throw new Error('agent_controller_tool_cursor_conflict');
  // Called for its refusal only: a part that is too large, or an event that is missing, throws
  // here.
  for (const fragment of [state, event, ...toolResults]) bounded(fragment);
  return {
    ...state,
    events: [...(prior?.events ?? []), event],
    toolResults: [...stored, ...toolResults],
  } as unknown as AgentControllerRun;
}

/** The run that goes on for another one with another provider. Its writer must say exactly that, and nothing else. */
export function expandProviderContinuation(
  given: JsonObject,
  source: AgentControllerRun | undefined,
  expectedSequence: unknown,
): AgentControllerRun {
  const { requestId, provider, projectId, continuedFrom } = objectOf(given.state);
  // The new run has no row yet, hence sequence 0. It needs an id and a provider that differ from
  // those of its source, within the same project.
  const isOpen =
    source?.kind === 'agent-controller' &&
    expectedSequence === 0 &&
    canContinueWithProvider(source) &&
    projectId === source.projectId &&
    requestId !== source.requestId &&
    isNonEmptyText(provider) &&
    isTextUpTo(provider, 240) &&
    provider !== source.provider;
  // Built from the stored source, so what the writer claims about it is compared and never copied.
  const from = source && {
    requestId: source.requestId,
    provider: source.provider,
    sequence: source.sequence,
  };
  const { at } = objectOf(given.event);
  if (!isOpen || !from || !equalJson(continuedFrom, from) || !isFiniteNumber(at)) {
    throw new Error('agent_controller_continuation_invalid');
  }
  // Numbering goes on across the change of run: a source at 2 gives a first step numbered 3.
  const sequence = source.sequence + 1;
  const event: AgentControllerEvent = {
    sequence,
    at,
    type: 'controller.continued',
    stage: source.stage,
    detail: { requestId: source.requestId, provider, sequence: source.sequence },
  };
  // The whole message is rebuilt and compared. Apart from the new id, the provider and the time,
  // the writer has no say in any member.
  const meant = {
    checkpointFormat: CONTINUATION,
    state: { kind: source.kind, requestId, projectId, provider, sequence, continuedFrom: from },
    event,
  };
  if (!equalJson(given, meant)) throw new Error('agent_controller_continuation_history_mismatch');
  // Everything else is inherited, the status included, so a failed source gives a failed
  // continuation that still needs a legal retry.
  const { checkpointFailure: _, ...kept } = source as AgentControllerRun & { checkpointFailure?: unknown };
  return {
    ...kept,
    requestId: String(requestId),
    provider,
    continuedFrom: from,
    sequence,
    events: [...source.events, event],
  };
}

/** What a run has done stays as it was written. */
export function assertHistoryPrefix(run: AgentControllerRun, prior: AgentControllerRun | undefined): void {
  if ('controllerStorage' in run) throw new Error('agent_controller_checkpoint_invalid');
  // The stored items must open the new list, unchanged and in order. Longer lists pass here; that
  // exactly one event is added follows from the sequence checks of the checkpoint.
  const keeps = (stored: readonly unknown[], next: unknown) =>
    Array.isArray(next) &&
    next.length >= stored.length &&
    stored.every((item, index) => isSameText(item, next[index]));
  if (!keeps(prior?.events ?? [], run.events)) throw new Error('agent_controller_event_history_immutable');
  if (!keeps(prior?.toolResults ?? [], run.toolResults ?? [])) {
    throw new Error('agent_controller_tool_history_immutable');
  }
}
