/** As much of a text is seen at a glance. */
const GLANCE = 40;

type Field = HTMLTextAreaElement | HTMLInputElement;

const isField = (target: unknown): target is Field =>
  target instanceof HTMLTextAreaElement || (target instanceof HTMLInputElement && target.type === 'text');

/** How much of the first text is left at both ends of the other. */
function keptOf(before: string, now: string): number {
  const most = Math.min(before.length, now.length);
  let start = 0;
  while (start < most && before[start] === now[start]) start += 1;
  let end = 0;
  while (end < most - start && before.at(-1 - end) === now.at(-1 - end)) end += 1;
  return start + end;
}

/**
 * What somebody has written in this window, or pasted: he needn't read it again. Whoever changes a number in what others have written
 * hasn't read the rest.
 */
export function createTypedTexts() {
  const texts = new Set<string>();
  /** What others have written, and he has read for one use of it. What he makes of it is his own. */
  const read = new Set<string>();
  const isKnown = (text: string) => texts.has(text) || read.has(text);
  /** What stood in a field before he wrote there, and what he has left. */
  const found = new WeakMap<Field, string>();
  const left = new WeakMap<Field, string>();
  return Object.freeze({
    has: (text: string): boolean => texts.has(text),
    /** He has read it, and agreed. */
    noteRead: (text: string) => void read.add(text),
    follow(page: Pick<Document, 'addEventListener'>): void {
      const on = (event: string, hear: (field: Field) => void) =>
        page.addEventListener(event, ({ target }) => isField(target) && hear(target), { capture: true });
      on('beforeinput', (field) => {
        const { value } = field;
        // Others may write there meanwhile, too. What he has taken away, a step back brings again.
        if (left.get(field) !== value || (value.length > GLANCE && isKnown(value))) found.set(field, value);
      });
      on('input', (field) => void left.set(field, field.value));
      on('change', (field) => {
        const before = found.get(field) ?? '';
        if (isKnown(before) || keptOf(before, field.value) <= GLANCE) texts.add(field.value);
      });
    },
  });
}

export const typedTexts = createTypedTexts();
