// An agent hands parts of its work to helpers, talks to them, and reads what they have found.
import {
  CHILD_AGENT_LIMITS,
  childAgentInputSchemas,
  childAgentText,
} from '../../../config/contracts/agents/child-agents.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonBlank, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { ChildAgentSnapshot, ChildAgents, ChildOwner } from '../delegation/child-agents.ts';
import type { AgentMethod, MethodCall } from './agent-method.ts';
import { ownMethod } from './method-rows.ts';
import { textWindow } from './text-window.ts';

const MOST_LISTED = 20;
const SCHEMAS = childAgentInputSchemas();
const NO_RESULT = '(no result)';

const ownerOf = ({ place: { projectId, threadKey } }: MethodCall): ChildOwner => ({ projectId, threadKey });
const hasSettled = ({ status }: ChildAgentSnapshot) => status !== 'running';

/** Its result comes piece by piece, where it is long. */
function projected(child: ChildAgentSnapshot, asked: { offset?: unknown; length?: unknown } = {}) {
  const { id, role, goal, status, error, events, result } = child;
  const facts = { id, role, goal, status, eventCount: events.length, ...(error && { error }) };
  if (result === undefined) return facts;
  const window = textWindow({ ...facts, result }, 'result', asked);
  const params = { childId: id, offset: window.nextOffset };
  return { ...window, ...(window.truncated && { nextRead: { method: 'agent.child_status', params } }) };
}

const summary = ({ id, role, goal, status }: ChildAgentSnapshot) => ({ id, role, goal, status });

type Carry = (params: JsonObject, call: MethodCall, owner: ChildOwner) => unknown;

export function createChildAgentMethods(children: ChildAgents): readonly AgentMethod[] {
  function started(work: { role: string; goal: string }, { helper }: MethodCall, owner: ChildOwner) {
    if (!helper) throw failure('CHILD_AGENT_RUNTIME_UNAVAILABLE');
    return projected(children.delegate(owner, work, helper));
  }
  const idOf = ({ childId }: JsonObject) => childAgentText(childId, 'childId');

  /** Helpers change nothing, so neither does having some. */
  const row = (name: keyof typeof SCHEMAS, description: string, carry: Carry): AgentMethod =>
    ownMethod({
      method: `agent.${name}`,
      description,
      inputSchema: SCHEMAS[name],
      execute: async (params, call) => ({ data: await carry(params, call, ownerOf(call)) }),
    });

  return [
    row(
      'delegate',
      `Hand a part of the work to a helper, who looks into it by himself while you go on: his role, and a goal of at most ${CHILD_AGENT_LIMITS.goal} characters that says all he has to know. He only reads. agent.wait answers what he has found.`,
      ({ role, goal }, call, owner) =>
        started({ role: childAgentText(role, 'role'), goal: childAgentText(goal, 'goal') }, call, owner),
    ),
    row(
      'child_status',
      'Read how a helper gets on and what he has found; without a childId, list the latest ones.',
      ({ childId, offset, length }, _, owner) => {
        if (isNonBlank(childId)) {
          const child = children.get(owner, childId.trim());
          return child ? projected(child, { offset, length }) : null;
        }
        if (offset !== undefined || length !== undefined) {
          throw failure('CHILD_AGENT_ID_REQUIRED_FOR_RESULT_READ');
        }
        return { children: children.list(owner).slice(-MOST_LISTED).map(summary) };
      },
    ),
    row('child_cancel', 'Stop a helper.', (params, _, owner) =>
      projected(children.cancel(owner, idOf(params))),
    ),
    ownMethod({
      method: 'agent.send_message',
      description: 'Tell a helper at work something more.',
      inputSchema: SCHEMAS.send_message,
      async execute(params, call) {
        return { data: children.send(ownerOf(call), idOf(params), params.message) };
      },
    }),
    row(
      'followup',
      'Have a helper who is done go on with another goal. He knows what he has found.',
      (params, call, owner) => {
        const before = children.get(owner, idOf(params));
        if (!before) throw failure('CHILD_AGENT_NOT_FOUND');
        if (!hasSettled(before)) throw failure('CHILD_AGENT_NOT_SETTLED');
        const own = childAgentText(params.goal, 'goal');
        const goal = `${own}\n\n[Previous task]\n${before.goal}\n[Previous result]\n${before.result ?? NO_RESULT}`;
        return { followUpOf: before.id, ...started({ role: before.role, goal }, call, owner) };
      },
    ),
    row(
      'wait',
      'Wait until a helper is done, for at most timeoutMs, and read what he has found.',
      async (params, { signal }, owner) => {
        const child = await children.wait(owner, idOf(params), params.timeoutMs, signal);
        return { ...projected(child), settled: hasSettled(child) };
      },
    ),
  ];
}
