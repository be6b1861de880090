// What the pages of all dialogs share.
import type { PageBridge } from '../page-script.ts';

export interface DialogParts {
  element<Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    attributes?: Record<string, string | boolean | undefined>,
    ...children: (Node | string)[]
  ): HTMLElementTagNameMap[Tag];
  icon(name: 'question' | 'warning' | 'error' | 'folder' | 'file' | 'up'): SVGSVGElement;
  /** Dresses the document, puts the content in and has it take the focus; then the window is shown. */
  show(title: string, content: HTMLElement, focus: () => void): Promise<void>;
  /** Whether the dialog has been seen long enough for a key or click to be meant for it. */
  seen(): boolean;
}

/** Handed over as text: it uses nothing from outside itself. */
export function dialogParts(bridge: PageBridge): DialogParts {
  const shapes: Record<string, string> = {
    question:
      'M12 21a9 9 0 1 0 0-18 9 9 0 0 0 0 18M9.5 9.4a2.6 2.6 0 0 1 5 .9c0 1.7-2.5 2.2-2.5 3.7M12 17h.01',
    warning: 'M12 4 2.8 19.5h18.4ZM12 10v4M12 16.7h.01',
    error: 'M12 21a9 9 0 1 0 0-18 9 9 0 0 0 0 18M12 7.5v5.5M12 16.3h.01',
    folder:
      'M3.5 6.5a1.5 1.5 0 0 1 1.5-1.5h4l2 2.5h8a1.5 1.5 0 0 1 1.5 1.5v8.5a1.5 1.5 0 0 1-1.5 1.5H5a1.5 1.5 0 0 1-1.5-1.5Z',
    file: 'M6.5 3.5h7l4 4v13h-11ZM13.5 3.5v4h4',
    up: 'M12 19V5M6 11l6-6 6 6',
  };
  let shownAt = Number.POSITIVE_INFINITY;

  // A key that was already down when the dialog came is meant for the page, however long it is held.
  const pressed = new Set<string>();
  const watchKeys = (event: KeyboardEvent) => {
    if (event.type === 'keyup') pressed.delete(event.code);
    else if (!event.repeat) pressed.add(event.code);
    else if (!pressed.has(event.code)) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  addEventListener('keydown', watchKeys, true);
  addEventListener('keyup', watchKeys, true);

  return {
    element(tag, attributes = {}, ...children) {
      const node = document.createElement(tag);
      for (const [name, value] of Object.entries(attributes)) {
        if (value !== undefined && value !== false) node.setAttribute(name, value === true ? '' : value);
      }
      node.append(...children);
      return node;
    },
    icon(name) {
      const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
      svg.setAttribute('viewBox', '0 0 24 24');
      svg.setAttribute('aria-hidden', 'true');
      const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
      path.setAttribute('d', shapes[name] ?? '');
      svg.append(path);
      return svg;
    },
    async show(title, content, focus) {
      if (document.readyState === 'loading') {
        await new Promise((resolve) => document.addEventListener('DOMContentLoaded', resolve));
      }
      const { look, style, icon } = bridge.values as {
        look: Record<string, string>;
        style: string;
        icon: string;
      };
      const sheet = document.createElement('style');
      sheet.textContent = style;
      document.head.append(sheet);
      if (icon) {
        const link = document.createElement('link');
        link.rel = 'icon';
        link.href = icon;
        document.head.append(link);
      }
      Object.assign(document.documentElement.dataset, look);
      document.title = title;
      document.body.append(content);
      focus();
      const height = document.querySelector('.dialog-fits')?.getBoundingClientRect().height;
      // Where the title bar counts as part of the window, it needs its room too.
      const titleBar = navigator.platform.startsWith('Win') ? Math.max(0, outerHeight - innerHeight) : 0;
      // On its way into sight a window can vanish once more.
      document.addEventListener('visibilitychange', () => {
        shownAt = document.visibilityState === 'visible' ? performance.now() : Number.POSITIVE_INFINITY;
      });
      await bridge.invoke('show', height && Math.ceil(height) + titleBar);
      shownAt = Math.min(shownAt, performance.now());
    },
    seen: () => performance.now() - shownAt > 250,
  };
}
