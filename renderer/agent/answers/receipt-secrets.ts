// Hides keys in long texts that are shown piece by piece: a key that the edge of a piece cuts through is hidden in both.

const SECRETS = [
  // In a story "the ring bearer stumbles": a key has digits, or is longer than any word.
  /Bearer\s+(?:(?=[\w.~+/-]*\d)[\w.~+/-]{6,}|[\w.~+/-]{20,})=*/dgi,
  // Names like "mask-refine" hold none.
  /(?<![a-z0-9])sk-[a-z0-9._-]{6,}/dgi,
  // What has spaces is said by somebody: its heroes have secrets, too.
  /["']?(?:api[_-]?key|password|secret|(?:access[_-]?)?token|authorization)["']?\s*[=:]\s*(?:"(?<double>(?:\w+ )?[^"\s]+)"|'(?<single>(?:\w+ )?[^'\s]+)')/dgi,
];
/** Stands in their place. */
export const HIDDEN = '[redacted]';

type Span = [start: number, end: number];

function secretSpans(text: string): Span[] {
  const found = SECRETS.flatMap((pattern) =>
    [...text.matchAll(pattern)].map((match): Span => {
      const value = match.indices?.groups?.double ?? match.indices?.groups?.single;
      return value ?? [match.index, match.index + match[0].length];
    }),
  ).sort(([one], [other]) => one - other);
  const merged: Span[] = [];
  for (const [start, end] of found) {
    const last = merged.at(-1);
    if (last && start <= last[1]) last[1] = Math.max(last[1], end);
    else merged.push([start, end]);
  }
  return merged;
}

/** Answers pieces of the text, their secrets hidden. */
export function receiptSecretRedactor(text: string): (start: number, end: number) => string {
  const spans = secretSpans(text);
  return (start, end) => {
    let at = start;
    let shown = '';
    for (const [from, to] of spans) {
      if (to <= start || from >= end) continue;
      shown += text.slice(at, Math.max(at, from)) + HIDDEN;
      at = Math.min(to, end);
    }
    return shown + text.slice(at, end);
  };
}

export const redactReceiptSecrets = (text: string): string => receiptSecretRedactor(text)(0, text.length);
