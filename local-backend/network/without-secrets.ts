// Takes keys out of texts that a service sent back: some repeat what they were given.
import { isFailure, messageOf, thrown, withTexts } from '../../config/contracts/failure.ts';

const HIDDEN = '[REDACTED]';
/** What is shorter is no secret, and would take everyday words along. */
const SHORTEST = 4;

export function withoutSecrets(text: string, secrets: Iterable<string>): string {
  const hidden = [...secrets]
    .filter((secret) => secret.length >= SHORTEST)
    .flatMap((secret) => [secret, JSON.stringify(secret).slice(1, -1), encodeURIComponent(secret)])
    .sort((one, other) => other.length - one.length);
  return [...new Set(hidden)].reduce(
    (clean, secret) => withoutCutSecret(clean.replaceAll(secret, HIDDEN), secret),
    text,
  );
}

/** The error as it may be told. */
export function errorWithoutSecrets(error: unknown, secrets: Iterable<string>): unknown {
  if (isFailure(error)) return thrown(withTexts(error, (text) => withoutSecrets(text, secrets)));
  const message = messageOf(error);
  const clean = withoutSecrets(message, secrets);
  return clean === message ? error : new Error(clean);
}

/** Long messages are cut, perhaps in the middle of a key. */
function withoutCutSecret(text: string, secret: string): string {
  for (let length = secret.length - 1; length >= SHORTEST; length -= 1) {
    if (text.endsWith(secret.slice(0, length))) return text.slice(0, -length) + HIDDEN;
  }
  return text;
}
