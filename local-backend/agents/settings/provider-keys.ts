// The keys that the user has entered, encrypted by the system. No answer, log or other file holds one.
import { createHash } from 'node:crypto';
import { rmSync } from 'node:fs';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonEmptyText, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { keepDamagedSettings, readSettingsFile, writeSettingsFile } from '../../files/settings-file.ts';
import { environmentWithKeys, forgetKey } from '../../processes/own-keys.ts';
import { readOpenCodeCredential } from '../providers/provider-credentials.ts';

/** What the system offers for secrets; a server has none. */
export interface SecureStorage {
  available(): boolean;
  encrypt(text: string): Buffer;
  decrypt(bytes: Uint8Array): string;
}

export const LEGACY_PROVIDER_ID = 'cloud-openai-compatible';
export const LEGACY_CREDENTIAL_VARIABLE = 'QUILLION_CLOUD_API_KEY';

/** The variable by which the server gets a provider's key. */
export function providerVariable(providerId: string): string {
  if (providerId === LEGACY_PROVIDER_ID) return LEGACY_CREDENTIAL_VARIABLE;
  const words = providerId.toUpperCase().replaceAll(/[^A-Z0-9]+/g, '_');
  const name = words.replaceAll(/^_+|_+$/g, '').slice(0, 32) || 'PROVIDER';
  const digest = createHash('sha256').update(providerId).digest('hex').slice(0, 10).toUpperCase();
  return `QUILLION_PROVIDER_${name}_${digest}_API_KEY`;
}

/** A key belongs to the place that it was entered for; older files don't name it. */
interface StoredKey {
  ciphertext: string;
  origin?: string;
}

export const originOf = (address: unknown): string => URL.parse(textOf(address))?.origin ?? '';

const variableOf = (provider: JsonObject): string =>
  textOf(objectOf(provider.credential).variable) || providerVariable(textOf(provider.id));

export function createProviderKeys(file: string, storage: SecureStorage | undefined) {
  const unavailable = () => failure('AGENT_PROVIDER_SECURE_STORAGE_UNAVAILABLE');

  function read(): Record<string, StoredKey> {
    const stored = objectOf(readSettingsFile(file));
    if (stored.version === 1 && isNonEmptyText(stored.ciphertext)) {
      return { [LEGACY_PROVIDER_ID]: { ciphertext: stored.ciphertext } };
    }
    const known = Object.entries(objectOf(stored.providers)).filter(([, entry]) =>
      isNonEmptyText(objectOf(entry).ciphertext),
    );
    return Object.fromEntries(known) as Record<string, StoredKey>;
  }

  function write(providers: Record<string, StoredKey>): void {
    if (Object.keys(providers).length > 0) {
      writeSettingsFile(file, { version: 2, providers });
      return;
    }
    keepDamagedSettings(file);
    rmSync(file, { force: true });
  }

  return Object.freeze({
    file,
    requireStorage() {
      if (!storage?.available()) throw unavailable();
    },
    storedIds: () => Object.keys(read()),
    store({ id, baseUrl }: { id: string; baseUrl: string }, key: string): void {
      if (!storage?.available()) throw unavailable();
      const ciphertext = storage.encrypt(key).toString('base64');
      write({ ...read(), [id]: { ciphertext, origin: originOf(baseUrl) } });
    },
    /** Also what this process was started with, or a later provider of that name would get it. */
    forget(provider: JsonObject): void {
      const { [textOf(provider.id)]: known, ...others } = read();
      if (known) write(others);
      forgetKey(variableOf(provider));
    },
    /** From wherever there is one; an empty text without any. Who has left the place that it came with gets only its own. */
    find(provider: JsonObject, isAtHome: boolean): string {
      const id = textOf(provider.id);
      const { fallbackVariable, isElsewhere } = objectOf(provider.credential);
      const stored = read();
      const entry = Object.hasOwn(stored, id) ? stored[id] : undefined;
      if (entry && (entry.origin ?? originOf(provider.baseUrl)) === originOf(provider.baseUrl)) {
        if (!storage?.available()) throw unavailable();
        return storage.decrypt(Buffer.from(entry.ciphertext, 'base64'));
      }
      if (entry) return '';
      // A server has its keys from the host, which has looked at that already.
      const own = isAtHome || !storage ? variableOf(provider) : '';
      const spare = isAtHome ? textOf(fallbackVariable) : '';
      const environment = environmentWithKeys();
      for (const name of [own, spare]) {
        const value = name && environment[name]?.trim();
        if (value) return value;
      }
      return isAtHome && !isElsewhere ? readOpenCodeCredential(id) : '';
    },
  });
}
