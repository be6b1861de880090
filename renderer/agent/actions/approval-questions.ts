// Puts an action to the user and waits for his word. One question at a time in a conversation, and each ends with the call that
// asked for it: whoever answers later answers nobody.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { ApprovalWord, MethodPreview } from '../methods/agent-method.ts';
import type { CanvasIntent, IntentEdits } from '../methods/canvas/canvas-intents.ts';
import type { AskedOrder } from './paid-orders.ts';

export type ApprovalChoice = ApprovalWord;

export interface UserDecision {
  readonly choice: ApprovalChoice | 'adjusted';
  /** What he has changed of what was proposed. */
  readonly edits?: IntentEdits;
}

/** What is shown of an action that waits. */
export interface WaitingApproval {
  readonly actionId: string;
  readonly callId: string;
  readonly method: string;
  readonly targets: NonNullable<MethodPreview['targets']>;
  readonly files: NonNullable<MethodPreview['files']>;
  /** A tool of others, with its arguments. */
  readonly call?: string;
  readonly intent?: CanvasIntent;
  /** What a service would be paid for. */
  readonly order?: AskedOrder;
  readonly isDeletion: boolean;
  /** Whether it can be allowed for the rest of the request, with all of its kind. */
  readonly mayAllowAll: boolean;
  /** Whether the very same can be allowed for good, in this project. */
  readonly mayAllowForGood: boolean;
  /** And then with other arguments, too. */
  readonly forAnyArguments?: boolean;
  /** For good, when it ran other code. */
  readonly wasAllowed?: boolean;
  /** And then only to whom, or with what, he has seen it. */
  readonly forTheSame?: boolean;
  /** The user may say what is to be different, and is asked again. */
  readonly isAdjustable?: boolean;
  /** It is no longer what was asked about first. */
  readonly hasChanged?: boolean;
  /** Others may have had the agent ask for a yes to something else: one that is only written may not be about this. */
  readonly wantsPress?: boolean;
  /** Answered, and being carried out. */
  readonly isDecided?: true;
}

export interface ApprovalQuestions {
  readonly state: StoreApi<{ readonly waiting?: WaitingApproval | undefined; readonly askedAt?: number }>;
  /** Nothing when the call ended before there was an answer. */
  ask(question: WaitingApproval, signal: AbortSignal): Promise<UserDecision | undefined>;
  /** A second answer changes nothing. */
  decide(actionId: string, choice: ApprovalChoice, edits?: IntentEdits): void;
  /** The user has written that it may be done, once. Answers whether that can have been meant. */
  agree(): boolean;
  /** The user has said something else instead, which is heard first. */
  withdraw(): void;
  /** Takes the question away, when the answer was carried out. */
  close(actionId: string): void;
}

/** What is sent sooner was being written when the question came. */
const READING_MS = 1500;

export function createApprovalQuestions(): ApprovalQuestions {
  const state = createStore<{ waiting?: WaitingApproval | undefined; askedAt?: number }>(() => ({}));
  let answer: ((decision?: UserDecision) => void) | undefined;
  const isAbout = (actionId: string) => state.getState().waiting?.actionId === actionId;
  const close = (actionId: string) => {
    if (isAbout(actionId)) state.setState({ waiting: undefined });
  };
  function decide(actionId: string, choice: ApprovalChoice, edits?: IntentEdits): void {
    const { waiting } = state.getState();
    if (!waiting || !isAbout(actionId) || waiting.isDecided) return;
    state.setState({ waiting: { ...waiting, isDecided: true } });
    answer?.({ choice, ...(edits && { edits }) });
  }
  return Object.freeze({
    state,
    decide,
    async ask(question: WaitingApproval, signal: AbortSignal) {
      const { promise, resolve } = Promise.withResolvers<UserDecision | undefined>();
      const end = () => resolve(undefined);
      answer = resolve;
      signal.addEventListener('abort', end, { once: true });
      if (signal.aborted) end();
      else state.setState({ waiting: question, askedAt: Date.now() });
      const decision = await promise;
      signal.removeEventListener('abort', end);
      if (!decision || decision.choice === 'deny' || decision.choice === 'adjusted') close(question.actionId);
      return decision;
    },
    agree() {
      const { waiting, askedAt = 0 } = state.getState();
      // What he has changed of a proposal stands in its card alone.
      const isOpen = waiting && !waiting.isDecided && !waiting.wantsPress;
      const isMeant = isOpen && !waiting.intent && Date.now() - askedAt >= READING_MS;
      if (isMeant) decide(waiting.actionId, 'once');
      return isMeant === true;
    },
    withdraw() {
      const { waiting } = state.getState();
      if (waiting && !waiting.isDecided) answer?.({ choice: 'adjusted' });
    },
    close,
  });
}
