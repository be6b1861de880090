// Questions to the user that a request waits on. One at a time in a conversation.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { ControllerQuestionRequest } from './questions.ts';

export interface UserQuestions {
  readonly state: StoreApi<{ readonly waiting?: ControllerQuestionRequest | undefined }>;
  /** Nothing when the request was stopped before there was an answer. */
  ask(question: ControllerQuestionRequest, signal: AbortSignal): Promise<string | undefined>;
  answer(callId: string, text: string): void;
}

/** `hear` is told each answer: a letter may stand in it. */
export function createUserQuestions(hear: (answer: string) => void = () => {}): UserQuestions {
  const state = createStore<{ waiting?: ControllerQuestionRequest | undefined }>(() => ({}));
  let answered: ((text?: string) => void) | undefined;
  return Object.freeze({
    state,
    async ask(question: ControllerQuestionRequest, signal: AbortSignal) {
      const { promise, resolve } = Promise.withResolvers<string | undefined>();
      const end = () => resolve(undefined);
      answered = resolve;
      signal.addEventListener('abort', end, { once: true });
      if (signal.aborted) end();
      else state.setState({ waiting: question });
      const text = await promise;
      signal.removeEventListener('abort', end);
      state.setState({ waiting: undefined });
      return text;
    },
    answer(callId: string, text: string) {
      const { waiting } = state.getState();
      if (waiting?.callId !== callId) return;
      hear(text);
      answered?.(text);
    },
  });
}
