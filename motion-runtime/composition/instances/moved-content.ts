// Moves what a view draws by other components: only once it stands in the page is there an element to be moved.
import { type CSSProperties, createElement, type ReactNode, useLayoutEffect, useRef } from 'react';

type Drawn = HTMLElement | SVGElement;

/** What was put on an element, by whom, and what it has of its own. Who draws it may be moved himself. */
interface Movements {
  readonly by: Map<Element, CSSProperties>;
  own: { transform: string; opacity: string };
  shown: { transform: string; opacity: string };
}

const movements = new WeakMap<Drawn, Movements>();

const isDrawn = (child: ChildNode): child is Drawn =>
  child instanceof HTMLElement || child instanceof SVGElement;

/** An element in a line of text can't be moved; as a box it stands where it stood. */
export function standAsBox(element: Element | null): void {
  if (element instanceof HTMLElement && getComputedStyle(element).display === 'inline') {
    element.style.display = 'inline-block';
  }
}

/** Its content takes part in the layout around it as if it stood there alone. */
export function MovedContent({ style, children }: { style: CSSProperties; children?: ReactNode }): ReactNode {
  const holder = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const { current } = holder;
    if (current) moveContent(current, style);
  });
  return createElement('div', { ref: holder, style: { display: 'contents' } }, children);
}

function moveContent(holder: HTMLElement, style: CSSProperties): void {
  const [only, ...others] = [...holder.childNodes].filter(
    (node) => isDrawn(node) || node.textContent?.trim(),
  );
  if (!only) return;
  if (isDrawn(only) && only.style.display === 'contents') moveContent(only as HTMLElement, style);
  else if (isDrawn(only) && others.length === 0) {
    standAsBox(only);
    move(only, holder, style);
  } else {
    // Several things, or a text, are moved as one.
    Object.assign(holder.style, { display: 'block', width: 'fit-content' });
    move(holder, holder, style);
  }
}

function move(element: Drawn, holder: Element, style: CSSProperties): void {
  const { transform, opacity } = element.style;
  const known = movements.get(element) ?? {
    by: new Map(),
    own: { transform, opacity },
    shown: { transform, opacity },
  };
  movements.set(element, known);
  // The view has changed them since.
  if (transform !== known.shown.transform) known.own.transform = transform;
  if (opacity !== known.shown.opacity) known.own.opacity = opacity;
  known.by.set(holder, style);
  const all = [...known.by.values()];
  // Who draws another one stands around him, and is told of later.
  element.style.transform = [...all.map((each) => each.transform).reverse(), known.own.transform]
    .join(' ')
    .trim();
  const strength = all.reduce(
    (product, each) => product * Number(each.opacity ?? 1),
    Number(known.own.opacity || 1),
  );
  element.style.opacity = String(strength);
  known.shown = { transform: element.style.transform, opacity: element.style.opacity };
}
