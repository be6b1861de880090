// Answers that cost a process each. Who asks the same while one runs gets that one's answer; a failure is asked again.

export interface KeptAnswers {
  ask<Answer>(key: string, work: () => Promise<Answer>): Promise<Answer>;
}

/** The oldest go first. Without a lifetime an answer counts until it does. */
export function createKeptAnswers(maximum: number, lifetimeMs = Number.POSITIVE_INFINITY): KeptAnswers {
  const kept = new Map<string, { answer: Promise<unknown>; until: number }>();
  return Object.freeze({
    ask<Answer>(key: string, work: () => Promise<Answer>): Promise<Answer> {
      const known = kept.get(key);
      if (known && performance.now() < known.until) return known.answer as Promise<Answer>;
      const answer = work();
      const entry = { answer, until: performance.now() + lifetimeMs };
      kept.delete(key);
      kept.set(key, entry);
      if (kept.size > maximum) kept.delete(kept.keys().next().value!);
      answer.catch(() => {
        if (kept.get(key) === entry) kept.delete(key);
      });
      return answer;
    },
  });
}
