// An agent hands parts of its work to helpers, talks to them, and reads what they have found.
import {
  CHILD_AGENT_LIMITS,
  CHILD_AGENT_WAIT,
  childAgentText,
} from '../../../config/contracts/agents/child-agents.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import { count, optional, textUpTo, wholeBetween } from '../../../config/contracts/schema.ts';
import type { ChildAgentSnapshot, ChildAgents, ChildOwner } from '../delegation/child-agents.ts';
import type { AgentMethod, MethodCall } from './agent-method.ts';
import { changing, reading } from './method-rows.ts';
import { textWindow } from './text-window.ts';

/**
 * Counted from the end of the list: of 25 helpers, the first 5 are left out.
 */
const MOST_LISTED = 20;
const words = (field: keyof typeof CHILD_AGENT_LIMITS) => textUpTo(CHILD_AGENT_LIMITS[field], 1);
const CHILD = { childId: words('childId') };
const NO_RESULT = '(no result)';

/**
 * Helpers belong to a project and a thread. Each call to children passes this owner, so an id
 * alone doesn't reach a helper.
 */
const ownerOf = ({ place: { projectId, threadKey } }: MethodCall): ChildOwner => ({ projectId, threadKey });
/**
 * Any status but 'running' counts as done, whatever came of it.
 */
const hasSettled = ({ status }: ChildAgentSnapshot) => status !== 'running';

/** Its result comes piece by piece, where it is long. */
function projected(child: ChildAgentSnapshot, asked: { offset?: unknown; length?: unknown } = {}) {
  // The plain facts of a helper are in every answer, error only where there is one. events are
  // told by their number alone.
  const { id, role, goal, status, error, events, result } = child;
  const facts = { id, role, goal, status, eventCount: events.length, ...(error && { error }) };
  // Only undefined means that there is no result yet; an empty one still goes through the window.
  if (result === undefined) return facts;
  const window = textWindow({ ...facts, result }, 'result', asked);
  // The next call is handed over ready to make, from where this piece ended. It is there only
  // while something is left to read.
  const params = { childId: id, offset: window.nextOffset };
  return { ...window, ...(window.truncated && { nextRead: { method: 'agent.child_status', params } }) };
}

const summary = ({ id, role, goal, status }: ChildAgentSnapshot) => ({ id, role, goal, status });

export function createChildAgentMethods(children: ChildAgents): readonly AgentMethod[] {
  // Both agent.delegate and agent.followup start their work here. Without a helper runtime in the
  // call it throws before anything is handed over.
  function started(work: { role: string; goal: string }, call: MethodCall) {
    if (!call.helper) throw failure('CHILD_AGENT_RUNTIME_UNAVAILABLE');
    return projected(children.delegate(ownerOf(call), work, call.helper));
  }
  const idOf = ({ childId }: { childId: string }) => childAgentText(childId, 'childId');

  // Helpers change nothing, so neither does having some.
  return [
    reading({
      method: 'agent.delegate',
      description: `Hand a part of the work to a helper, who looks into it by himself while you go on: his role, and a goal of at most ${CHILD_AGENT_LIMITS.goal} characters that says all he has to know. He only reads. agent.wait answers what he has found.`,
      parameters: { role: words('role'), goal: words('goal') },
      // The answer is how the helper stands right after the start. It doesn't wait for him;
      // agent.wait does that.
      read: ({ role, goal }, call) =>
        started({ role: childAgentText(role, 'role'), goal: childAgentText(goal, 'goal') }, call),
    }),
    reading({
      method: 'agent.child_status',
      description:
        'Read how a helper gets on and what he has found; without a childId, list the latest ones.',
      parameters: {
        childId: optional(textUpTo(CHILD_AGENT_LIMITS.childId)),
        offset: optional(count),
        length: optional(wholeBetween(1, Number.MAX_SAFE_INTEGER)),
      },
      // With a childId one helper is read, piece by piece if need be. Without one the latest are
      // listed, with neither results nor errors.
      read({ childId = '', offset, length }, call) {
        const owner = ownerOf(call);
        // A blank childId counts as none. An unknown one gives null here, where agent.followup
        // throws CHILD_AGENT_NOT_FOUND.
        if (isNonBlank(childId)) {
          const child = children.get(owner, childId.trim());
          return child ? projected(child, { offset, length }) : null;
        }
        // A piece of a result can't be read from a list. Without this the caller would get the
        // list and take it for the piece he asked for.
        if (offset !== undefined || length !== undefined) {
          throw failure('CHILD_AGENT_ID_REQUIRED_FOR_RESULT_READ');
        }
        return { children: children.list(owner).slice(-MOST_LISTED).map(summary) };
      },
    }),
    reading({
      method: 'agent.child_cancel',
      description: 'Stop a helper.',
      parameters: CHILD,
      read: (params, call) => projected(children.cancel(ownerOf(call), idOf(params))),
    }),
    changing({
      method: 'agent.send_message',
      description: 'Tell a helper at work something more.',
      parameters: { ...CHILD, message: words('message') },
      // The checked id takes the place of the given one, so change can use childId as it is.
      check: (params) => ({ ...params, childId: idOf(params) }),
      change: async ({ childId, message }, call) => children.send(ownerOf(call), childId, message),
    }),
    reading({
      method: 'agent.followup',
      description: 'Have a helper who is done go on with another goal. He knows what he has found.',
      parameters: { ...CHILD, goal: words('goal') },
      // Being there, being done and a sound goal are checked in this order, and no new work starts
      // before all three hold.
      read(params, call) {
        const before = children.get(ownerOf(call), idOf(params));
        if (!before) throw failure('CHILD_AGENT_NOT_FOUND');
        if (!hasSettled(before)) throw failure('CHILD_AGENT_NOT_SETTLED');
        const own = childAgentText(params.goal, 'goal');
        // The earlier goal and the whole result are written into the new goal, not just the window
        // that projected would show. As before.goal may itself come from a follow-up, a third goal
        // carries the first one along too.
        const goal = `${own}\n\n[Previous task]\n${before.goal}\n[Previous result]\n${before.result ?? NO_RESULT}`;
        // The role is taken over from the earlier helper, and followUpOf tells which one that was.
        // The other facts are those of the work just started.
        return { followUpOf: before.id, ...started({ role: before.role, goal }, call) };
      },
    }),
    reading({
      method: 'agent.wait',
      description: 'Wait until a helper is done, for at most timeoutMs, and read what he has found.',
      parameters: { ...CHILD, timeoutMs: optional(wholeBetween(0, CHILD_AGENT_WAIT.maximumMs)) },
      async read(params, call) {
        // Ends with the call's signal too, not only by the time that was asked for.
        const child = await children.wait(ownerOf(call), idOf(params), params.timeoutMs, call.signal);
        // settled is false where the time ran out with the helper still running; the caller can
        // then wait again.
        return { ...projected(child), settled: hasSettled(child) };
      },
    }),
  ];
}
