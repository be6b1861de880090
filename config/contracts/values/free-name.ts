/** The base name, or the base name with the first free number from 2 on. */
export function nextFreeName(base: string, taken: Iterable<string | undefined>): string {
  const names = new Set(taken);
  let name = base;
  for (let number = 2; names.has(name); number += 1) name = `${base} ${number}`;
  return name;
}
