// Links of an answer lead out of the application, and show their label alone. A card that the agent has read may have asked it for
// one that says what stands in this project: who presses it reads the whole of it first.
import { type RefObject, useEffect } from 'react';
import { confirmAction } from '../../ui/notices/alerts.ts';
import { namesAnother } from './link-label.ts';

/** How one is asked, here and before the agent opens one. */
export const OPENING_ADDRESS = {
  title: '打开这个网址？',
  text: '认识这个网站再打开：它会看到整个网址，里面可能带有这个项目的内容。',
  confirmLabel: '打开网址',
} as const;

/** A letter that the agent was to read may have called it so. */
const OPENING_ANOTHER = { ...OPENING_ADDRESS, text: '链接上写的是另一个网址，实际打开的是这个。' } as const;

export function useAskedLinks(
  panel: RefObject<HTMLElement | null>,
  isTelling: ((address: string) => Promise<boolean>) | undefined,
): void {
  useEffect(() => {
    const element = panel.current;
    if (!element || !isTelling) return undefined;
    const ask = (event: MouseEvent) => {
      const link = (event.target as Element).closest<HTMLAnchorElement>('a[target="_blank"]');
      if (!link || event.button > 1 || !/^https?:$/.test(link.protocol)) return;
      event.preventDefault();
      void open(link, isTelling);
    };
    element.addEventListener('click', ask, true);
    element.addEventListener('auxclick', ask, true);
    return () => {
      element.removeEventListener('click', ask, true);
      element.removeEventListener('auxclick', ask, true);
    };
  }, [panel, isTelling]);
}

async function open(
  { href, textContent }: HTMLAnchorElement,
  isTelling: (address: string) => Promise<boolean>,
): Promise<void> {
  const question = (await isTelling(href))
    ? OPENING_ADDRESS
    : namesAnother(textContent, href) && OPENING_ANOTHER;
  const isWanted = !question || (await confirmAction({ ...question, quoted: href }));
  if (isWanted) window.open(href, '_blank', 'noopener,noreferrer');
}
