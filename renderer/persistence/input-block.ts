// While a window saves itself to close, or what is open in it goes elsewhere, nobody may start new work there.
import { isPersistencePreparing, onPersistencePreparationChange } from './persistence-registry.ts';

const BLOCKED = [
  'pointerdown',
  'mousedown',
  'click',
  'dblclick',
  'keydown',
  'beforeinput',
  'input',
  'change',
  'drop',
  'paste',
  'cut',
];

/** Several may block the same page: it takes input again once all of them are done. */
const blocks = new WeakMap<HTMLElement, { count: number; inertBefore: boolean }>();

/** Until the answer is called. Ask the user nothing meanwhile. */
export function blockInput(page: Window): () => void {
  const root = page.document.documentElement;
  const block = blocks.get(root) ?? { count: 0, inertBefore: root.inert };
  blocks.set(root, block);
  block.count += 1;
  root.inert = true;
  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  for (const name of BLOCKED) page.addEventListener(name, swallow, true);
  return () => {
    for (const name of BLOCKED) page.removeEventListener(name, swallow, true);
    block.count -= 1;
    if (block.count > 0) return;
    blocks.delete(root);
    root.inert = block.inertBefore;
  };
}

export function installPersistenceInputBlock(page: Window): () => void {
  let release: (() => void) | undefined;
  const restore = () => {
    release?.();
    release = undefined;
  };
  const apply = () => {
    if (isPersistencePreparing()) release ??= blockInput(page);
    else restore();
  };
  const unsubscribe = onPersistencePreparationChange(apply);
  apply();
  return () => {
    unsubscribe();
    restore();
  };
}
