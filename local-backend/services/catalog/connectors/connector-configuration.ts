// The two files that list connectors: one comes with the application, the other is the user's. An editor sees no key that
// stands there in clear text, and can't write one.
import { createHash } from 'node:crypto';
import { statSync } from 'node:fs';
import { resolve } from 'node:path';
import type {
  ConnectorConfigurationView,
  ConnectorRecord,
} from '../../../../config/contracts/agents/connector-answers.ts';
import {
  connectorCredentialEnvironmentName,
  isCatalogAdapterId,
} from '../../../../config/contracts/agents/connector-contract.ts';
import {
  isDigest,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { originOf } from '../../../agents/settings/provider-keys.ts';
import { optionalBytes } from '../../../files/optional-file.ts';
import { openOwnValues } from '../../../files/own-marks.ts';
import { contentOfPrograms, placeAmong } from '../../../files/programs-among.ts';
import { readSettingsFile, writeSettingsFile } from '../../../files/settings-file.ts';
import { environmentWithKeys, forgetKey } from '../../../processes/own-keys.ts';
import { codeOfTools } from '../../../workspace-access/allowed-code.ts';
import { type Expand, holdsReference, isSensitiveHeader, validateRecord } from './connector-record.ts';

export interface StoredConfiguration extends JsonObject {
  connectors: JsonObject[];
  disabled: string[];
}

export interface LoadedConnector extends ConnectorRecord {
  /** Whether the program is there. */
  executable: boolean;
  source: 'user' | 'bundled';
  enabled: boolean;
  /** It is off, and its user hasn't seen here what it is by now. */
  isUnread?: true;
}

export interface ConnectorFiles {
  dataRoot: string;
  configPath: string;
  bundledConfigPath: string;
}

export function createConnectorConfiguration(
  { dataRoot, configPath, bundledConfigPath }: ConnectorFiles,
  expand: Expand,
) {
  const wordsOf = (record: JsonObject) => [record.command, ...listOf(record.args)].filter(isText).map(expand);
  /** Its place, and of a program among the projects also what it is. */
  const startOf = (record: JsonObject) => [
    ...placeOf(record),
    ...contentOfPrograms(dataRoot, wordsOf(record)),
  ];

  function readShipped(): StoredConfiguration {
    return parseConfig(bundledConfigPath);
  }

  /** The file lies among the projects: with a folder of somebody else's, his own may have come in its place. */
  const openOwn = (kind: string, of: (record: JsonObject) => readonly unknown[]) =>
    openOwnValues(kind, configPath, () =>
      listOf(readSettingsFile(configPath)?.connectors).map(objectOf).flatMap(of),
    );
  const ownConnectors = openOwn('own-connectors', (record) => [startOf(record)]);
  /** Also those that he has switched off since: what becomes of one meanwhile, he reads before it runs again. */
  const seenConnectors = openOwn('own-seen-connectors', (record) => [startOf(record)]);
  /** His word that a tool may be called without a question, and hear all. */
  const ownPermissions = openOwn('own-tool-permissions', (record) => allSaid('isAllowed', record));
  /** The word of its server, as it was heard here, that it only reads, or tells nobody. Otherwise that one is asked anew. */
  const heardIn = (record: JsonObject) => [
    ...allSaid('isReadOnly', record),
    ...allSaid('tellsNobody', record),
  ];
  const ownHeard = openOwn('own-reading-tools', heardIn);

  /** What its user hasn't connected here pauses until he switches it on: it starts a program, or hears what is asked here. */
  function readMarked(): { own: StoredConfiguration; paused: readonly string[] } {
    const stored = parseConfig(configPath);
    const paused = stored.connectors
      .filter(({ id }) => !stored.disabled.includes(textOf(id)))
      .filter((record) => !ownConnectors.has(startOf(record)))
      .map(({ id }) => textOf(id));
    const [isPermitted, isHeard] = [ownPermissions.read(), ownHeard.read()];
    const connectors = stored.connectors.map((record) => {
      const permitted = withSaid(record, 'isAllowed', isPermitted);
      return withSaid(withSaid(permitted, 'isReadOnly', isHeard), 'tellsNobody', isHeard);
    });
    return { own: { ...stored, connectors, disabled: [...stored.disabled, ...paused] }, paused };
  }
  const readOwn = () => readMarked().own;

  /** A damaged file of the user's costs his own connectors until it is mended, not the others. */
  function load(): LoadedConnector[] {
    let own: StoredConfiguration = { connectors: [], disabled: [] };
    try {
      own = readOwn();
    } catch {
      // The editor says what is wrong with it.
    }
    const records = new Map<unknown, { record: JsonObject; source: 'user' | 'bundled' }>();
    for (const record of readShipped().connectors) records.set(record.id, { record, source: 'bundled' });
    for (const record of own.connectors) records.set(record.id, { record, source: 'user' });
    return [...records.values()].map(({ record, source }) => {
      const enabled = !own.disabled.includes(textOf(record.id));
      const isUnread = source === 'user' && !enabled && !seenConnectors.has(startOf(record));
      return {
        ...expanded(validateRecord(record, expand), expand),
        ...{ source, enabled },
        ...(isUnread && { isUnread }),
      };
    });
  }

  /** A tool among the projects goes with them when they move. */
  const withMovingPath = (word: unknown) => (isText(word) ? placeAmong(dataRoot, word) : word);
  const withMovingPaths = (record: JsonObject): JsonObject => ({
    ...record,
    ...('command' in record && { command: withMovingPath(record.command) }),
    ...(Array.isArray(record.args) && { args: record.args.map(withMovingPath) }),
  });

  /** `switchedOff` is the one that is meant by that; all others that pause only go on doing so. */
  function write(configuration: StoredConfiguration, switchedOff?: string): void {
    const connectors = configuration.connectors.map(withMovingPaths);
    const left = [...connectors, ...readShipped().connectors].map(({ id }) => id);
    const { own, paused } = readMarked();
    const gone = own.connectors.filter(({ id }) => !left.includes(id));
    const disabled = [...new Set(configuration.disabled)].sort();
    const off = disabled.filter((id) => id === switchedOff || !paused.includes(id));
    writeSettingsFile(configPath, { ...configuration, connectors, schemaVersion: 1, disabled: off });
    // What he takes back, or switches off, doesn't come again with somebody else's file.
    for (const record of connectors) {
      for (const tool of toolsOf(record))
        ownPermissions[tool.isAllowed === true ? 'add' : 'forget'](saidOf('isAllowed', record, tool));
      for (const heard of heardIn(record)) ownHeard.add(heard);
      const isOn = !disabled.includes(textOf(record.id));
      ownConnectors[isOn ? 'add' : 'forget'](startOf(record));
      if (isOn) for (const code of codeOfTools(dataRoot, wordsOf(record))) code.note();
      if (isOn || !own.connectors.some(({ id }) => id === record.id)) seenConnectors.add(startOf(record));
    }
    for (const record of gone) {
      for (const marks of [ownConnectors, seenConnectors]) marks.forget(startOf(record));
      // A later connector of that name would get it.
      forgetKey(keyNameOf(record));
    }
  }

  /** What those are started from that their user hasn't switched off. */
  function programFiles(): string[] {
    const { connectors, disabled } = parseConfig(configPath);
    return connectors
      .filter(({ id }) => !disabled.includes(textOf(id)))
      .flatMap(({ command, args }) => [command, ...listOf(args)].filter(isText))
      .map((word) => resolve(dataRoot, expand(word)));
  }

  function digest(): string {
    const both = createHash('sha256');
    for (const path of [bundledConfigPath, configPath]) {
      both
        .update(`${path}\0`)
        .update(optionalBytes(path) ?? 'missing')
        .update('\0');
    }
    return both.digest('hex');
  }

  function view(): ConnectorConfigurationView {
    const own = readOwn();
    return {
      configuration: { ...own, connectors: own.connectors.map(withoutSecrets) },
      sourceDigest: digest(),
      available: readShipped().connectors.map((record) => ({ ...withoutSecrets(record), source: 'bundled' })),
      credentialEnvironmentNames: Object.entries(environmentWithKeys())
        .filter(([name, value]) => value && (name in process.env || /^FABRIO_MCP_.*_KEY$/.test(name)))
        .map(([name]) => name)
        .filter((name) => /^[A-Z_][A-Z0-9_]*$/.test(name) && /TOKEN|KEY|SECRET|AUTH/.test(name))
        .sort(),
    };
  }

  function configure({ configuration, expectedDigest }: JsonObject) {
    if (!isDigest(expectedDigest)) {
      throw new Error('connector_configuration_digest_required');
    }
    const requireCurrent = () => {
      if (digest() !== expectedDigest) throw new Error('connector_configuration_conflict');
    };
    requireCurrent();
    const given = objectOf(configuration);
    const { connectors, disabled } = given;
    const isValid =
      given.schemaVersion === 1 &&
      Array.isArray(connectors) &&
      Array.isArray(disabled) &&
      disabled.every(isCatalogAdapterId);
    if (!isValid) throw new Error('connector_config_invalid');
    const stored = readOwn();
    const shipped = readShipped().connectors;
    const seen = new Set<unknown>();
    const records = connectors.map(objectOf).map((record) => {
      if (seen.has(record.id)) throw new Error('connector_conflict');
      seen.add(record.id);
      const isSame = ({ id }: JsonObject) => id === record.id;
      const known = stored.connectors.find(isSame);
      refuseMovedKey(record, known ?? shipped.find(isSame));
      // What he lets one server hear, he doesn't let another one.
      const isMoved = known && originOf(record.url) !== originOf(known.url);
      const restored = withStoredSecrets(isMoved ? withSaid(record, 'isAllowed') : record, known);
      return { ...restored, ...validateRecord(restored, expand) };
    });
    requireCurrent();
    write({ ...stored, ...given, connectors: records, disabled });
    return { ok: true as const, ...view() };
  }

  return Object.freeze({ readOwn, readShipped, load, programFiles, write, view, configure });
}

/** A key goes only where it was entered for: who moves a connector takes its key away first, and enters it again. */
export function refuseMovedKey(record: JsonObject, known: JsonObject | undefined): void {
  if (!known || originOf(record.url) === originOf(known.url)) return;
  const takesHidden = Object.values(objectOf(record.headers)).includes(null);
  // A reference to a saved one may also be added later.
  if (takesHidden || environmentWithKeys()[keyNameOf(record)]) {
    throw new Error('connector_credential_placeholder_invalid');
  }
}

/** What it starts, or speaks to. */
const placeOf = ({ id, command, args, url }: JsonObject) => [id, command, args, url];

/** What spares its user a question about a tool, with what was heard along with it: a search of the web tells others what it reads. */
const SPARING = { isAllowed: [], isReadOnly: ['asksOthers'], tellsNobody: [] } as const;
type Sparing = keyof typeof SPARING;

const toolsOf = ({ methods }: JsonObject) => listOf(methods).map(objectOf);
const saidOf = (mark: Sparing, record: JsonObject, tool: JsonObject) => [
  ...placeOf(record),
  tool.name,
  ...SPARING[mark].map((member) => tool[member] === true),
];
const allSaid = (mark: Sparing, record: JsonObject) =>
  toolsOf(record)
    .filter((tool) => tool[mark] === true)
    .map((tool) => saidOf(mark, record, tool));

/** None, unless it is said which of them hold. */
function withSaid(record: JsonObject, mark: Sparing, holds: (said: unknown) => boolean = () => false) {
  if (allSaid(mark, record).every(holds)) return record;
  const unsaid = Object.fromEntries([mark, ...SPARING[mark]].map((member) => [member, undefined]));
  const methods = toolsOf(record).map((tool) =>
    tool[mark] !== true || holds(saidOf(mark, record, tool)) ? tool : { ...tool, ...unsaid },
  );
  return { ...record, methods };
}

const keyNameOf = ({ id }: JsonObject) =>
  isCatalogAdapterId(id) ? connectorCredentialEnvironmentName(id) : '';

/** What an editor sent, with the secrets that it wasn't shown. It can't bring new ones. */
export function withStoredSecrets(record: JsonObject, stored: JsonObject | undefined): JsonObject {
  if (!isObject(record.headers)) return record;
  const known = objectOf(stored?.headers);
  const headers = Object.entries(record.headers).map(([name, value]) => {
    if (value === null) {
      const secret = Object.hasOwn(known, name) ? known[name] : undefined;
      if (!isSensitiveHeader(name) || secret == null || holdsReference(secret)) {
        throw new Error('connector_credential_placeholder_invalid');
      }
      return [name, secret];
    }
    if (isSensitiveHeader(name) && !holdsReference(value)) {
      throw new Error('connector_inline_credentials_forbidden');
    }
    return [name, value];
  });
  return { ...record, headers: Object.fromEntries(headers) };
}

/** The command as it is run on this machine. */
export function expanded(record: ConnectorRecord, expand: Expand): ConnectorRecord & { executable: boolean } {
  if (record.transport !== 'stdio') return { ...record, command: '', args: [], executable: false };
  const command = resolve(expand(record.command));
  const executable = statSync(command, { throwIfNoEntry: false })?.isFile() === true;
  return { ...record, command, args: record.args.map(expand), executable };
}

function withoutSecrets(record: JsonObject): JsonObject {
  if (!isObject(record.headers)) return record;
  const headers = Object.entries(record.headers).map(([name, value]) => [
    name,
    isSensitiveHeader(name) && !holdsReference(value) ? null : value,
  ]);
  return { ...record, headers: Object.fromEntries(headers) };
}

function parseConfig(path: string): StoredConfiguration {
  const value = readSettingsFile(path);
  if (!value) return { schemaVersion: 1, connectors: [], disabled: [] };
  const isValid =
    value.schemaVersion === 1 &&
    Array.isArray(value.connectors) &&
    (value.disabled == null || Array.isArray(value.disabled));
  if (!isValid) throw new Error('connector_config_invalid');
  const disabled = listOf(value.disabled) as string[];
  return { ...value, connectors: listOf(value.connectors).map(objectOf), disabled };
}
