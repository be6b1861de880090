import type { Said } from '../../../config/contracts/messages/message-table.ts';

export type AlertRequest = {
  id: number;
  title: string;
  text: Said;
  confirmLabel: string;
  /** Absent for a plain message. */
  cancelLabel?: string;
  danger: boolean;
  settle: (confirmed: boolean) => void;
};

export type ConfirmOptions = {
  title: string;
  text: Said;
  confirmLabel?: string;
  cancelLabel?: string;
  /** The action can't be undone. */
  danger?: boolean;
};

export type Alerts = {
  showAlert: (text: Said, title?: string) => Promise<void>;
  confirmAction: (options: ConfirmOptions) => Promise<boolean>;
  current: () => AlertRequest | null;
  subscribe: (listener: () => void) => () => void;
};

/** Messages that wait for an answer, one at a time and in order. */
export function createAlerts(): Alerts {
  let waiting: readonly AlertRequest[] = [];
  let lastId = 0;
  const listeners = new Set<() => void>();
  const change = (next: readonly AlertRequest[]) => {
    waiting = next;
    for (const listener of listeners) listener();
  };
  const ask = (request: Omit<AlertRequest, 'id' | 'settle'>) =>
    new Promise<boolean>((resolve) => {
      lastId += 1;
      const id = lastId;
      const settle = (confirmed: boolean) => {
        change(waiting.filter((other) => other.id !== id));
        resolve(confirmed);
      };
      change([...waiting, { ...request, id, settle }]);
    });
  return Object.freeze({
    async showAlert(text, title = '提示') {
      await ask({ title, text, confirmLabel: '知道了', danger: false });
    },
    confirmAction: ({ title, text, confirmLabel = '确定', cancelLabel = '取消', danger = false }) =>
      ask({ title, text, confirmLabel, cancelLabel, danger }),
    current: () => waiting[0] ?? null,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
}

/** The page's own messages, in place of the browser's. Callable from anywhere; `AlertHost` draws them. */
export const pageAlerts = createAlerts();
export const { showAlert, confirmAction } = pageAlerts;
