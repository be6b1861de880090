import { useEffect, useRef, useState } from 'react';

interface WrittenField {
  readonly value: string;
  write(text: string): void;
  enter(): void;
  leave(): void;
  /** What stood there when one came. */
  giveUp(): void;
}

const PAUSE_MS = 800;

/**
 * What one writes into a field of the stage counts: at each pause, when one leaves the field, and when the field goes. `keep`
 * answers once the stage has taken it; until then the field shows what was written.
 */
export function useWrittenField(stored: string, keep: (text: string) => Promise<unknown>): WrittenField {
  const [, draw] = useState({});
  const newest = useRef({ stored, keep });
  newest.current = { stored, keep };
  const field = useRef<{ draft?: string; kept?: string; found: string; isEntered: boolean }>({
    found: stored,
    isEntered: false,
  }).current;
  const keeping = useRef<Promise<unknown>>(undefined);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  const change = (draft: string | undefined) => {
    field.draft = draft;
    draw({});
  };
  const store = async () => {
    clearTimeout(timer.current);
    const { draft, kept } = field;
    if (draft === undefined) return;
    field.kept = draft;
    if (draft !== kept && draft !== newest.current.stored) keeping.current = newest.current.keep(draft);
    await keeping.current;
    if (field.isEntered || field.draft !== draft) return;
    field.kept = undefined;
    change(undefined);
  };
  const last = useRef(store);
  last.current = store;
  useEffect(() => () => void last.current(), []);

  return {
    value: field.draft ?? stored,
    write(text) {
      change(text);
      clearTimeout(timer.current);
      timer.current = setTimeout(() => void last.current(), PAUSE_MS);
    },
    enter() {
      Object.assign(field, { found: stored, isEntered: true });
    },
    leave() {
      field.isEntered = false;
      void store();
    },
    giveUp() {
      // A pause may have let it count already.
      change(field.kept === undefined ? undefined : field.found);
    },
  };
}
