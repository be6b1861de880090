// Before a window closes, the clip editor is asked for its newest state: what it has not reported yet would be gone.
import { failure } from '../../../config/contracts/failure.ts';
import type { HostMessageBody } from '../../../config/contracts/plugins/clip-editor-messages.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';

export interface PersistenceExchange {
  /** Resolves when the editor has reported its state and said so. One at a time. */
  request(): Promise<void>;
  isOpen(): boolean;
  /** Notes a report that answers the request. */
  sawState(requestId: string | undefined): void;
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
        isSeen: boolean;
        timer: ReturnType<typeof setTimeout>;
      })
    | null = null;

  return Object.freeze<PersistenceExchange>({
    isOpen: () => open !== null,
    request() {
      if (open) return open.promise;
      const requestId = randomUUID();
      const answer = Promise.withResolvers<void>();
      answer.promise.catch(() => {});
      const timer = setTimeout(() => answer.reject(failure('clip_editor_silent')), answerMs);
      open = { ...answer, requestId, isSeen: false, timer };
      if (!send({ type: 'host.persistence-request', requestId }))
        answer.reject(failure('clip_editor_not_ready'));
      return answer.promise;
    },
    sawState(requestId) {
      if (open && open.requestId === requestId) open.isSeen = true;
    },
    confirmed(requestId, ok, error) {
      if (open?.requestId !== requestId) return;
      clearTimeout(open.timer);
      if (ok && open.isSeen) open.resolve();
      else open.reject(error ? new Error(error) : failure('clip_editor_state_incomplete'));
    },
    cancel() {
      if (!open) return;
      const { requestId, timer, reject } = open;
      clearTimeout(timer);
      reject(failure('clip_editor_saving_cancelled'));
      open = null;
      send({ type: 'host.persistence-release', requestId, ok: false });
    },
  });
}
