// The size of an element and the theme's values on it, for those who paint pixels instead of page elements.
import type { Size } from '../../../config/contracts/canvas-document.ts';

export interface StyleSnapshot extends Size {
  fontFamily: string;
  colors: Readonly<Record<string, string>>;
}

export interface StyleObserver {
  snapshot(): StyleSnapshot;
  disconnect(): void;
}

const THEME_ATTRIBUTES = ['class', 'style', 'data-theme', 'lang'];

export function observeElementStyle(
  element: Element,
  properties: readonly string[],
  onChange: () => void,
  watchSize = true,
  styleElement: Element = element,
): StyleObserver {
  const box = element.getBoundingClientRect();
  // Lets snapshot() answer before the observer has reported. Without watchSize this first size
  // stays for good.
  let size: Size = { width: box.width, height: box.height };
  let style = readStyle();
  let isStopped = false;

  function readStyle() {
    const computed = getComputedStyle(styleElement);
    const colors = Object.fromEntries(
      properties.map((name) => [name, computed.getPropertyValue(name).trim()]),
    );
    return { fontFamily: computed.fontFamily, colors };
  }

  const sizes = new ResizeObserver(([entry]) => {
    const border = entry?.borderBoxSize[0];
    if (!border) return;
    const next = { width: border.inlineSize, height: border.blockSize };
    // Observing brings a first report by itself, so an equal size must not count as a change.
    if (next.width === size.width && next.height === size.height) return;
    size = next;
    onChange();
  });
  if (watchSize) sizes.observe(element);

  const themes = new MutationObserver(() => {
    if (isStopped) return;
    // Values are read here and not in snapshot(), which repeats the last reading until one of the
    // watched attributes changes.
    style = readStyle();
    onChange();
  });
  // Looked up once, and from element even when the values come from styleElement. closest() starts
  // at the element itself and may find nothing, so the list can hold the same root twice or a
  // null.
  const roots = [
    document.documentElement,
    document.body,
    element.closest('.shell-root'),
    element.closest('[data-theme]'),
  ];
  for (const root of new Set(roots)) {
    if (root) themes.observe(root, { attributes: true, attributeFilter: THEME_ATTRIBUTES });
  }

  return {
    snapshot: () => ({ ...size, ...style }),
    disconnect() {
      isStopped = true;
      sizes.disconnect();
      themes.disconnect();
    },
  };
}
