// The key that a paired browser extension signs its addresses with.
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { lstatSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { replacePrivateFileSync } from '../../../local-backend/files/atomic-file.ts';

export interface BrowserImportPairing {
  /** What the user gives the extension. */
  code(): string;
  /** Whether the address was signed with the key, just now. */
  verify(url: string): boolean;
}

const KEY_FILE = 'browser-import-pairing.key';
const KEY = /^[0-9a-f]{64}$/;
const SIGNING_TIME = /^\d{10}$/;
const MOST_SECONDS_APART = 90;

export function createBrowserImportPairing(
  userData: string,
  now: () => number = Date.now,
): BrowserImportPairing {
  const keyFile = join(userData, KEY_FILE);

  /** Nothing for a file that is not a key: it is never replaced. */
  function readKey(): string | undefined {
    const found = lstatSync(keyFile, { throwIfNoEntry: false });
    if (!found?.isFile() || found.size !== 64) return undefined;
    const text = readFileSync(keyFile, 'utf8');
    return KEY.test(text) ? text : undefined;
  }

  return Object.freeze({
    code() {
      const known = readKey();
      if (known) return known;
      if (!lstatSync(keyFile, { throwIfNoEntry: false })) {
        mkdirSync(userData, { recursive: true });
        // Half a key would stand in the way of every later pairing.
        replacePrivateFileSync(keyFile, randomBytes(32).toString('hex'));
      }
      const written = readKey();
      if (!written) throw failure('BROWSER_IMPORT_PAIRING_KEY_INVALID');
      return written;
    },
    verify(given) {
      const url = new URL(given);
      const signature = url.searchParams.get('sig') ?? '';
      const time = url.searchParams.get('t') ?? '';
      if (!KEY.test(signature) || !SIGNING_TIME.test(time)) return false;
      if (Math.abs(Math.floor(now() / 1000) - Number(time)) > MOST_SECONDS_APART) return false;
      const key = readKey();
      if (!key) return false;
      // Also writes the others anew, in the one form that both sides know.
      url.searchParams.delete('sig');
      const expected = createHmac('sha256', Buffer.from(key, 'hex')).update(url.href).digest();
      return timingSafeEqual(expected, Buffer.from(signature, 'hex'));
    },
  } satisfies BrowserImportPairing);
}
