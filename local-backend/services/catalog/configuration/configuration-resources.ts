// Settings edited as lists of changes: a reader gets them without their secrets, and a reference; who writes names that
// reference, and nothing is written when anybody else has changed the same settings since.
import { randomUUID } from 'node:crypto';
import {
  applyConfigurationChanges,
  configurationChangesMatch,
} from '../../../../config/contracts/configuration/configuration-changes.ts';
import { redactConfigurationValue } from '../../../../config/contracts/configuration/credentials.ts';
import { failure, failureOf } from '../../../../config/contracts/failure.ts';
import {
  clone,
  equalJson,
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { configurationRecordSchema } from '../../../../config/contracts/values/configuration-fields.ts';
import { createSerialWork } from '../../../processes/serial-work.ts';
import {
  adapterConfigurations,
  createConfigurationResourceDefinitions,
  isWritableWorkflow,
  type ResourceContext,
  type ResourceDefinition,
  type ResourceOwners,
  type ResourceState,
} from './resource-definitions.ts';

/**
 * Holds the state as it was read, secrets included. The caller gets the reference and a redacted
 * view, never this object.
 */
interface Snapshot {
  definition: ResourceDefinition;
  context: ResourceContext;
  state: ResourceState;
  createdAt: number;
}

/**
 * Counted from the read that made the snapshot; using it doesn't extend it.
 */
const LIFETIME_MS = 15 * 60_000;
const MOST_SNAPSHOTS = 64;
const PUBLIC_CODE =
  /^(?:CONFIGURATION_|COMFY_|AGENT_PROVIDER_|MODEL_|WORKFLOW_|AUDIO_|COSYVOICE_|INFERENCE_|connector_|skill_market_|model_|workflow_)[A-Za-z0-9_]{1,110}$/;

/** A text that nobody foresaw might hold a secret: only the codes of the owners go out. */
export function configurationResourcePublicError(error: unknown): string {
  const { code, values } = failureOf(error);
  const said = typeof values.text === 'string' ? values.text : code;
  // A code that isn't admitted gives way to the text, of which the part before the first colon or
  // white space is tried: 'MODEL_BUSY: some detail' leaves as MODEL_BUSY, 'EACCES: some path' as
  // the general code.
  const [known = ''] = (PUBLIC_CODE.test(code) ? code : said).split(/[:\s]/, 1);
  return PUBLIC_CODE.test(known) ? known : 'CONFIGURATION_AUTHORITY_REJECTED';
}

/**
 * Matches codes such as CONFIGURATION_RESOURCE_CHANGED. The write takes such a refusal as proof
 * that nothing was stored, so a code containing either word must mean that.
 */
const isConflict = (code: string) => /conflict|changed/i.test(code);

export function createConfigurationResourceService({
  now = Date.now,
  ...owners
}: ResourceOwners & { now?: () => number }) {
  const definitions = createConfigurationResourceDefinitions(owners);
  // Snapshots live in the memory of this service, so a reference ends with it.
  const snapshots = new Map<string, Snapshot>();
  const queues = new Map<string, { work: ReturnType<typeof createSerialWork>; waiting: number }>();

  function definitionOf(resource: unknown): ResourceDefinition {
    const definition = definitions.find((known) => known.resource === resource);
    if (!definition) throw failure('CONFIGURATION_RESOURCE_UNKNOWN');
    return definition;
  }

  function dropExpired(): void {
    for (const [ref, { createdAt }] of snapshots) if (now() - createdAt >= LIFETIME_MS) snapshots.delete(ref);
  }

  /** What a reader gets of a state, which is kept whole for the write that may follow. */
  function remember(definition: ResourceDefinition, context: ResourceContext, state: ResourceState) {
    // An owner that isn't there reads as undefined, which fails here before a reference is handed
    // out.
    if (state.value === undefined || state.value === null)
      throw failure('CONFIGURATION_RESOURCE_UNAVAILABLE');
    dropExpired();
    // A Map keeps the order of insertion, so its first key is the oldest snapshot. The loop leaves
    // at most 63, and the new one makes 64.
    while (snapshots.size >= MOST_SNAPSHOTS) snapshots.delete(snapshots.keys().next().value!);
    const snapshotRef = randomUUID();
    const kept = clone(state);
    snapshots.set(snapshotRef, {
      definition,
      context,
      state: kept,
      createdAt: now(),
    });
    const { value, protectedPaths } = redactConfigurationValue(kept.value);
    // Without a schema from the owner one is derived from the redacted value, so it describes what
    // the reader sees.
    const schema = redactConfigurationValue(kept.schema ?? configurationRecordSchema(value)).value;
    return {
      resource: definition.resource,
      context,
      snapshotRef,
      value,
      protectedPaths,
      schema,
      ...(kept.metadata !== undefined && { metadata: redactConfigurationValue(kept.metadata).value }),
      readOnly: kept.readOnly === true,
      baselineProtection: definition.protection,
    };
  }

  // A reference holds for the resource and context it was read with: one taken from a workflow
  // can't be used on another. Unknown, expired, displaced and mismatched references fail alike,
  // and the remedy is the same, to read again.
  function snapshotOf(ref: unknown, definition: ResourceDefinition, context: ResourceContext): Snapshot {
    dropExpired();
    const snapshot = snapshots.get(String(ref));
    if (snapshot?.definition !== definition || !equalJson(snapshot.context, context)) {
      throw failure('CONFIGURATION_SNAPSHOT_REQUIRED');
    }
    return snapshot;
  }

  /** Writes to the same settings one after another; a queue goes with its last write. */
  async function inTurn<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    const queue = queues.get(key) ?? { work: createSerialWork(), waiting: 0 };
    queues.set(key, queue);
    // Counted before waiting, so a write that arrives while another runs finds the same queue.
    // Were the queue removed earlier, the newcomer would start its own and run alongside.
    queue.waiting += 1;
    try {
      return await queue.work(work);
    } finally {
      queue.waiting -= 1;
      if (queue.waiting === 0) queues.delete(key);
    }
  }

  async function write(
    definition: ResourceDefinition,
    context: ResourceContext,
    ref: unknown,
    changes: unknown,
    next: unknown,
  ) {
    // Looked up again because the update checked it before its turn came. Of two updates with the
    // same reference the second finds it used up and is refused.
    const snapshot = snapshotOf(ref, definition, context);
    const current = await definition.read(context);
    const { marker, value } = snapshot.state;
    // Both must match: a marker that has moved on counts as a change even when the value looks the
    // same.
    const isSame = equalJson(current.marker, marker) && equalJson(current.value, value);
    if (!isSame) throw failure('CONFIGURATION_RESOURCE_CHANGED');
    // Used up before the owner is called, so a failed write can't be repeated with it. That is why
    // the failures below ask for a new read.
    snapshots.delete(String(ref));
    // Nothing differs, so the owner isn't called, and the caller gets a new reference in place of
    // the one just used.
    if (equalJson(next, current.value)) {
      const unchanged = { ok: true, saved: false, verified: true, unknown: false, changed: false };
      return { ...unchanged, ...remember(definition, context, current) };
    }
    let answer: JsonObject;
    try {
      answer = objectOf(await definition.write({ next, current, context }));
    } catch (thrown) {
      // Owners that write in several steps, as the providers do, report how many took hold.
      const { appliedCount = 0 } = failureOf(thrown).values;
      const error = configurationResourcePublicError(thrown);
      const unknown = !isConflict(error);
      // Two providers stored before an error gives true. A conflict with none stored gives false.
      // Another error with none stored gives null, since the owner may have stored the change
      // before it failed.
      const saved = Number(appliedCount) > 0 ? true : unknown ? null : false;
      return { ok: false, saved, verified: false, unknown, appliedCount, error, rereadRequired: true };
    }
    // An owner may also refuse by its answer instead of throwing; that counts as nothing saved.
    if (answer.ok === false) {
      const error = configurationResourcePublicError(answer);
      return { ok: false, saved: false, verified: false, unknown: false, error, rereadRequired: true };
    }
    try {
      const stored = await definition.read(context);
      // The owner may store a form of its own, so a definition can bring its own comparison. A
      // mismatch doesn't turn the write into a failure: it stays saved, but unverified and
      // unknown.
      const verified = definition.isWritten
        ? definition.isWritten(stored.value, next)
        : configurationChangesMatch(stored.value, next, changes as never);
      return {
        ok: true,
        saved: true,
        verified,
        unknown: !verified,
        changed: true,
        ...remember(definition, context, stored),
        ...(answer.pending === true && { pending: true }),
        ...(definition.activation && { activation: definition.activation }),
        ...(isNonEmptyText(answer.historyRef) && { historyRef: answer.historyRef }),
      };
    } catch (thrown) {
      // The write had been accepted before the reading back failed, so saved remains true here.
      const error = configurationResourcePublicError(thrown);
      return { ok: false, saved: true, verified: false, unknown: true, error, rereadRequired: true };
    }
  }

  const descriptorOf = ({ resource, label, contextKeys }: ResourceDefinition) => ({
    resource,
    label,
    ...(contextKeys && { contextKeys }),
    native: false,
  });

  async function entriesOf(definition: ResourceDefinition): Promise<JsonObject[]> {
    const { resource } = definition;
    // A workflow or an adapter is one of many, so these list entries with the context that a read
    // needs. The other resources stand for themselves.
    if (resource === 'workflow') {
      const { workflows } = objectOf(await owners.workflows.list());
      return listOf(workflows)
        .map(objectOf)
        .map(({ id, title }) => ({
          resource,
          context: { id },
          label: title || id,
          readOnly: !isWritableWorkflow(id),
        }));
    }
    if (resource === 'adapter') {
      const known = await adapterConfigurations(owners.adapters);
      return known.map(({ adapterId, configuration }) => ({
        resource,
        context: { adapterId },
        label: objectOf(configuration).label || adapterId,
      }));
    }
    return [descriptorOf(definition)];
  }

  return withPublicErrors({
    async list({ resource }: { resource?: unknown } = {}) {
      const resources = resource ? await entriesOf(definitionOf(resource)) : definitions.map(descriptorOf);
      return redactConfigurationValue({ resources }).value;
    },

    async read({ resource, context }: { resource?: unknown; context?: unknown } = {}) {
      const definition = definitionOf(resource);
      const place = contextOf(definition, context);
      return remember(definition, place, await definition.read(place));
    },

    async update({ resource, context, snapshotRef, changes }: JsonObject = {}) {
      const definition = definitionOf(resource);
      const place = contextOf(definition, context);
      // Checked before queueing, so a bad reference, a read-only resource or a faulty change fails
      // without waiting its turn.
      const { state } = snapshotOf(snapshotRef, definition, place);
      if (state.readOnly) throw failure('CONFIGURATION_RESOURCE_READ_ONLY');
      // The changes are applied to the whole state and not to the redacted view the reader got.
      const next = applyConfigurationChanges(state.value, changes);
      // The context was built in the order of the definition's keys, so the same settings give the
      // same text and share one queue.
      return inTurn(JSON.stringify([resource, place]), () =>
        write(definition, place, snapshotRef, changes, next),
      );
    },
  });
}

