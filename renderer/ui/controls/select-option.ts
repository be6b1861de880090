export type SelectOption = { value: string; label: string; disabled?: boolean };

/** The next option in the direction that can be chosen, around the ends. */
export function stepEnabledIndex(current: number, step: 1 | -1, options: readonly SelectOption[]): number {
  const count = options.length;
  for (let tried = 1; tried <= count; tried += 1) {
    const index = (current + step * tried + count * (tried + 1)) % count;
    if (!options[index]?.disabled) return index;
  }
  return current;
}
