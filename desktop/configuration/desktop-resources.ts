// The settings that the host itself keeps, for agents and for configuration tools. A writer names the state that he has
// read; agents never write a secret, and nobody reads one.
import { join } from 'node:path';
import type { MediaProviderCredentialSave } from '../../config/contracts/cloud-media/provider-requests.ts';
import { failure, failureOf } from '../../config/contracts/failure.ts';
import { hasOnly, type JsonObject, objectOf, pick, textOf } from '../../config/contracts/json-values.ts';
import { sha256 } from '../../local-backend/files/catalog-files.ts';
import { DESKTOP_CONFIGURATION_FILE } from '../../local-backend/files/desktop-configuration.ts';
import { createSerialWork } from '../../local-backend/processes/serial-work.ts';
import type { AgentBridgeRefreshAuthority } from '../app/server-process/server-refresh.ts';
import type { MediaProviderSettings } from '../media/providers/provider-settings.ts';
import { DEFAULTS, type PreferenceSet } from '../shared/desktop-preferences.ts';
import type { ConnectorCredentialSettings } from './connector-credentials.ts';

/**
 * One entry of the catalog that `list` builds from a `Resource`. It carries neither value nor
 * digest, so listing the resources asks none of them for its state.
 */
export interface ConfigurationResourceEntry {
  id: string;
  /** By agents. */
  writableFields: string[];
  secretValuesReadable: false;
  /** Where a person enters the secrets. */
  secretEntry?: 'trusted-ui';
}

export interface DesktopResourceOwners {
  /** The user data. */
  directory: string;
  read(): PreferenceSet;
  /** Saves preferences and has them take effect. */
  save(value: JsonObject): Promise<unknown>;
  /**
   * Without this owner there is no `media` resource: `has` says false for that name and `find`
   * throws.
   */
  mediaProviderSettings?: MediaProviderSettings;
  connectorCredentialSettings?: ConnectorCredentialSettings;
  /**
   * May be absent; the connector resource can then still be read, but its `save` throws before it
   * stores anything.
   */
  agentBridgeRefresh?: Pick<AgentBridgeRefreshAuthority, 'schedule'>;
}

/**
 * The shape that brings preferences, media providers and connector keys under one `update`. What a
 * writer may name comes from the two field lists, so a new field must be entered in one of them to
 * be accepted.
 */
interface Resource {
  id: string;
  file: string;
  /**
   * Counted in bytes for the whole payload, the expected digest included, not for the value alone.
   */
  maxBytes: number;
  agentFields: readonly string[];
  secretFields: readonly string[];
  value(): unknown;
  /**
   * Stands for the stored state. A writer hands back the one he has read, and `update` refuses
   * when it no longer fits.
   */
  digest(): string;
  /**
   * A result whose `ok` is false is a failure; if it also says `saved: true`, the state has
   * changed nonetheless.
   */
  save(value: JsonObject): Promise<unknown> | unknown;
  /** What an agent may not ask for, although it may write the fields. */
  refusesAgent?(value: JsonObject): boolean;
}

export type DesktopConfigurationResources = ReturnType<typeof createDesktopConfigurationResources>;

export function createDesktopConfigurationResources(owners: DesktopResourceOwners) {
  const { mediaProviderSettings: media, connectorCredentialSettings: connectors } = owners;
  const resources = [
    desktopResource(owners),
    ...(media ? [mediaResource(media)] : []),
    ...(connectors ? [connectorResource(connectors, owners.agentBridgeRefresh)] : []),
  ];
  // One queue for all resources, so that comparing a digest and saving on it stay together when
  // several updates arrive at once.
  const inTurn = createSerialWork();

  function find(name: unknown): Resource {
    const resource = resources.find(({ id }) => id === name);
    if (!resource) throw failure('CONFIGURATION_TOOL_ROUTE_UNKNOWN');
    return resource;
  }
  // Reads value and digest anew on every call. After a save the writer thus gets the digest that
  // his next change has to name.
  const answer = ({ value, digest, file }: Resource) => ({
    value: value(),
    digest: digest(),
    file,
    pid: process.pid,
  });

  return Object.freeze({
    has: (name: unknown): boolean => resources.some(({ id }) => id === name),
    limit: (name: unknown): number => find(name).maxBytes,
    // A copy, since `update` checks against the original list and a caller could otherwise alter
    // it.
    writableFields: (name: unknown): string[] => [...find(name).agentFields],
    list: (): ConfigurationResourceEntry[] =>
      resources.map(({ id, agentFields, secretFields }) => ({
        id,
        writableFields: [...agentFields],
        secretValuesReadable: false,
        ...(secretFields.length > 0 && { secretEntry: 'trusted-ui' }),
      })),
    read: (name: unknown) => answer(find(name)),

    // Expected refusals come back as `{ ok: false, error }`, while an unknown name or a `save`
    // that throws rejects the promise. Without `agent` the secret fields may be written too.
    async update(name: unknown, payload: unknown, { agent = false } = {}): Promise<JsonObject> {
      const resource = find(name);
      const { value, expectedDigest } = objectOf(payload);
      // For `media` an agent may name `providerId`, `baseUrl` and `clearCredential`; a tool may
      // also name `apiKey` and `credentialFields`.
      const fields = [...resource.agentFields, ...(agent ? [] : resource.secretFields)];
      if (!hasOnly(value, fields) || (agent && resource.refusesAgent?.(value))) {
        return refused(agent ? 'CONFIGURATION_AGENT_VALUE_PROTECTED' : 'CONFIGURATION_TOOL_VALUE_INVALID');
      }
      // The tool server limits the raw text already, but a payload from a window arrives as an
      // object and is measured only here.
      if (Buffer.byteLength(JSON.stringify(payload)) > resource.maxBytes) {
        return refused('CONFIGURATION_TOOL_BODY_TOO_LARGE');
      }
      return inTurn(async () => {
        // Compared inside the turn, not before it. When two writers hold the same digest, the
        // first one saves, and the second then meets a changed state and gets the conflict.
        if (resource.digest() !== expectedDigest) return refused('CONFIGURATION_TOOL_CONFLICT');
        // Asked a second time because the answer depends on the stored settings, and an earlier
        // update in the queue may have changed them since the first check.
        if (agent && resource.refusesAgent?.(value)) return refused('CONFIGURATION_AGENT_VALUE_PROTECTED');
        const result = await resource.save(value);
        const { ok, saved } = objectOf(result);
        if (ok !== false) return { ok: true, result, ...answer(resource) };
        // A change that was stored but not applied still moves the digest, so the new state goes
        // along. A failure that stored nothing is passed on as it is.
        return saved === true ? { ...objectOf(result), ...answer(resource) } : objectOf(result);
      });
    },
  });
}