type Asked = (request?: JsonObject) => Promise<unknown>;

/** Whatever went wrong leaves as a code that holds no secret. */
function withPublicErrors<Operations extends Record<string, Asked>>(
  operations: Operations,
): Readonly<Operations> {
  const careful =
    (asked: Asked): Asked =>
    async (request) => {
      try {
        return await asked(request);
      } catch (error) {
        // The values are left empty because they might hold a secret. The original error stays
        // reachable as the cause.
        throw failure(configurationResourcePublicError(error), {}, { cause: error });
      }
    };
  const entries = Object.entries(operations).map(([name, asked]) => [name, careful(asked)]);
  return Object.freeze(Object.fromEntries(entries));
}

/**
 * Foreign keys are refused first, then each named key must hold a text that isn't empty. A
 * resource without keys therefore takes an empty context or none.
 */
function contextOf({ contextKeys = [] }: ResourceDefinition, given: unknown = {}): ResourceContext {
  if (!isObject(given) || Object.keys(given).some((key) => !contextKeys.includes(key))) {
    throw failure('CONFIGURATION_CONTEXT_INVALID');
  }
  const context: ResourceContext = {};
  for (const key of contextKeys) {
    const value = given[key];
    if (!isNonEmptyText(value)) throw failure('CONFIGURATION_CONTEXT_REQUIRED');
    context[key] = value;
  }
  return context;
}
