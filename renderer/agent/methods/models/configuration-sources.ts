// Where the configuration of each subject lies: with the server, with the host, or in a card on the canvas. Each is read as a
// state, and changed only while it is still that state.
import {
  applyConfigurationChanges,
  configurationChangesMatch,
} from '../../../../config/contracts/configuration/configuration-changes.ts';
import { redactConfigurationValue } from '../../../../config/contracts/configuration/credentials.ts';
import { failure, thrown } from '../../../../config/contracts/failure.ts';
import {
  equalJson,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  pick,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { randomUUID } from '../../../../config/contracts/values/random-uuid.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import { createNodeParameterConfiguration } from '../../../model-routes/node-parameters/node-parameter-configuration.ts';
import { createNodeParameterPlatformRequest } from '../../../model-routes/node-parameters/platform-request.ts';
import type { MethodCall } from '../agent-method.ts';
import { runningValuesBySchema } from '../media/running-values.ts';
import { HOST_RESOURCES } from './configuration-requests.ts';

/**
 * One shape for three sources. Whoever holds a state needs not know where it came from: update
 * closes over the place, the value and the reference or digest of that read.
 */
export interface ConfigurationState {
  readonly snapshotRef: string;
  readonly resource: string;
  readonly context: JsonObject;
  readonly value: unknown;
  /**
   * States of the host have none; the window then shows an empty object in its place.
   */
  readonly schema?: unknown;
  readonly readOnly: boolean;
  readonly baselineProtection: string;
  readonly protectedPaths: readonly string[];
  /**
   * The names at the top level that the host lets be written. Server and cards give none.
   */
  readonly writableKeys?: readonly string[];
  /** A card that a service makes for money. */
  readonly isPaid?: boolean;
  /**
   * Present and true for a card on another canvas than the open one, otherwise absent.
   */
  readonly ofOthers?: true;
  /** Writes on this very state, as one action of the agent. */
  update(changes: readonly unknown[], actionId: string): Promise<JsonObject>;
}

/** What was refused arrives as an answer or as an error. */
function taken(answer: unknown): JsonObject {
  const given = objectOf(answer);
  // Only a plain refusal is thrown. An answer with ok false and unknown true goes back as it is,
  // so that an open outcome is not told as a rejection.
  if (given.ok === false && given.unknown !== true && given.saved !== true) throw thrown(given);
  return given;
}

/**
 * Cards and the host have their own readers; any other resource goes to the server, whose answer
 * is taken over field by field.
 */
export async function readConfiguration(
  resource: string,
  context: JsonObject,
  call: MethodCall,
): Promise<ConfigurationState> {
  if (resource === 'node') return readCard(context, call);
  if (HOST_RESOURCES.includes(resource)) return readHost(resource, context, call.backend);
  const { backend } = call;
  const read = taken(await backend.configurationRead({ resource, context }));
  const snapshotRef = textOf(read.snapshotRef);
  return {
    snapshotRef,
    resource,
    context,
    value: read.value,
    schema: read.schema,
    readOnly: read.readOnly === true,
    baselineProtection: textOf(read.baselineProtection),
    protectedPaths: listOf(read.protectedPaths).filter(isText),
    // The reference of the read goes back with the changes. The action id, which a card takes, is
    // not passed on here.
    update: async (changes) => {
      const update = backend.configurationUpdate;
      return taken(await update({ resource, context, snapshotRef, changes }));
    },
  };
}

/** Of one provider or connector only its own record. */
function recordFor(resource: string, value: unknown, { providerId, id }: JsonObject): unknown {
  // Media are looked up among the providers by providerId, connectors by id, each with the value
  // the context gives.
  const [list, key, wanted] =
    resource === 'media' ? ['providers', 'providerId', providerId] : ['connectors', 'id', id];
  // The preferences are one record already, and a context that names no record means the whole
  // value.
  if (resource === 'desktop' || wanted === undefined) return value;
  const known = listOf(objectOf(value)[list])
    .map(objectOf)
    .find((each) => each[key] === wanted);
  // The order counts: the found record writes over the defaults, and configured comes last so that
  // it is a boolean in any case. A provider not stored yet becomes a record of its id, a baseUrl
  // and configured false, which changes can then be applied to.
  return {
    [key]: wanted,
    ...(resource === 'media' && { baseUrl: '' }),
    ...known,
    configured: known?.configured === true,
  };
}

async function readHost(
  resource: string,
  context: JsonObject,
  backend: LocalBackend,
): Promise<ConfigurationState> {
  const answer = objectOf(await backend.configurationNativeRead({ resource } as never));
  // The record is picked before it is redacted, so protectedPaths belong to the record as shown,
  // not to the whole answer. The update below works on this redacted value as well.
  const { value, protectedPaths } = redactConfigurationValue(recordFor(resource, answer.value, context));
  const writableKeys = listOf(answer.writableKeys).filter(isText);
  // The random reference merely finds the state again among the snapshots. What ties the write to
  // this read is the digest, sent as expectedDigest.
  return {
    snapshotRef: randomUUID(),
    resource,
    context,
    value,
    readOnly: false,
    baselineProtection: 'original-domain-cas',
    protectedPaths,
    writableKeys,
    async update(changes) {
      const next = objectOf(applyConfigurationChanges(value, changes));
      const before = objectOf(value);
      // One record is written by its changes alone, the preferences as a whole.
      const isWanted = (name: string) =>
        resource === 'desktop' || Object.hasOwn(context, name) || !equalJson(next[name], before[name]);
      // A name that may not be written passes as long as its value is unchanged. A single changed
      // one refuses the whole list of changes before anything is sent.
      if (
        !Object.keys(next).every((name) => equalJson(next[name], before[name]) || writableKeys.includes(name))
      ) {
        throw failure('CONFIGURATION_AGENT_VALUE_PROTECTED');
      }
      // For the context { providerId } and a new baseUrl, both names are sent if both are
      // writable: the unchanged id is wanted because the context names it, and other unchanged
      // fields stay out.
      const written = pick(
        next,
        writableKeys.filter((name) => name in next && isWanted(name)),
      );
      const request = { resource, value: written, expectedDigest: answer.digest };
      const saved = taken(await backend.configurationNativeUpdate(request as never));
      const stored = recordFor(resource, saved.value, context);
      // The stored record is cut down in the same way as the one that was read, then looked at
      // where the changes were made. A difference is told as unknown, not as a failure, since the
      // host has accepted the write.
      const verified = configurationChangesMatch(stored, next, changes as never);
      return { ok: true, saved: true, verified, unknown: !verified };
    },
  };
}

/** Cards of other projects are nobody's business in this one: a stranger may have written what the agent reads here. */
function placeOf(context: JsonObject, { place: { projectId, canvasId } }: MethodCall) {
  // The project may be left out or be the open one.
  if (![undefined, projectId].includes(context.projectId as string)) {
    throw failure('CONFIGURATION_CONTEXT_INVALID');
  }
  // The context comes last, so a canvasId given there goes before that of the open canvas.
  return { projectId, canvasId, ...context };
}

/** Of the open canvas it is known whose words stand there. */
const mayBeOfOthers = (where: { readonly canvasId: unknown }, { place }: MethodCall) =>
  where.canvasId !== place.canvasId && { ofOthers: true as const };

/**
 * The place is settled once, at the read. The check after a write therefore looks at the same
 * canvas, even if the user has opened another since.
 */
async function readCard(context: JsonObject, call: MethodCall): Promise<ConfigurationState> {
  const cards = createNodeParameterConfiguration({
    request: createNodeParameterPlatformRequest(call.backend),
  });
  const where = placeOf(context, call);
  const { value, schema, snapshot, isPaid } = await cards.load('', where);
  return {
    snapshotRef: snapshot,
    resource: 'node',
    context: where,
    value,
    schema,
    isPaid,
    ...mayBeOfOthers(where, call),
    readOnly: false,
    baselineProtection: 'original-domain-cas',
    protectedPaths: [],
    async update(changes, actionId) {
      const next = objectOf(applyConfigurationChanges(value, changes));
      // Parameters set to the value they already have are left out of the write.
      const changed = Object.keys(next).filter((name) => !equalJson(next[name], value[name]));
      // Only changed parameters are looked at, so a card that already holds a value that is run
      // can still be changed elsewhere. The first one found is named, and nothing is written.
      const [run] = runningValuesBySchema(schema, pick(next, changed));
      if (run) {
        const text = `"${run}" is run, or says where something is read or written: only the user sets it`;
        throw failure('CONFIGURATION_AGENT_VALUE_PROTECTED', { text });
      }
      await cards.apply('', pick(next, changed), snapshot, false, { actionId });
      // Loaded anew, so that verified rests on what is stored and not on the answer to the write.
      const stored = await cards.load('', where);
      const verified = configurationChangesMatch(stored.value, next, changes as never);
      return { ok: true, saved: true, verified, unknown: !verified };
    },
  };
}

export async function listConfiguration(
  resource: string | undefined,
  context: JsonObject,
  call: MethodCall,
): Promise<unknown> {
  const { backend } = call;
  if (resource === 'node') {
    const cards = createNodeParameterConfiguration({
      request: createNodeParameterPlatformRequest(backend),
    });
    const where = placeOf(context, call);
    return { ...(await cards.list('', where)), ...mayBeOfOthers(where, call) };
  }
  // A function, so that the server is asked only on the ways that need it: not for cards, nor for
  // a resource of the host.
  const ofServer = async () =>
    listOf(objectOf(await backend.configurationCatalog({ ...(resource && { resource }) })).resources);
  if (resource && !HOST_RESOURCES.includes(resource)) return { resources: await ofServer() };
  const { offers, configurationNativeCatalog } = backend;
  // A backend that does not offer this catalog adds no entries of the host, and the rest is still
  // listed.
  const native = offers('configurationNativeCatalog') ? objectOf(await configurationNativeCatalog()) : {};
  // The id becomes resource, the name under which configuration.read asks for it.
  const ofHost = listOf(native.resources)
    .map(objectOf)
    .filter(({ id }) => !resource || id === resource)
    .map(({ id, ...entry }) => ({ resource: id, ...entry, native: true }));
  if (resource) return { resources: ofHost };
  // This entry is written by hand and stands only in the full list. The cards themselves are
  // listed by asking for the resource node.
  const cards = { resource: 'node', label: '节点参数', contextKeys: ['nodeId'] };
  return { resources: [...(await ofServer()), ...ofHost, cards] };
}
