// The clock, a pause, and scripts of Node. Such a script can do all that its user can: the desktop asks him in a window of its own.
import { PORTABLE_TOOL_LIMITS as LIMITS } from '../../../config/contracts/agents/portable-tool-limits.ts';
import { failure, thrown } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonBlank,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import type { MethodCall } from './agent-method.ts';
import { type OwnMethod, ownMethod } from './method-rows.ts';
import { closed, text, whole } from './parameter-schemas.ts';

const REPL_NOTE = 'Use workspace.shell_write/shell_read/shell_kill for this persistent Node REPL session.';

export function pause(ms: number, signal: AbortSignal): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const cancel = () => {
    clearTimeout(timer);
    reject(failure('SURFACE_ABORTED', { text: 'wait.sleep cancelled by its owning request' }));
  };
  const timer = setTimeout(resolve, ms);
  if (signal.aborted) cancel();
  else signal.addEventListener('abort', cancel, { once: true });
  return promise.finally(() => signal.removeEventListener('abort', cancel));
}

async function runNode(
  [route, member]: readonly [route: string, member: string],
  body: JsonObject,
  call: MethodCall,
) {
  const { place, actionId, backend } = call;
  const approve = backend.approveAgentWorkspaceCommand;
  if (!approve) throw failure('WORKSPACE_COMMAND_HOST_REQUIRED');
  const identity = { projectId: place.projectId, invocationId: actionId };
  const answer = objectOf(await approve(route, { command: 'node', ...body, ...identity }));
  const result = answer[member];
  if (answer.ok !== true || !result) throw thrown(answer.error ? answer : 'WORKSPACE_COMMAND_NOT_CONFIRMED');
  return result;
}

function scriptOf({ script, timeoutMs }: JsonObject): { args: string[]; timeoutMs: number } {
  if (!isNonBlank(script) || script.length > LIMITS.scriptCharacters) {
    throw failure('INVALID_PARAMS', { text: 'INVALID_PARAMS:script' });
  }
  const wished = isFiniteNumber(timeoutMs) ? timeoutMs : LIMITS.nodeDefaultMs;
  const held = Math.min(Math.max(wished, LIMITS.nodeMinimumMs), LIMITS.nodeMaximumMs);
  return { args: ['-e', script], timeoutMs: held };
}

const METHODS: readonly OwnMethod[] = [
  {
    method: 'time.current',
    description: 'Read the clock of this machine.',
    inputSchema: closed({}),
    async execute() {
      const now = new Date();
      const timezoneOffsetMinutes = now.getTimezoneOffset();
      return { data: { iso: now.toISOString(), epochMs: now.getTime(), timezoneOffsetMinutes } };
    },
  },
  {
    method: 'wait.sleep',
    description: 'Wait before something is looked at again.',
    inputSchema: closed({ ms: whole(0, LIMITS.sleepMs) }, ['ms']),
    async execute({ ms }, { signal }) {
      const requestedMs = Math.min(Math.max(Number(ms) || 0, 0), LIMITS.sleepMs);
      const begun = performance.now();
      await pause(requestedMs, signal);
      return { data: { requestedMs, sleptMs: Math.round(performance.now() - begun) } };
    },
  },
  {
    method: 'repl.node_eval',
    description: 'Run a script with Node once, where the user has given full access. Nothing of it stays.',
    inputSchema: closed(
      {
        script: text(LIMITS.scriptCharacters, 1),
        timeoutMs: whole(LIMITS.nodeMinimumMs, LIMITS.nodeMaximumMs),
      },
      ['script'],
    ),
    execute: async (params, call) => ({
      data: await runNode(['/workspace/shell', 'command'], scriptOf(params), call),
    }),
  },
  {
    method: 'repl.node_open',
    description: 'Open a Node session that keeps its state, where the user has given full access.',
    inputSchema: closed({}),
    async execute(_params, call) {
      const args = { args: ['--interactive'] };
      const opened = await runNode(['/workspace/shell/open', 'session'], args, call);
      return { data: { ...objectOf(opened), note: REPL_NOTE } };
    },
  },
];

export const TIME_METHODS = METHODS.map(ownMethod);
