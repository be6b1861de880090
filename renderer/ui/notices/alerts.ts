import type { Said } from '../../../config/contracts/messages/said.ts';
import { withVisibleOrder } from '../../../config/contracts/values/visible-order.ts';

export type AlertRequest = {
  id: number;
  title: string;
  text: Said;
  confirmLabel: string;
  /** Absent for a plain message. */
  cancelLabel?: string;
  danger: boolean;
  /** What it is about, word by word. */
  quoted?: string;
  /** It may come seconds after the press that has led to it, under a press that means something else. */
  comesLate?: boolean;
  /** The answer is a text that the user writes. */
  field?: { label: string; value: string };
  /** The answer is which of them the user chose. */
  choices?: readonly Choice[];
  settle: (confirmed: boolean, written?: string, chosen?: readonly string[]) => void;
};

export type Choice = {
  id: string;
  label: string;
  note: Said;
  /** At first. */
  isChosen: boolean;
};

/** The label of the answer may tell how many there are: `{count}`. */
export type ChoiceOptions = Pick<ConfirmOptions, 'title' | 'text' | 'confirmLabel'> & {
  choices: readonly Choice[];
};

export type ConfirmOptions = {
  title: string;
  text: Said;
  confirmLabel?: string;
  cancelLabel?: string;
  /** The action can't be undone. */
  danger?: boolean;
  /** Somebody else's words, which the user reads before he agrees. */
  quoted?: string;
  /** It may come seconds after the press that has led to it. */
  comesLate?: boolean;
};

export type QuestionOptions = Omit<ConfirmOptions, 'danger' | 'quoted' | 'comesLate'> & {
  label: string;
  /** Stands in the field at first. */
  value?: string;
};

export type Alerts = {
  showAlert: (text: Said, title?: string) => Promise<void>;
  confirmAction: (options: ConfirmOptions) => Promise<boolean>;
  /** Answers null when the user thinks better of it. */
  askText: (options: QuestionOptions) => Promise<string | null>;
  /** The ids of what was chosen, or null when the user thinks better of it. */
  chooseFrom: (options: ChoiceOptions) => Promise<readonly string[] | null>;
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
    new Promise<{ confirmed: boolean; written: string; chosen: readonly string[] }>((resolve) => {
      lastId += 1;
      const id = lastId;
      const settle: AlertRequest['settle'] = (confirmed, written = '', chosen = []) => {
        change(waiting.filter((other) => other.id !== id));
        resolve({ confirmed, written, chosen });
      };
      change([...waiting, { ...request, id, settle }]);
    });
  return Object.freeze({
    async showAlert(text, title = '提示') {
      await ask({ title, text, confirmLabel: '知道了', danger: false });
    },
    async confirmAction({ confirmLabel = '确定', cancelLabel = '取消', danger = false, quoted, ...asked }) {
      const read = quoted === undefined ? {} : { quoted: withVisibleOrder(quoted) };
      return (await ask({ ...asked, ...read, confirmLabel, cancelLabel, danger })).confirmed;
    },
    async askText({ title, text, confirmLabel = '确定', cancelLabel = '取消', label, value = '' }) {
      const field = { label, value };
      const answer = await ask({ title, text, confirmLabel, cancelLabel, danger: false, field });
      return answer.confirmed ? answer.written : null;
    },
    async chooseFrom({ title, text, confirmLabel = '确定', choices }) {
      const answer = await ask({
        title,
        text,
        confirmLabel,
        cancelLabel: '取消',
        danger: false,
        choices,
        comesLate: true,
      });
      return answer.confirmed ? answer.chosen : null;
    },
    current: () => waiting[0] ?? null,
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
}

/** The page's own messages, in place of the browser's. Callable from anywhere; `AlertHost` draws them. */
export const pageAlerts = createAlerts();
export const { showAlert, confirmAction, askText, chooseFrom } = pageAlerts;

/** Before something closes in which there are unsaved changes. */
export const confirmDiscarding = (): Promise<boolean> =>
  confirmAction({
    title: '更改尚未保存',
    text: '关闭后，这些更改会丢失。',
    confirmLabel: '放弃更改',
    cancelLabel: '继续编辑',
    danger: true,
  });
