// What the languages of the stage share: they are read line by line, and every fault names its line.
export interface DirectorDslIssue {
  readonly severity: 'error' | 'warning';
  readonly code: string;
  /** From 1. */
  readonly line: number;
  readonly message: string;
}

/**
 * The line is the one in the source as written, and the indent is a count of characters.
 */
export interface SourceLine {
  readonly line: number;
  readonly indent: number;
  readonly text: string;
}

export const dslError = (code: string, line: number, message: string): DirectorDslIssue => ({
  severity: 'error',
  code,
  line,
  message,
});

export const issueText = ({ line, code, message }: DirectorDslIssue): string =>
  `line ${line} ${code}: ${message}`;

export function readDslLines(source: string, name: string, errors: DirectorDslIssue[]): SourceLine[] {
  const lines: SourceLine[] = [];
  for (const [index, written] of source.replaceAll('\r', '').split('\n').entries()) {
    const indentation = /^[ \t]*/.exec(written)![0];
    const text = written.slice(indentation.length).trimEnd();
    if (text === '' || text.startsWith('#')) continue;
    const line = index + 1;
    // The line is kept despite the error, with each tab counted as one character.
    if (indentation.includes('\t')) {
      errors.push(dslError('INVALID_INDENT', line, 'Tabs are not valid indentation'));
    }
    lines.push({ line, indent: indentation.length, text });
  }
  if (lines.length === 0) errors.push(dslError('EMPTY_SOURCE', 1, `${name} source is empty`));
  return lines;
}

/** Within its limits; what was beyond them is told. */
export function clampWithWarning(
  value: number,
  [least, most]: readonly [number, number],
  label: string,
  line: number,
  warnings: DirectorDslIssue[],
): number {
  // With limits 0 and 10, a 12 becomes 10 and leaves a warning, while 10 itself passes silently.
  const within = Math.min(most, Math.max(least, value));
  if (within !== value) {
    const message = `${label} ${value} clamped to ${within}`;
    warnings.push({ severity: 'warning', code: 'VALUE_CLAMPED', line, message });
  }
  return within;
}

const MS_PER = { ms: 1, s: 1000 };

/** "3s" or "300ms". */
export function readDuration(text: string): number | undefined {
  // "1.5s" gives 1500. A missing unit, a sign or a space makes the match fail, and the empty list
  // then leaves the amount undefined.
  const [, amount, unit] = /^(\d+(?:\.\d+)?)(ms|s)$/.exec(text) ?? [];
  return amount === undefined ? undefined : Number(amount) * MS_PER[unit as keyof typeof MS_PER];
}
