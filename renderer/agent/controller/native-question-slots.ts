// A question that a model asks within its turn: its call is held open until the user has answered, and the same turn goes on with
// the answer. Nothing else runs in it meanwhile.
import { failure } from '../../../config/contracts/failure.ts';

export interface CallSettlement {
  readonly success: boolean;
  readonly content: string;
  readonly contentItems?: unknown;
}

export interface SlotAnswer {
  readonly callId: string;
  readonly answer: string;
}

export interface NativeQuestionSlots<Reply> {
  /** Settles with the turn, or with nothing as soon as it waits for the user. */
  run(turn: () => Promise<Reply>): Promise<Reply | undefined>;
  wait(): Promise<Reply | undefined>;
  /** Holds the call open. `record` has the question in the project before its user sees it. */
  request(question: { readonly callId: string }, record: () => Promise<unknown>): Promise<CallSettlement>;
  /** False where no turn waits for it. */
  answer(answer: string): boolean;
  /** The rest of the turn that was answered, once. */
  takeContinuation(): Promise<Reply | undefined> | undefined;
  lastAnswer(): SlotAnswer | undefined;
  otherCall(call: () => Promise<CallSettlement>): Promise<CallSettlement>;
  isWaiting(): boolean;
  cancel(): void;
}

const refused = (content: string): CallSettlement => ({ success: false, content });

export const answerSettlement = (answer: string): CallSettlement => ({
  success: true,
  content: JSON.stringify({ ok: true, answer }),
});

export function createNativeQuestionSlots<Reply>(): NativeQuestionSlots<Reply> {
  let paused = Promise.withResolvers<undefined>();
  let inFlight = 0;
  let pending: { readonly callId: string; settle(settlement: CallSettlement): void } | undefined;
  let last: SlotAnswer | undefined;
  let live: Promise<Reply> | undefined;
  let continuation: Promise<Reply | undefined> | undefined;

  const wait = () => Promise.race([live!, paused.promise]);

  return Object.freeze<NativeQuestionSlots<Reply>>({
    run(turn) {
      paused = Promise.withResolvers();
      inFlight = 0;
      last = undefined;
      live = turn();
      // Whoever waits hears of it; while the user thinks, nobody does.
      live.catch(() => {});
      return wait();
    },
    wait,
    async request({ callId }, record) {
      if (pending || inFlight > 0) return refused('AGENT_QUESTION_REQUIRES_STANDALONE_TURN');
      const { promise, resolve: settle } = Promise.withResolvers<CallSettlement>();
      pending = { callId, settle };
      try {
        await record();
      } catch (error) {
        pending = undefined;
        throw error;
      }
      paused.resolve(undefined);
      return promise;
    },
    answer(answer) {
      const asked = pending;
      if (!asked || !live) return false;
      pending = undefined;
      last = { callId: asked.callId, answer };
      paused = Promise.withResolvers();
      continuation = wait().catch((cause) => {
        throw failure('AGENT_QUESTION_NATIVE_CONTEXT_LOST', {}, { cause });
      });
      continuation.catch(() => {});
      asked.settle(answerSettlement(answer));
      return true;
    },
    takeContinuation() {
      const taken = continuation;
      continuation = undefined;
      return taken;
    },
    lastAnswer: () => last,
    async otherCall(call) {
      if (pending) return refused('AGENT_QUESTION_REQUIRES_STANDALONE_TURN');
      inFlight += 1;
      try {
        return await call();
      } finally {
        inFlight -= 1;
      }
    },
    isWaiting: () => pending !== undefined,
    cancel() {
      pending?.settle(refused('AGENT_REQUEST_CANCELLED'));
      pending = undefined;
    },
  });
}
