import type { Said } from '../../../config/contracts/messages/said.ts';

export type ToastTone = 'default' | 'success' | 'error';

export type Toast = {
  key: string;
  text: Said;
  tone: ToastTone;
  action?: { label: string; run: () => void };
};

export type ToastOptions = {
  tone?: ToastTone;
  action?: Toast['action'];
  /** How long it stays; errors and toasts with an action stay longer. */
  milliseconds?: number;
};

export type Toasts = {
  /** Answers the key, for `dismiss`. */
  show: (text: Said, options?: ToastOptions) => string;
  dismiss: (key: string) => void;
  list: () => readonly Toast[];
  subscribe: (listener: () => void) => () => void;
  /** Holds the time while someone reads or reaches for a toast. */
  hold: (held: boolean) => void;
};

const SHORT_MS = 4000;
const LONG_MS = 8000;
const MOST = 4;

/** Short notices that ask for nothing and go by themselves. The oldest makes room. */
export function createToasts(
  wait: (callback: () => void, milliseconds: number) => void = (callback, ms) => {
    setTimeout(callback, ms);
  },
): Toasts {
  let toasts: readonly Toast[] = [];
  let last = 0;
  let held = false;
  const overdue = new Set<string>();
  const listeners = new Set<() => void>();
  const change = (next: readonly Toast[]) => {
    toasts = next;
    for (const listener of listeners) listener();
  };
  const dismiss = (key: string) => {
    overdue.delete(key);
    if (toasts.some((toast) => toast.key === key)) change(toasts.filter((toast) => toast.key !== key));
  };
  return Object.freeze({
    show(text, { tone = 'default', action, milliseconds } = {}) {
      last += 1;
      const key = String(last);
      change([...toasts, { key, text, tone, action }].slice(-MOST));
      wait(
        () => (held ? overdue.add(key) : dismiss(key)),
        milliseconds ?? (tone === 'error' || action ? LONG_MS : SHORT_MS),
      );
      return key;
    },
    dismiss,
    list: () => toasts,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    hold(next) {
      held = next;
      if (!held) for (const key of [...overdue]) dismiss(key);
    },
  });
}

export const pageToasts = createToasts();
export const showToast = pageToasts.show;

const SOON_MS = 600;
const LONGEST_MS = 2 ** 31 - 1;

/** Says that something is under way, unless it is done at once. Answers what ends the notice. */
export function tellWhenLong(text: Said): () => void {
  let key: string | undefined;
  const timer = setTimeout(() => {
    key = showToast(text, { milliseconds: LONGEST_MS });
  }, SOON_MS);
  return () => {
    clearTimeout(timer);
    if (key) pageToasts.dismiss(key);
  };
}
