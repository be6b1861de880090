// Before a window closes, the clip editor is asked for its newest state: what it has not reported yet would be gone.
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { HostMessageBody } from '../../../config/contracts/plugins/clip-editor-messages.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';

export interface PersistenceExchange {
  /** Resolves when the editor has reported its state and said so. One at a time. */
  request(): Promise<void>;
  /** The project as the editor has it now, for the caller alone; nothing where it is being asked already. */
  ask(): Promise<JsonObject | undefined>;
  isOpen(): boolean;
  /** Resolves once no caller of `ask` is at work: its answer may already be older than the last edit. */
  free(): Promise<void>;
  /** Notes a report that answers the request; answers whether only its caller is to know of it. */
  sawState(requestId: string | undefined, project: JsonObject): boolean;
  confirmed(requestId: string, ok: boolean, error?: string): void;
  /** Lets the editor go on. */
  cancel(): void;
}

const ANSWER_MS = 8000;

export function createPersistenceExchange(
  send: (message: HostMessageBody) => boolean,
  answerMs = ANSWER_MS,
): PersistenceExchange {
  let open:
    | (PromiseWithResolvers<void> & {
        requestId: string;
        project?: JsonObject;
        isPrivate: boolean;
        closed: PromiseWithResolvers<void>;
        timer: ReturnType<typeof setTimeout>;
      })
    | null = null;

  function begin(isPrivate: boolean): NonNullable<typeof open> {
    const requestId = randomUUID();
    const answer = Promise.withResolvers<void>();
    answer.promise.catch(() => {});
    const timer = setTimeout(() => answer.reject(failure('clip_editor_silent')), answerMs);
    const closed = Promise.withResolvers<void>();
    const begun = { ...answer, requestId, isPrivate, timer, closed };
    open = begun;
    if (!send({ type: 'host.persistence-request', requestId }))
      answer.reject(failure('clip_editor_not_ready'));
    return begun;
  }

  return Object.freeze<PersistenceExchange>({
    isOpen: () => open !== null,
    async free() {
      while (open?.isPrivate) await open.closed.promise;
    },
    request: () => (open ?? begin(false)).promise,
    async ask() {
      if (open) return undefined;
      const begun = begin(true);
      await begun.promise;
      return begun.project;
    },
    sawState(requestId, project) {
      if (!open || open.requestId !== requestId) return false;
      open.project = project;
      return open.isPrivate;
    },
    confirmed(requestId, ok, error) {
      if (open?.requestId !== requestId) return;
      clearTimeout(open.timer);
      if (ok && open.project) open.resolve();
      else open.reject(error ? new Error(error) : failure('clip_editor_state_incomplete'));
    },
    cancel() {
      if (!open) return;
      const { requestId, timer, reject, closed } = open;
      clearTimeout(timer);
      reject(failure('clip_editor_saving_cancelled'));
      open = null;
      closed.resolve();
      send({ type: 'host.persistence-release', requestId, ok: false });
    },
  });
}
