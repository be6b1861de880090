// A question or a notice with plain buttons.
import type { PageBridge } from '../page-script.ts';
import type { DialogParts } from './dialog-parts.ts';
import type { DialogRequest } from './dialog-window.ts';

export interface MessageOptions {
  type: 'question' | 'warning' | 'error' | 'folder';
  title: string;
  message: string;
  /** May be long; its line breaks are kept. */
  detail?: string;
  buttons: readonly string[];
  defaultId: number;
  /** The answer of Escape and of closing the box. */
  cancelId: number;
}

export type NoticeOptions = Pick<MessageOptions, 'title' | 'message' | 'detail'>;

const WIDTH = 440;

export function messageRequest(options: MessageOptions): DialogRequest<number> {
  return {
    size: { width: WIDTH, height: 200 },
    page: String(messagePage),
    values: { options },
    dismissed: options.cancelId,
  };
}

/** Says what goes on, and goes with it. Closing it ends nothing. */
export function noticeRequest(notice: NoticeOptions, until: Promise<unknown>): DialogRequest<void> {
  const box = { ...notice, type: 'folder', buttons: [], defaultId: 0, cancelId: 0 } as const;
  return {
    ...messageRequest(box),
    dismissed: undefined,
    channels(_channels, finish) {
      const end = () => finish();
      until.then(end, end);
    },
  };
}

/** Handed over as text: it uses nothing from outside itself. */
function messagePage(bridge: PageBridge, { element, icon, show, seen }: DialogParts): void {
  const options = bridge.values.options as MessageOptions;
  const answer = (index: number) => {
    if (seen()) bridge.invoke('finish', index);
  };
  const inOrder = options.buttons.map((label, index) => {
    const button = element('button', { type: 'button', class: 'button' }, label);
    if (index === options.defaultId) button.dataset.look = 'primary';
    button.addEventListener('click', () => answer(index));
    return button;
  });
  // The default stands at the right end, where reading ends.
  const usual = inOrder[options.defaultId];
  const buttons = inOrder.filter((button) => button !== usual).reverse();
  if (usual) buttons.push(usual);
  addEventListener('keydown', (event) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (event.key === 'Escape') answer(options.cancelId);
    if (!step) return;
    const at = buttons.indexOf(document.activeElement as HTMLButtonElement);
    buttons[(at + step + buttons.length) % buttons.length]?.focus();
  });
  const text = element('div', { class: 'message-text' }, element('h1', { id: 'message' }, options.message));
  if (options.detail) text.append(element('p', { class: 'message-detail' }, options.detail));
  const sign = element('div', { class: 'message-sign', 'data-type': options.type }, icon(options.type));
  const box = element(
    'main',
    { class: 'message dialog-fits', role: 'alertdialog', 'aria-labelledby': 'message' },
    element('div', { class: 'message-body' }, sign, text),
    element('div', { class: 'buttons' }, ...buttons),
  );
  show(options.title, box, () => usual?.focus());
}
