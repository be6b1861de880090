// Gateways disagree whether a frame brings the next piece of a value or the whole of it so far.

export interface MergedField {
  value: string;
  /** What is new in it. */
  delta: string;
}

export type ArgumentsDialect = 'delta' | 'cumulative';

/** For names, which are short and never repeat themselves. */
export function mergeStreamField(previous: string, incoming: string): MergedField {
  if (incoming === '') return { value: previous, delta: '' };
  if (incoming.startsWith(previous)) return { value: incoming, delta: incoming.slice(previous.length) };
  if (previous.startsWith(incoming) || previous.endsWith(incoming)) return { value: previous, delta: '' };
  let overlap = Math.min(previous.length, incoming.length) - 1;
  while (overlap > 0 && !previous.endsWith(incoming.slice(0, overlap))) overlap -= 1;
  const delta = incoming.slice(overlap);
  return { value: previous + delta, delta };
}

/** For arguments: a piece that looks like a repetition may well be the next piece. */
export function appendArguments(prior: string, incoming: string, dialect: ArgumentsDialect): MergedField {
  if (dialect === 'cumulative' && incoming !== '') return mergeStreamField(prior, incoming);
  const isWhole = prior !== '' && incoming.length > prior.length && incoming.startsWith(prior);
  if (isWhole) return { value: incoming, delta: incoming.slice(prior.length) };
  return { value: prior + incoming, delta: incoming };
}
