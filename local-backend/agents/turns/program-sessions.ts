// Programs that stay open between the messages of a conversation and hear each as one line. A conversation has one turn at a
// time, and one program at a time.

import { isBackgroundThread } from '../../../config/contracts/agents/provider-threads.ts';
import { redactAgentPublicText } from '../../../config/contracts/agents/public-failure-text.ts';
import type { Emit } from '../../../config/contracts/agents/turn-events.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isText } from '../../../config/contracts/json-values.ts';
import type { RunningChild } from '../../processes/child-process.ts';
import { persistentTurnLine } from '../drivers/antigravity-driver.ts';
import type { ProcessTurnPlan } from '../drivers/provider-driver.ts';
import { providerFailureReceipt } from '../drivers/provider-failures.ts';
import { type BoundThread, type Deleted, wasDeleted } from '../sessions/provider-conversations.ts';
import { createProviderActivityDeadline } from './activity-deadline.ts';
import { createTeller, type ProgramRun, type ProgramTurnServices, startProgram } from './program-turn.ts';
import { isSignOfLife } from './program-words.ts';

export interface ProgramSessions {
  /** The caller writes the closing event. */
  run(run: ProgramRun, thread: BoundThread, prompt: string, emit: Emit): Promise<void>;
  /** Or only those of conversations that were deleted. */
  closeAll(deleted?: Deleted): Promise<void>;
  /**
   * Programs on their way out no longer count, as `end` takes them off the live list before they
   * have stopped.
   */
  isIdle(): boolean;
}

/**
 * Set only while a message is being answered. What a program writes in between reaches nobody.
 */
interface Listener {
  output(text: string): void;
  errors(text: string): void;
  ended(error: Error): void;
}

interface ProgramSession {
  readonly thread: BoundThread;
  readonly child: RunningChild;
  /** What it was started with, beside the conversation. */
  readonly settings: string;
  listener?: Listener;
}

const CONVERSATION = '--conversation';

/**
 * The conversation flag and its value are left out, so that a program isn't restarted merely
 * because its conversation has got an id: `--conversation abc --x` compares equal to `--x`.
 */
function settingsOf({ command, args = [] }: ProcessTurnPlan): string {
  const at = args.indexOf(CONVERSATION);
  return JSON.stringify([command, at < 0 ? args : args.toSpliced(at, 2)]);
}

