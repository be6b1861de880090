// The clock, a pause, and scripts of Node. Such a script can do all that its user can: the desktop asks him in a window of its own.
import { PORTABLE_TOOL_LIMITS as LIMITS } from '../../../config/contracts/agents/portable-tool-limits.ts';
import { failure, thrown } from '../../../config/contracts/failure.ts';
import { isNonBlank, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { optional, textUpTo, wholeBetween } from '../../../config/contracts/schema.ts';
import { type AgentMethod, invalidParam, type MethodCall } from './agent-method.ts';
import { changing, reading } from './method-rows.ts';

const REPL_NOTE = 'Use workspace.shell_write/shell_read/shell_kill for this persistent Node REPL session.';

/**
 * Settles once, either when the time is up or when the signal aborts. An abort rejects, so whoever
 * awaits it doesn't carry on as if it had waited.
 */
export function pause(ms: number, signal: AbortSignal): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  // May name the timer before its declaration, because it first runs after the timer has been set.
  const cancel = () => {
    clearTimeout(timer);
    reject(failure('SURFACE_ABORTED', { text: 'wait.sleep cancelled by its owning request' }));
  };
  const timer = setTimeout(resolve, ms);
  // A signal that has already aborted sends no further event, so a listener would never run and
  // the pause would last its full time.
  if (signal.aborted) cancel();
  else signal.addEventListener('abort', cancel, { once: true });
  // A signal can outlive many pauses, and without this each finished one would leave its listener
  // behind.
  return promise.finally(() => signal.removeEventListener('abort', cancel));
}

/**
 * The route says what the desktop is asked for, and the member is the field of the answer in which
 * the result lies: "command" for a single run, "session" for an open one.
 */
async function runNode(
  [route, member]: readonly [route: string, member: string],
  body: JsonObject,
  call: MethodCall,
) {
  const { place, actionId, backend } = call;
  // Asked first, so that a host without this ability gives a clear error.
  if (!backend.offers('approveAgentWorkspaceCommand')) throw failure('WORKSPACE_COMMAND_HOST_REQUIRED');
  const identity = { projectId: place.projectId, invocationId: actionId };
  // The identity comes last, so that no field of the body can replace the project or the action.
  const answer = objectOf(
    await backend.approveAgentWorkspaceCommand(route, { command: 'node', ...body, ...identity }),
  );
  const result = answer[member];
  // An ok alone isn't enough, the result must be there too. If the answer has an error, that is
  // what gets thrown.
  if (answer.ok !== true || !result) throw thrown(answer.error ? answer : 'WORKSPACE_COMMAND_NOT_CONFIRMED');
  return result;
}

export const TIME_METHODS: readonly AgentMethod[] = [
  reading({
    method: 'time.current',
    description: 'Read the clock of this machine.',
    read() {
      // Taken once, so that iso and epochMs tell the same moment.
      const now = new Date();
      // UTC minus local time, so places east of Greenwich are negative: UTC+8 gives -480.
      const timezoneOffsetMinutes = now.getTimezoneOffset();
      return { iso: now.toISOString(), epochMs: now.getTime(), timezoneOffsetMinutes };
    },
  }),
  reading({
    method: 'wait.sleep',
    description: 'Wait before something is looked at again.',
    parameters: { ms: wholeBetween(0, LIMITS.sleepMs) },
    async read({ ms: requestedMs }, { signal }) {
      // This clock doesn't jump when the system time is set, so the difference is the time that
      // really went by.
      const begun = performance.now();
      await pause(requestedMs, signal);
      return { requestedMs, sleptMs: Math.round(performance.now() - begun) };
    },
  }),
  changing({
    method: 'repl.node_eval',
    description: 'Run a script with Node once, where the user has given full access. Nothing of it stays.',
    parameters: {
      script: textUpTo(LIMITS.scriptCharacters, 1),
      timeoutMs: optional(wholeBetween(LIMITS.nodeMinimumMs, LIMITS.nodeMaximumMs)),
    },
    check({ script, timeoutMs = LIMITS.nodeDefaultMs }) {
      if (!isNonBlank(script)) throw invalidParam('script');
      // The script is a single element of the arguments, however many lines or quotes it has.
      return { args: ['-e', script], timeoutMs };
    },
    change: (run, call) => runNode(['/workspace/shell', 'command'], run, call),
  }),
  changing({
    method: 'repl.node_open',
    description: 'Open a Node session that keeps its state, where the user has given full access.',
    check: () => ({ args: ['--interactive'] }),
    async change(run, call) {
      // A refusal throws in runNode, so the note about how to go on comes only with an opened
      // session.
      const opened = await runNode(['/workspace/shell/open', 'session'], run, call);
      return { ...objectOf(opened), note: REPL_NOTE };
    },
  }),
];
