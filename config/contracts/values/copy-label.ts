// How a copy is called where its name is taken.

const MOST_COPIES = 9999;

/** Names that people take for the same. */
export const comparableLabel = (label: string): string => label.trim().toLocaleLowerCase();

/** "a.png" becomes "a 副本.png", then "a 副本 2.png". */
export function freeCopyLabel(label: string, taken: Iterable<string>): string {
  const occupied = new Set([...taken].map(comparableLabel));
  const extension = /\.[^.]*$/.exec(label)?.[0] ?? '';
  const stem = `${label.slice(0, label.length - extension.length)} 副本`;
  for (let number = 1; number <= MOST_COPIES; number += 1) {
    const copy = `${stem}${number === 1 ? '' : ` ${number}`}${extension}`;
    if (!occupied.has(comparableLabel(copy))) return copy;
  }
  throw new Error('ASSET_COPY_NAME_EXHAUSTED');
}