export function createProgramSessions({ adapter }: ProgramTurnServices): ProgramSessions {
  // All three go by the same key. A session moves from `live` to `ending`, while `busy` covers the
  // whole turn, waiting included.
  const live = new Map<string, ProgramSession>();
  const ending = new Map<string, Promise<unknown>>();
  const busy = new Set<string>();

  function open(key: string, thread: BoundThread, { plan, folder }: ProgramRun): ProgramSession {
    const child = startProgram(plan, folder);
    const session: ProgramSession = { thread, child, settings: settingsOf(plan) };
    const { stdin, stdout, stderr } = child.process;
    // The listener is looked up for each piece, because every message brings its own.
    stdout?.setEncoding('utf8').on('data', (text: string) => session.listener?.output(text));
    stderr?.setEncoding('utf8').on('data', (text: string) => session.listener?.errors(text));
    stdin?.on('error', (error) => session.listener?.ended(error));
    const gone = (error: Error) => {
      // A late end of an old program must not remove the newer one that has taken its key.
      if (live.get(key) === session) live.delete(key);
      session.listener?.ended(error);
    };
    // A program that fails to start and one that closes are told in different ways. If both
    // arrive, the second rejection of the same turn does nothing.
    void child.exited.then(({ error }) => error && gone(error));
    child.process.once('close', (code) => gone(failure('AGENT_CLI_SESSION_EXIT', { exit: String(code) })));
    live.set(key, session);
    return session;
  }

  /** The next message waits for it: two programs must never write on one conversation. */
  function end(key: string): Promise<unknown> {
    const session = live.get(key);
    // Taken off at once, so that no message can be given to a program that is being stopped.
    live.delete(key);
    if (!session) return ending.get(key) ?? Promise.resolve();
    const stopped = session.child.stop(0).finally(() => {
      // Only its own entry is cleared, not that of a later stop under the same key.
      if (ending.get(key) === stopped) ending.delete(key);
    });
    ending.set(key, stopped);
    return stopped;
  }

  async function answer(session: ProgramSession, run: ProgramRun, prompt: string, emit: Emit): Promise<void> {
    const { plan, request, turn } = run;
    const { signal } = turn;
    // Settled by whichever comes first: the completed event, a bad status, the end of the program
    // or the end of the turn.
    const over = Promise.withResolvers<void>();
    const deadline = createProviderActivityDeadline({
      timeoutMs: request.timeoutMs ?? plan.timeoutMs,
      onIdle: () => turn.end('AGENT_CLI_TIMEOUT'),
    });
    const cancel = () => over.reject(signal.reason);
    signal.addEventListener('abort', cancel, { once: true });
    const decoder = adapter.createStreamDecoder(plan);
    const told = createTeller(run, emit);
    // Set before the line is written, so that the first words of the answer find a listener.
    session.listener = {
      output(text) {
        if (isSignOfLife(text)) deadline.touch();
        for (const event of decoder.push(text)) {
          // The program doesn't exit after an answer, so this event marks the end of the message.
          // A status that is missing or no text counts as success.
          if (event.type !== 'turn.completed') told.hear(event);
          else if (isText(event.status) && event.status !== 'SUCCESS') {
            over.reject(failure('AGENT_CLI_STATUS', { status: event.status }));
          } else {
            told.complete(event.text);
            over.resolve();
          }
        }
      },
      errors: (text) => emit('diagnostic', { text: redactAgentPublicText(text), isLog: true }),
      ended: over.reject,
    };
    try {
      // A signal that was aborted earlier fires no event any more, so it is asked directly.
      signal.throwIfAborted();
      session.child.process.stdin?.write(persistentTurnLine(prompt));
      await over.promise;
    } finally {
      // Words that come late must not reach a turn that is over.
      delete session.listener;
      signal.removeEventListener('abort', cancel);
      deadline.clear();
    }
  }

  return Object.freeze({
    async run(run: ProgramRun, thread: BoundThread, prompt: string, emit: Emit) {
      const { plan, turn } = run;
      // Written as JSON so that the borders between the parts stay clear, whatever characters they
      // hold.
      const key = JSON.stringify([thread.provider, plan.model, thread.projectId, thread.threadKey]);
      // No await lies between this check and the add below, so two messages can't both get
      // through. The second is told by an event, and the call returns normally.
      if (busy.has(key)) {
        const answering = failure('AGENT_CONVERSATION_ANSWERING');
        return emit('error', providerFailureReceipt(answering, answering.message, turn.requestId));
      }
      busy.add(key);
      try {
        await ending.get(key);
        // A program can't change its settings while it runs. It is ended, and its end awaited,
        // before another is opened.
        if (live.has(key) && live.get(key)?.settings !== settingsOf(plan)) await end(key);
        turn.signal.throwIfAborted();
        await answer(live.get(key) ?? open(key, thread, run), run, prompt, emit);
        // A background thread leaves no program open behind it.
        if (isBackgroundThread(thread.threadKey, turn.requestId)) await end(key);
      } catch (error) {
        // One that has only refused its turn may go on with the next.
        if ((error as { code?: unknown }).code !== 'AGENT_CLI_STATUS') void end(key);
        throw error;
      } finally {
        busy.delete(key);
      }
    },
    isIdle: () => live.size === 0,
    async closeAll(deleted) {
      // Copied into an array first, because `end` deletes from the map. Without an argument every
      // session is closed.
      const closing = [...live].filter(([, { thread }]) => !deleted || wasDeleted(thread, deleted));
      await Promise.all(closing.map(([key]) => end(key)));
    },
  } satisfies ProgramSessions);
}
