export type SelectOption = { value: string; label: string; disabled?: boolean };

/** The next option in the direction that can be chosen, around the ends. */
export function stepEnabledIndex(current: number, step: 1 | -1, options: readonly SelectOption[]): number {
  const count = options.length;
  if (count === 0) return current;
  let index = current;
  do {
    index = (index + step + count) % count;
  } while (options[index]?.disabled && index !== current);
  return index;
}
