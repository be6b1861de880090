import type { Workspace } from './workspace.ts';

/** Calls back for each change of the canvas that is open, and whenever another project is. */
export function followOpenCanvas({ open }: Pick<Workspace, 'open'>, listener: () => void): () => void {
  let unfollow = open.getState().canvas.subscribe(listener);
  const unsubscribe = open.subscribe(({ canvas }) => {
    unfollow();
    unfollow = canvas.subscribe(listener);
    listener();
  });
  return () => {
    unfollow();
    unsubscribe();
  };
}
