// What is shown of an answer that grows old: it is asked for at once, and again whenever the page is told that it may have changed.

export interface AskedAnew<Answer> {
  /** The page is told by this event. */
  readonly event: string;
  /** Whether such an event is about this answer. Without it, each is. */
  concerns?(event: Event): boolean;
  /** Where it fails, the last answer stays. */
  ask(): Promise<Answer>;
  take(answer: Answer): void;
}

/** Answers may overtake each other: none takes the place of that to a newer question. No answer counts once its end is called. */
export function askAnew<Answer>(
  { event, concerns, ask, take }: AskedAnew<Answer>,
  page: Pick<EventTarget, 'addEventListener' | 'removeEventListener'> = window,
): () => void {
  let asked = 0;
  let taken = 0;
  async function read(): Promise<void> {
    asked += 1;
    const own = asked;
    const answer = await ask();
    if (own < taken) return;
    taken = own;
    take(answer);
  }
  const reread = () =>
    void read().catch((reason) => console.warn(`[${event}] nothing newer is known`, reason));
  const onEvent = (told: Event) => (concerns?.(told) ?? true) && reread();
  reread();
  page.addEventListener(event, onEvent);
  return () => {
    taken = Number.POSITIVE_INFINITY;
    page.removeEventListener(event, onEvent);
  };
}
