// The keys of the servers of tools. They reach the local server as variables of its environment, and nobody else.
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import {
  connectorCredentialEnvironmentName,
  isCatalogAdapterId,
} from '../../config/contracts/agents/connector-contract.ts';
import { failure, failureOf } from '../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  parsedJson,
  textOf,
} from '../../config/contracts/json-values.ts';
import { replacePrivateFileSync } from '../../local-backend/files/atomic-file.ts';
import { sha256 } from '../../local-backend/files/catalog-files.ts';
import { errorCode } from '../../local-backend/files/error-code.ts';
import { keepDamagedSettings } from '../../local-backend/files/settings-file.ts';
import type { SecretStorage } from '../runtime/system/secrets.ts';

/** By connector; null after its key was cleared. */
type Credentials = Record<string, string | null>;

export type ConnectorCredentialSettings = ReturnType<typeof createConnectorCredentialSettings>;

const MAX_KEY_LENGTH = 16_384;
const STORAGE_TAG = 'desktop-safe-storage';

export function createConnectorCredentialSettings(userDataPath: string, secrets: SecretStorage) {
  const filePath = join(userDataPath, 'connector-credentials.json');

  /** One that was cut off holds no key any more, and is put aside by the next one; another version's stays untouched. */
  function read(): Credentials {
    const bytes = bytesOf(filePath);
    const file = bytes && parsedJson(bytes.toString('utf8'));
    if (!isObject(file)) return {};
    const isValid =
      file.version === 1 &&
      isObject(file.credentials) &&
      Object.entries(file.credentials).every(
        ([id, stored]) => isCatalogAdapterId(id) && (stored === null || isNonEmptyText(stored)),
      );
    if (!isValid) throw failure('CONNECTOR_CREDENTIAL_FILE_INVALID');
    return file.credentials as Credentials;
  }

  function write(credentials: Credentials): void {
    mkdirSync(dirname(filePath), { recursive: true });
    keepDamagedSettings(filePath);
    replacePrivateFileSync(filePath, `${JSON.stringify({ version: 1, credentials })}\n`);
  }

  function publicState() {
    const connectors = Object.entries(read())
      .map(([id, stored]) => ({
        id,
        configured: Boolean(stored),
        environmentName: connectorCredentialEnvironmentName(id),
      }))
      .sort((one, other) => (one.id < other.id ? -1 : 1));
    return { storage: STORAGE_TAG, encryptionAvailable: secrets.available(), connectors };
  }

  /** What can't be read back would be lost. */
  function encrypted(key: string): string {
    try {
      const bytes = secrets.encrypt(key);
      if (secrets.decrypt(bytes) === key) return bytes.toString('base64');
    } catch {
      // The keyring is away or locked.
    }
    throw failure('CONNECTOR_CREDENTIAL_SECURE_STORAGE_UNAVAILABLE');
  }

  function decrypted(stored: string | null): string {
    try {
      return stored ? secrets.decrypt(Buffer.from(stored, 'base64')) : '';
    } catch {
      return '';
    }
  }

  return Object.freeze({
    filePath,
    publicState,
    sourceDigest() {
      const bytes = bytesOf(filePath);
      return bytes ? sha256(bytes) : 'missing';
    },
    save(payload: JsonObject) {
      const id = textOf(payload.id).trim();
      if (!isCatalogAdapterId(id)) throw failure('connector_config_invalid');
      const credentials = read();
      const key = textOf(payload.apiKey).trim();
      if (key.length > MAX_KEY_LENGTH || /[\r\n\0]/.test(key)) throw failure('CONNECTOR_CREDENTIAL_INVALID');
      if (payload.clearCredential === true) credentials[id] = null;
      else if (key) credentials[id] = encrypted(key);
      else if (!credentials[id]) throw failure('CONNECTOR_CREDENTIAL_REQUIRED');
      write(credentials);
      return { id, environmentName: connectorCredentialEnvironmentName(id), ...publicState() };
    },
    /** Of a connector that is gone: a later one of that name must not get its key. */
    forget(id: string): void {
      const credentials = read();
      if (credentials[id]) write({ ...credentials, [id]: null });
    },
    /**
     * A key that is gone is there as an empty text: one that the host itself was started with must not take its place.
     * Without any of them the server still starts.
     */
    runtimeEnvironment(): Record<string, string> {
      let credentials: Credentials = {};
      try {
        credentials = read();
      } catch (error) {
        console.error('[desktop] the keys of connectors can’t be read:', failureOf(error).code);
      }
      return Object.fromEntries(
        Object.entries(credentials).map(([id, stored]) => [
          connectorCredentialEnvironmentName(id),
          decrypted(stored),
        ]),
      );
    },
  });
}

function bytesOf(file: string): Buffer | undefined {
  try {
    return readFileSync(file);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw failure('CONNECTOR_CREDENTIAL_FILE_INVALID', {}, { cause: error });
  }
}