const refused = (error: string) => ({ ok: false, error });

function desktopResource({ directory, read, save }: DesktopResourceOwners): Resource {
  // Taken from the defaults, so a preference that is added there becomes writable for agents
  // without a change here.
  const fields = Object.keys(DEFAULTS) as (keyof PreferenceSet)[];
  const value = () => pick(read(), fields);
  return {
    id: 'desktop',
    file: join(directory, DESKTOP_CONFIGURATION_FILE),
    maxBytes: 16_384,
    agentFields: fields,
    secretFields: [],
    value,
    // Hashes the picked preferences rather than the bytes of the file, so the digest speaks for
    // exactly what `value` shows.
    digest: () => sha256(JSON.stringify(value())),
    // A preference that is left out goes back to its default, not to its stored value. A writer
    // therefore sends the whole value that he has read, with his change in it.
    save: (given) => save({ ...DEFAULTS, ...given }),
  };
}

function mediaResource(settings: MediaProviderSettings): Resource {
  const hostOf = (address: unknown) => URL.parse(textOf(address))?.host ?? '';
  return {
    id: 'media',
    file: settings.credentialPath,
    maxBytes: 65_536,
    agentFields: ['providerId', 'baseUrl', 'clearCredential'],
    secretFields: ['apiKey', 'credentialFields'],
    value() {
      const { configuredProviderIds, providerBaseUrls, storage } = settings.publicState();
      // A provider may have a key without an address of its own, or an address without a key. The
      // set lists either kind, and one that has both just once.
      const known = new Set([...configuredProviderIds, ...Object.keys(providerBaseUrls)]);
      const providers = [...known].sort().map((providerId) => ({
        providerId,
        baseUrl: providerBaseUrls[providerId] ?? '',
        configured: configuredProviderIds.includes(providerId),
      }));
      return { providers, storage };
    },
    digest: settings.sourceDigest,
    save: (value) => settings.save(value as unknown as MediaProviderCredentialSave),
    /** Or a page that an agent has read could have a stored key sent wherever it likes. */
    refusesAgent(value) {
      const { configuredProviderIds, providerBaseUrls } = settings.publicState();
      // Trimmed, so that spaces around the id don't hide that a key is stored for it.
      const providerId = textOf(value.providerId).trim();
      const keepsKey = value.clearCredential !== true && configuredProviderIds.includes(providerId);
      return (
        keepsKey &&
        Object.hasOwn(value, 'baseUrl') &&
        hostOf(value.baseUrl) !== hostOf(providerBaseUrls[providerId])
      );
    },
  };
}

function connectorResource(
  settings: ConnectorCredentialSettings,
  refresh: DesktopResourceOwners['agentBridgeRefresh'],
): Resource {
  return {
    id: 'mcp-credentials',
    file: settings.filePath,
    maxBytes: 65_536,
    agentFields: ['id', 'clearCredential'],
    secretFields: ['apiKey'],
    value: settings.publicState,
    digest: settings.sourceDigest,
    async save(value) {
      // Comes before the save, so that no key is stored when nothing could pass it on to the
      // server.
      if (!refresh) throw failure('CONNECTOR_CREDENTIAL_RUNTIME_UNAVAILABLE');
      // From here on the change is stored. A failure of the refresh is therefore reported with
      // `saved: true` and not thrown, which would make it look as if nothing had happened.
      const { id, environmentName } = settings.save(value);
      try {
        const { restarted, pending } = await refresh.schedule();
        // With `restarted` false and `pending` true, only `pending` holds. With both false,
        // `onNextStart` becomes true: the key waits for the next start.
        const state = { applied: restarted, pending, onNextStart: !restarted && !pending };
        return { ok: true, id, environmentName, saved: true, ...state };
      } catch (error) {
        console.error('[desktop] the server did not start anew:', failureOf(error).code);
        const code = 'CONNECTOR_CREDENTIAL_SAVED_NOT_APPLIED';
        return { ok: false, saved: true, applied: false, error: code };
      }
    },
  };
}
