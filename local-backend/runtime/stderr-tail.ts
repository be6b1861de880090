// The end of what a failing process wrote to its standard error, without secrets or addresses.
import type { Readable } from 'node:stream';
import { withoutPrivateText } from '../processes/private-text.ts';

const KEPT_BYTES = 8192;
const SHOWN_CHARACTERS = 2048;

/** Collects while the condition holds; answers the tail as it is at the time of the call. */
export function collectStderr(
  stream: Readable | null | undefined,
  isCurrent: () => boolean,
): () => string | undefined {
  let kept = Buffer.alloc(0);
  let isCut = false;
  stream?.on('data', (chunk: Buffer | string) => {
    if (!isCurrent()) return;
    const joined = Buffer.concat([kept, Buffer.from(chunk)]);
    isCut ||= joined.length > KEPT_BYTES;
    kept = Buffer.from(joined.subarray(-KEPT_BYTES));
  });
  return () => {
    const text = kept.toString('utf8');
    // The first line may have lost the key that its secret belongs to.
    const lineBreak = text.indexOf('\n');
    const whole = !isCut ? text : lineBreak < 0 ? '' : text.slice(lineBreak + 1);
    return withoutPrivateText(whole).slice(-SHOWN_CHARACTERS) || undefined;
  };
}
