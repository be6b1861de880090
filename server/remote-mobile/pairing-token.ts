// The token that a phone gets with the pairing code. It outlives restarts, so that a phone stays paired.
import { hash, randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { failure, failureOf } from '../../config/contracts/failure.ts';
import { replacePrivateFileSync } from '../../local-backend/files/atomic-file.ts';
import { type OwnValues, openOwnValues, ownMarks } from '../../local-backend/files/own-marks.ts';
import { BRIDGE_TOKEN } from '../../local-backend/runtime/agent-bridge-credential.ts';

export interface PairingTokenSource {
  tokenFile?: string;
  /** Used as it is, and written nowhere, unless its user has renewed the code since. */
  suppliedToken?: string;
  rotate?: boolean;
}

/** Who reads it comes in as the phone does. */
export const phoneTokenFile = (dataRoot: string): string =>
  join(dataRoot, '.quillion', 'mobile-remote-token');

export const drawToken = (): string => randomBytes(32).toString('base64url');

export const isToken = (value: unknown): value is string =>
  typeof value === 'string' && BRIDGE_TOKEN.test(value);

/** One that came with somebody else's projects would let his phone in. Called at the start, too. */
export const ownTokens = (tokenFile: string): OwnValues =>
  openOwnValues('own-phone-tokens', tokenFile, () => [readToken(tokenFile)]);

/** Those that no renewal can take out of the environment, in which the next start finds them again. */
const withdrawn = ownMarks('withdrawn-phone-tokens');

/** Whoever renews the code shuts out all who know such a token, too. */
export function withdrawToken(suppliedToken: string | undefined): void {
  if (!isToken(suppliedToken)) return;
  withdrawn.add(hash('sha256', suppliedToken));
  if (!withdrawn.has(hash('sha256', suppliedToken))) {
    throw failure('pairing_token_not_saved', { reason: 'QUILLION_REMOTE_TOKEN' });
  }
}

export function resolveRemoteSessionToken({ tokenFile, suppliedToken, rotate }: PairingTokenSource): string {
  if (isToken(suppliedToken) && !withdrawn.has(hash('sha256', suppliedToken))) return suppliedToken;
  const kept = rotate || !tokenFile ? undefined : readToken(tokenFile);
  if (kept && ownTokens(tokenFile!).has(kept)) return kept;
  const token = drawToken();
  if (tokenFile) {
    try {
      mkdirSync(dirname(tokenFile), { recursive: true, mode: 0o700 });
      ownTokens(tokenFile).add(token);
      replacePrivateFileSync(tokenFile, `${token}\n`);
    } catch (error) {
      // Whoever renews the token wants a phone out: after a restart the old one would let it in again.
      if (rotate) throw failure('pairing_token_not_saved', { reason: failureOf(error) }, { cause: error });
    }
  }
  return token;
}

function readToken(path: string): string | undefined {
  try {
    const text = readFileSync(path, 'utf8').trim();
    return isToken(text) ? text : undefined;
  } catch {
    return undefined;
  }
}
