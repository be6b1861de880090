// While a window saves itself to close, nobody may start new work in it.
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

export function installPersistenceInputBlock(page: Window): () => void {
  const root = page.document.documentElement;
  let inertBefore: boolean | null = null;

  function swallow(event: Event): void {
    if (!isPersistencePreparing()) return;
    event.preventDefault();
    event.stopPropagation();
  }

  function apply(): void {
    if (isPersistencePreparing()) {
      inertBefore ??= root.inert;
      root.inert = true;
    } else restore();
  }

  function restore(): void {
    if (inertBefore === null) return;
    root.inert = inertBefore;
    inertBefore = null;
  }

  for (const name of BLOCKED) page.addEventListener(name, swallow, true);
  const unsubscribe = onPersistencePreparationChange(apply);
  apply();
  return () => {
    unsubscribe();
    for (const name of BLOCKED) page.removeEventListener(name, swallow, true);
    restore();
  };
}
