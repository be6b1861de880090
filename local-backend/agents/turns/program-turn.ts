// One turn with a program that is started for it and ends with its answer.

import { redactAgentPublicText } from '../../../config/contracts/agents/public-failure-text.ts';
import type { AgentRunRequest } from '../../../config/contracts/agents/run-request.ts';
import type { Emit } from '../../../config/contracts/agents/turn-events.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { type RunningChild, startChild } from '../../processes/child-process.ts';
import type { ProcessTurnPlan, ProviderStreamEvent } from '../drivers/provider-driver.ts';
import { environmentFor } from '../providers/cli-command.ts';
import type { ProviderAdapter } from '../providers/provider-adapter.ts';
import {
  createProviderActivityDeadline,
  MAX_PROVIDER_TIMEOUT_MS,
  MIN_PROVIDER_TIMEOUT_MS,
} from './activity-deadline.ts';
import type { HttpAnswer } from './http-turn.ts';
import { isSignOfLife, tellWords } from './program-words.ts';
import type { RunningTurn } from './run-registry.ts';

export interface ProgramTurnServices {
  adapter: Pick<ProviderAdapter, 'parseFinal' | 'createStreamDecoder'>;
}

export interface ProgramRun {
  plan: ProcessTurnPlan;
  folder: string;
  request: AgentRunRequest;
  turn: RunningTurn;
  conversationId?: string;
  bind(conversationId: string): void;
}

const USUAL_TIMEOUT_MS = 120_000;
/**
 * In characters, as JavaScript counts them.
 */
const MAX_OUTPUT = 100_000;
const MAX_REASON = 4000;

/**
 * All three streams are piped, as both kinds of program turn write to the input and listen to the
 * other two.
 */
export function startProgram(plan: ProcessTurnPlan, cwd: string): RunningChild {
  const { command, args = [] } = plan;
  return startChild(command, args, { cwd, env: environmentFor(plan), stdio: ['pipe', 'pipe', 'pipe'] });
}

interface ProgramEnd {
  code: number | null;
  errors: string;
}

/** Starts it, says what is to be said, and waits for its end. Whatever ends the turn ends all that it has started. */
async function runToEnd(
  { plan, folder, turn }: ProgramRun,
  hear: { output(text: string): void; errors?(text: string): void },
): Promise<ProgramEnd> {
  const { signal } = turn;
  // A turn that has already ended starts no program.
  signal.throwIfAborted();
  const child = startProgram(plan, folder);
  const { stdin, stdout, stderr } = child.process;
  // Can only fail, never succeed. Raced against each wait below, it lets an abort or an error in a
  // handler end the waiting.
  const broken = Promise.withResolvers<never>();
  const cancel = () => broken.reject(signal.reason);
  signal.addEventListener('abort', cancel, { once: true });
  let errors = '';
  // An error thrown inside a stream's handler would miss the try of this function, so it is turned
  // into a rejection. After an abort nothing more is heard.
  const hearing = (listen: (text: string) => void) => (text: string) => {
    try {
      if (!signal.aborted) listen(text);
    } catch (error) {
      broken.reject(error);
    }
  };
  stdout?.setEncoding('utf8').on('data', hearing(hear.output));
  stderr?.setEncoding('utf8').on(
    'data',
    hearing((text) => {
      // The end is kept, not the beginning: 3900 characters and 300 more make 4200, and the first
      // 200 go.
      errors = (errors + text).slice(-MAX_REASON);
      hear.errors?.(text);
    }),
  );
  // One that has read enough may end before it has heard all.
  stdin?.on('error', (error: NodeJS.ErrnoException) => error.code !== 'EPIPE' && broken.reject(error));
  // Closed even when there is nothing to say, or a program that reads to the end of its input
  // would wait on.
  stdin?.end(plan.stdin ?? '');
  // Listened for before the first wait, since the event comes once and could otherwise be missed.
  const closed = new Promise((resolve) => child.process.once('close', resolve));
  try {
    const { code, error } = await Promise.race([child.exited, broken.promise]);
    if (error) throw error;
    // Its last words may come after its end.
    await Promise.race([closed, broken.promise]);
    return { code, errors };
  } finally {
    signal.removeEventListener('abort', cancel);
    // Runs on every way out, so the turn doesn't settle before the stop has.
    await child.stop(0);
  }
}

