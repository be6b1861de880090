// What is shown of an answer that grows old: it is asked for again whenever something has changed.

export interface AskedAnew {
  ask(): void;
  /** No answer counts any more. */
  end(): void;
}

/** Answers may overtake each other: none takes the place of that to a newer question. `ask` doesn't fail. */
export function askedAnew<Answer>(ask: () => Promise<Answer>, take: (answer: Answer) => void): AskedAnew {
  let asked = 0;
  let taken = 0;
  return {
    async ask() {
      asked += 1;
      const own = asked;
      const answer = await ask();
      if (own < taken) return;
      taken = own;
      take(answer);
    },
    end() {
      taken = Number.POSITIVE_INFINITY;
    },
  };
}
