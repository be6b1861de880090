// Where on the timeline one listens. It moves with every frame while the dialogue plays, so it is no state of the page.

export interface Playhead {
  /** In milliseconds. */
  read(): number;
  move(ms: number): void;
  subscribe(listener: () => void): () => void;
}

export function createPlayhead(): Playhead {
  const listeners = new Set<() => void>();
  let at = 0;
  return Object.freeze<Playhead>({
    read: () => at,
    move(ms) {
      if (ms === at) return;
      at = ms;
      for (const listener of [...listeners]) listener();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
}
