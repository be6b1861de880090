// Cards that left the view stay mounted for a while: the user may come right back.
export interface CardRetention {
  /** Answers who is still kept, and when the next one goes. */
  update(
    shown: ReadonlySet<string>,
    before: ReadonlySet<string>,
  ): { retained: ReadonlySet<string>; expires: number | null };
}

const RETENTION_MS = 8000;
const MAX_RETAINED = 60;

export function createCardRetention(now: () => number = () => performance.now()): CardRetention {
  const leftAt = new Map<string, number>();
  let retained: ReadonlySet<string> = new Set();
  return {
    update(shown, before) {
      for (const id of before) if (!shown.has(id) && !leftAt.has(id)) leftAt.set(id, now());
      const oldest = now() - RETENTION_MS;
      for (const [id, left] of leftAt) {
        const isSurplus = leftAt.size > MAX_RETAINED;
        if (shown.has(id) || left <= oldest || isSurplus) leftAt.delete(id);
      }
      const isSame = leftAt.size === retained.size && [...leftAt.keys()].every((id) => retained.has(id));
      if (!isSame) retained = new Set(leftAt.keys());
      const [first] = leftAt.values();
      return { retained, expires: first === undefined ? null : first + RETENTION_MS };
    },
  };
}
