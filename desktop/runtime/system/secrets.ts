// Keeps texts that no file may hold in the clear. One random key lies in the system's own keyring, and everything is
// encrypted under it. Without a keyring there is nothing to fall back to.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { Entry } from '@napi-rs/keyring';

const ALGORITHM = 'aes-256-gcm';
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const FORM = 1;

export interface SecretStorage {
  available(): boolean;
  /** Each fails when the keyring can't be reached. */
  encrypt(text: string): Buffer;
  decrypt(bytes: Uint8Array): string;
}

export function createSecretStorage(application: string): SecretStorage {
  let known: Buffer | undefined;

  function key(): Buffer {
    if (known) return known;
    // Unpinned, Linux would fall back to a store that forgets everything at the next start of the machine.
    const entry = new Entry(application, 'secret-storage', { linux: { store: 'secret-service' } });
    const stored = entry.getPassword();
    if (stored) {
      known = Buffer.from(stored, 'base64');
      return known;
    }
    const fresh = randomBytes(KEY_BYTES);
    entry.setPassword(fresh.toString('base64'));
    // What the keyring doesn't give back would be lost, with all that was encrypted under it.
    if (entry.getPassword() !== fresh.toString('base64')) throw new Error('secret_storage_unavailable');
    known = fresh;
    return known;
  }

  return Object.freeze({
    available() {
      try {
        return key().length === KEY_BYTES;
      } catch {
        return false;
      }
    },
    encrypt(text: string) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv(ALGORITHM, key(), nonce);
      const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([Buffer.of(FORM), nonce, cipher.getAuthTag(), encrypted]);
    },
    decrypt(bytes: Uint8Array) {
      const buffer = Buffer.from(bytes);
      if (buffer[0] !== FORM) throw new Error('secret_unreadable');
      const nonce = buffer.subarray(1, 1 + NONCE_BYTES);
      const tag = buffer.subarray(1 + NONCE_BYTES, 1 + NONCE_BYTES + TAG_BYTES);
      const decipher = createDecipheriv(ALGORITHM, key(), nonce).setAuthTag(tag);
      const encrypted = buffer.subarray(1 + NONCE_BYTES + TAG_BYTES);
      return Buffer.concat([decipher.update(encrypted), decipher.final()]).toString('utf8');
    },
  });
}