/** The whole answer at once. */
export async function runProgram(run: ProgramRun, { adapter }: ProgramTurnServices): Promise<HttpAnswer> {
  const { plan, request, turn, conversationId, bind } = run;
  // A wish of 0 counts as none and gives the usual 120 seconds. The result is then held between
  // the two limits.
  const wished = request.timeoutMs || USUAL_TIMEOUT_MS;
  const limit = Math.min(Math.max(wished, MIN_PROVIDER_TIMEOUT_MS), MAX_PROVIDER_TIMEOUT_MS);
  // Fixed from the start: output doesn't prolong it, unlike in the streamed turn.
  const timer = setTimeout(() => turn.end('AGENT_CLI_TIMEOUT'), limit);
  let output = '';
  try {
    const { code, errors } = await runToEnd(run, {
      output(text) {
        output += text;
        // Exactly 100,000 characters still pass. The error goes through the handler's catch in
        // `runToEnd`, which stops the program.
        if (output.length > MAX_OUTPUT) throw failure('AGENT_CLI_OUTPUT_TOO_LARGE');
      },
    });
    // Blank output isn't parsed. It leaves the text empty, and so fails below even with exit code
    // 0.
    const found = output.trim() === '' ? {} : adapter.parseFinal(plan, output, conversationId);
    const { text = '', conversationId: bound = conversationId ?? '' } = found;
    // Both are needed, a clean exit and some text. The conversation is bound only then.
    if (code === 0 && text !== '') {
      if (bound) bind(bound);
      return { text, toolCalls: [], conversationId: bound };
    }
    // Error output is preferred, and ordinary output used where there is none. Only the last 4000
    // characters go into the reason.
    const reason = redactAgentPublicText((errors.trim() || output.trim()).slice(-MAX_REASON));
    throw failure('AGENT_CLI_EXIT', { exit: String(code), ...(reason && { text: reason }) });
  } finally {
    clearTimeout(timer);
  }
}

/** The answer as it comes. The caller writes the closing event. */
export async function runProgramStream(
  run: ProgramRun,
  { adapter }: ProgramTurnServices,
  emit: Emit,
): Promise<void> {
  const { plan, request, turn, conversationId } = run;
  // Measures silence, not the whole length of the turn: each sign of life starts it again.
  const deadline = createProviderActivityDeadline({
    timeoutMs: request.timeoutMs ?? plan.timeoutMs,
    onIdle: () => turn.end('AGENT_CLI_TIMEOUT'),
  });
  const decoder = adapter.createStreamDecoder(plan);
  const told = createTeller(run, emit);
  try {
    const { code } = await runToEnd(run, {
      output(text) {
        // Lines that report nothing but errors don't push the deadline on, so a program that keeps
        // retrying still runs out of time.
        if (isSignOfLife(text)) deadline.touch();
        for (const event of decoder.push(text)) told.hear(event);
      },
      errors: (text) => emit('diagnostic', { text: redactAgentPublicText(text), isLog: true }),
    });
    // Checked before `finish`, so a failed program binds nothing here and gets no closing text.
    if (code !== 0) throw failure('AGENT_CLI_EXIT', { exit: String(code) });
    const { conversationId: bound, text = '' } = decoder.finish(conversationId);
    if (bound) told.bind(bound);
    told.complete(text);
  } finally {
    deadline.clear();
  }
}

/** Hands on what a program tells, and keeps what the answer is by then. */
export function createTeller({ bind, conversationId }: ProgramRun, emit: Emit) {
  let answer = '';
  // Starts with the conversation the turn came with, so a program that merely repeats that id
  // causes no event.
  let known = conversationId;
  const teller = {
    hear(event: ProviderStreamEvent): void {
      if (event.type === 'conversation.bound') teller.bind(event.conversationId);
      else tellWords(event, emit);
      // Kept beside what is emitted, so that `complete` can compare the final text with what was
      // already told.
      if (event.type === 'assistant.delta') answer += event.text;
      if (event.type === 'assistant.replaced') answer = event.text;
    },
    bind(conversation: string): void {
      if (conversation === known) return;
      known = conversation;
      bind(conversation);
      emit('conversation', { conversationId: conversation });
    },
    /** The whole answer, where the program says it once more. */
    complete(text: string): void {
      // After "Hel", a final "Hello" is sent as a replacement. With nothing told before, it goes
      // out as a plain chunk, and an equal or empty text sends nothing.
      if (text !== '' && text !== answer) emit('chunk', { text, ...(answer !== '' && { replace: true }) });
    },
  };
  return teller;
}
