// What the workspace shows of an open clip editor, and what of it the store doesn't have yet.
import { createStore, type StoreApi } from 'zustand/vanilla';
import { failureOf } from '../../../config/contracts/failure.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { brevloFailureText } from './editor-connection.ts';

export interface BrevloEditorState {
  readonly boot: 'loading' | 'ready' | 'error';
  readonly save: 'idle' | 'saving' | 'saved' | 'error';
  readonly text: Said;
  /** Of the page in the frame. */
  readonly address: string | null;
  /** Its page puts in what is chosen beside it. */
  readonly takesMedia: boolean;
  /** There are changes that the store doesn't have. */
  readonly isUnsaved: boolean;
}

export type EditorStatus = ReturnType<typeof createEditorStatus>;

/** Among what is pending: the project itself. Anything else is a medium. */
export const STATE = 'state';

export function createEditorStatus() {
  const state: StoreApi<BrevloEditorState> = createStore<BrevloEditorState>(() => ({
    boot: 'loading',
    save: 'idle',
    text: '正在启动剪辑台…',
    address: null,
    takesMedia: false,
    isUnsaved: false,
  }));
  const pending = new Set<string>();
  let isDisposed = false;

  const tell = (next: Partial<BrevloEditorState>) => {
    if (!isDisposed) state.setState({ ...next, isUnsaved: pending.size > 0 });
  };
  const failed = (step: Parameters<typeof brevloFailureText>[0], error: unknown) => {
    console.error(`[clip-editor] ${step} failed`, error);
    tell({ text: brevloFailureText(step) });
  };
  return Object.freeze({
    state,
    tell,
    isPending: (id: string) => pending.has(id),
    isAnyPending: () => pending.size > 0,
    mark(id: string): void {
      pending.add(id);
      tell({});
    },
    unmark(id: string): void {
      pending.delete(id);
      tell({});
    },
    failed,
    failedSync(error: unknown): void {
      failed('sync', error);
      tell({ save: 'error' });
    },
    /** With its reason, where there is a sentence for that. */
    reasonOf: (step: Parameters<typeof brevloFailureText>[0], error: unknown): Said =>
      hasMessage(failureOf(error)) ? failureOf(error) : brevloFailureText(step),
    isDisposed: () => isDisposed,
    dispose(): void {
      isDisposed = true;
    },
  });
}
