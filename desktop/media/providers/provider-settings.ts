/*
 * Keeps provider keys encrypted in one JSON file, next to the addresses that they were entered
 * for. Each call reads the file anew and holds nothing in memory, so the file is the only state.
 * An entry may serve several providers of one account: holderOf finds whose entry counts, and
 * placeOf reduces an address to its origin. Saving weighs both to decide whether a key is merged,
 * replaced, stored apart or refused. Decryption happens only when a bundle is opened, not for the
 * public state.
 */
import { join, resolve } from 'node:path';
import { mediaProviderIn, sameAccount } from '../../../config/contracts/cloud-media/provider-catalog.ts';
import type {
  MediaProviderCredentialSave,
  MediaProviderPublicState,
} from '../../../config/contracts/cloud-media/provider-requests.ts';
import { isObject, objectOf, parsedJson, textOf } from '../../../config/contracts/json-values.ts';
import { originOf } from '../../../local-backend/agents/settings/provider-keys.ts';
import { replacePrivateFileSync } from '../../../local-backend/files/atomic-file.ts';
import { sha256 } from '../../../local-backend/files/catalog-files.ts';
import { optionalBytes } from '../../../local-backend/files/optional-file.ts';
import { readSettingsFile, writeSettingsFile } from '../../../local-backend/files/settings-file.ts';
import type { SecretStorage } from '../../runtime/system/secrets.ts';

/**
 * One to 64 characters, with no dots, slashes or capitals. It lets through names like
 * 'constructor', which is why lookups by id use Object.hasOwn.
 */
const PROVIDER_ID_PATTERN = /^[a-z0-9][a-z0-9-]{0,63}$/;
const MAX_SECRET_LENGTH = 16_384;
const VERSION = 3;
/** Told by every store of this kind. */
export const SECRET_STORAGE_TAG = 'system-keyring';

export interface MediaProviderProfile {
  providerId: string;
  baseUrl: string;
  apiKey: string;
  /** Present when there is more than the key. */
  credentialFields?: Record<string, string>;
}

/**
 * credentials holds base64 of encrypted bundles by provider id; baseUrls holds plain addresses
 * under the same ids. An id without an address means the usual one.
 */
interface StoredCredentials {
  credentials: Record<string, string>;
  baseUrls: Record<string, string>;
  /** What stands there in a form that nobody here knows, perhaps of a later version: kept beside the next file. */
  foreign?: Buffer;
}

export type MediaProviderSettings = ReturnType<typeof createMediaProviderSettings>;

