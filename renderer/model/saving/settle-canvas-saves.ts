import { yieldToPage } from '../../persistence/persistence-registry.ts';

export interface CanvasSaves {
  /** The writes under way; another promise each time that one is added. */
  readPending(): Promise<unknown>;
  isCurrent(): boolean;
  isSaved(): boolean;
  persistLatest?(): Promise<unknown>;
  wakePending(): void;
}

const PASSES = 4;

/** Resolves when the latest local state is stored. */
export async function settleCanvasSaves(saves: CanvasSaves): Promise<void> {
  await yieldToPage();
  for (let pass = 1; pass <= PASSES; pass += 1) {
    saves.wakePending();
    const pending = saves.readPending();
    await pending;
    if (!saves.isCurrent()) throw new Error('canvas_was_left');
    if (saves.readPending() !== pending) continue;
    if (saves.isSaved()) return;
    if (pass === PASSES) break;
    await saves.persistLatest?.();
    await yieldToPage();
  }
  throw new Error('canvas_writes_unsettled');
}