export function createMediaProviderSettings(userDataPath: string, secrets: SecretStorage) {
  const credentialPath = join(resolve(userDataPath), 'media-providers', 'credentials.json');

  // A file that gives nothing readable counts as empty. One with an unknown version or without
  // credentials also reads as empty, but hands over its raw bytes for write() to keep.
  function read(): StoredCredentials {
    const stored = readSettingsFile(credentialPath);
    if (!stored) return { credentials: {}, baseUrls: {} };
    const { version, credentials, baseUrls } = stored;
    if (![1, 2, VERSION].includes(version as number) || !isObject(credentials)) {
      return { credentials: {}, baseUrls: {}, foreign: optionalBytes(credentialPath) };
    }
    // Addresses are taken over from version 2 on; a file of version 1 gives its keys only.
    const addresses = version === 1 ? {} : objectOf(baseUrls);
    return { credentials, baseUrls: addresses } as StoredCredentials;
  }

  // The foreign bytes are put aside first, because the next step replaces the file that they came
  // from. The name carries part of their digest, so equal content lands on the same name. Taking
  // foreign out of the rest keeps it out of the JSON.
  function write({ foreign, ...stored }: StoredCredentials): void {
    if (foreign) replacePrivateFileSync(`${credentialPath}.kept-${sha256(foreign).slice(0, 12)}`, foreign);
    writeSettingsFile(credentialPath, { version: VERSION, ...stored });
  }

  function publicState(): MediaProviderPublicState {
    const { credentials, baseUrls } = read();
    // One stored key opens every provider of its account, so the set can be larger than the number
    // of entries. An id in both lists below appears twice there, and Object.fromEntries makes it
    // one.
    const opened = new Set(Object.keys(credentials).flatMap(sameAccount));
    const addresses = [...opened, ...Object.keys(baseUrls)]
      .map((id) => [id, baseUrls[holderOf(id, credentials)]] as const)
      .filter((entry): entry is [string, string] => Boolean(entry[1]));
    return {
      configuredProviderIds: [...opened].sort(),
      providerBaseUrls: Object.fromEntries(addresses),
      storage: SECRET_STORAGE_TAG,
    };
  }

  function requireStorage(): void {
    if (!secrets.available()) throw new Error('MEDIA_PROVIDER_SECURE_STORAGE_UNAVAILABLE');
  }

  // Without an entry the answer is an empty bundle, and the secret storage isn't even asked for.
  // Decrypted text that is no JSON object counts as the key itself: 'k' becomes { apiKey: 'k' }.
  function bundleOf(providerId: string, { credentials }: StoredCredentials): Record<string, string> {
    const stored = Object.hasOwn(credentials, providerId) ? credentials[providerId] : undefined;
    if (stored === undefined) return {};
    requireStorage();
    const text = secrets.decrypt(Buffer.from(stored, 'base64'));
    const bundle = parsedJson(text);
    return isObject(bundle) ? (bundle as Record<string, string>) : { apiKey: text };
  }

  // Checks and changes work on the copy that was read, and the file is written once at the end, so
  // whatever throws on the way leaves it as it was.
  function save(payload: MediaProviderCredentialSave): MediaProviderPublicState {
    const providerId = providerIdFrom(textOf(payload.providerId).trim());
    const apiKey = textOf(payload.apiKey).trim();
    if (apiKey.length > MAX_SECRET_LENGTH) throw new Error('MEDIA_PROVIDER_CREDENTIAL_INVALID');
    const fields = Object.fromEntries(
      Object.entries(objectOf(payload.credentialFields))
        .map(([name, value]) => [name, value ? String(value).trim() : ''])
        .filter(([, value]) => value),
    );
    const stored = read();
    const { credentials, baseUrls } = stored;
    // Three cases: undefined when no address was sent, which leaves the stored one; empty text,
    // which returns to the usual one; and a new address.
    const given = Object.hasOwn(payload, 'baseUrl') ? normalizeBaseUrl(payload.baseUrl) : undefined;
    const placeNow = (id: string) => placeOf(id, baseUrls[id]);
    // Compares origins, so another path on the same host is no move. It reads baseUrls as stored,
    // so it has to be asked before the address is changed further down.
    const movesFrom = (id: string) => given !== undefined && placeOf(id, given) !== placeNow(id);
    const isNew = Boolean(apiKey || Object.keys(fields).length);
    const holder = holderOf(providerId, credentials);
    // A key belongs to the place that it was entered for: one for another place leaves that of the account as it is.
    const owner = isNew && movesFrom(holder) ? providerId : holder;
    if (payload.clearCredential === true) {
      const place = placeNow(holder);
      // Clears each entry of the account at the same place; a key that a relative keeps for
      // another address stays.
      for (const id of sameAccount(providerId)) if (placeNow(id) === place) delete credentials[id];
    } else if (isNew) {
      requireStorage();
      // Fields that aren't given again survive at the same place, and new ones win over them.
      // After a move nothing is carried over, or an old secret would go to the new address.
      const earlier = movesFrom(owner) ? {} : earlierBundle(owner, stored, apiKey);
      const bundle = { ...earlier, ...(apiKey && { apiKey }), ...fields };
      credentials[owner] = secrets.encrypt(JSON.stringify(bundle)).toString('base64');
    } else if (!Object.hasOwn(credentials, owner)) {
      throw new Error('MEDIA_PROVIDER_CREDENTIAL_REQUIRED');
    } else if (movesFrom(owner)) {
      throw new Error('MEDIA_PROVIDER_KEY_ELSEWHERE');
    }
    if (given) baseUrls[owner] = given;
    else if (given === '') delete baseUrls[owner];
    write(stored);
    return publicState();
  }

  /** A new key may take the place of one that can't be read any more. */
  function earlierBundle(providerId: string, stored: StoredCredentials, apiKey: string) {
    try {
      return bundleOf(providerId, stored);
    } catch (error) {
      // Without a new key, dropping the unreadable bundle would lose it for the sake of a few
      // fields, so the error goes on to the caller.
      if (!apiKey) throw error;
      return {};
    }
  }

  // The id stays the one asked for, while key and address both come from the holder.
  // credentialFields, when present, is the whole bundle, including an apiKey.
  function provider(given: unknown): MediaProviderProfile {
    const providerId = providerIdFrom(String(given ?? ''));
    const stored = read();
    const holder = holderOf(providerId, stored.credentials);
    const bundle = bundleOf(holder, stored);
    return {
      providerId,
      baseUrl: (Object.hasOwn(stored.baseUrls, holder) && stored.baseUrls[holder]) || '',
      apiKey: bundle.apiKey ?? bundle.accessKey ?? '',
      ...(Object.keys(bundle).some((name) => name !== 'apiKey') && { credentialFields: bundle }),
    };
  }

  return Object.freeze({
    credentialPath,
    publicState,
    // Taken over the raw bytes of the file, so it tells of a change without decrypting anything.
    sourceDigest() {
      const bytes = optionalBytes(credentialPath);
      return bytes ? sha256(bytes) : 'missing';
    },
    save,
    credential: (providerId: unknown) => provider(providerId).apiKey,
    /** Whatever was entered for a place may go there again; an empty text without one. */
    keyFor(address: unknown): string {
      // The first provider in sorted order at this origin is taken. An address without an origin
      // finds nothing, and a bundle with more than a key gives empty text, since the key alone
      // wouldn't be all that was entered.
      const { configuredProviderIds, providerBaseUrls } = publicState();
      const origin = originOf(address);
      const id = configuredProviderIds.find((each) => placeOf(each, providerBaseUrls[each]) === origin);
      const { apiKey = '', credentialFields } = origin && id ? provider(id) : {};
      return credentialFields ? '' : apiKey;
    },
    provider,
  });
}

/** Whoever gave his key for pictures isn't asked for it again for voices. */
const holderOf = (providerId: string, credentials: StoredCredentials['credentials']): string =>
  sameAccount(providerId).find((id) => Object.hasOwn(credentials, id)) ?? providerId;

/**
 * Empty text and undefined both fall back to the provider's usual address, so naming that address
 * outright gives the same place.
 */
const placeOf = (providerId: string, baseUrl: string | undefined): string =>
  originOf(baseUrl || mediaProviderIn(providerId)?.defaultBaseUrl);

export function normalizeBaseUrl(value: unknown): string {
  const text = String(value ?? '').trim();
  if (!text) return '';
  const url = URL.parse(text);
  const isPlain = url && !url.username && !url.password && !/[?#]/.test(url.href);
  if (url?.protocol !== 'https:' || !isPlain) throw new Error('MEDIA_PROVIDER_BASE_URL_INVALID');
  return url.href.replace(/\/$/, '');
}

function providerIdFrom(value: string): string {
  if (!PROVIDER_ID_PATTERN.test(value)) throw new Error('MEDIA_PROVIDER_ID_INVALID');
  return value;
}
