// The configuration of the whole application, read in windows and changed on what was read. A write that nobody can confirm is
// told as such, and never made again by itself.
import { changesIfLed, costlierId, trustChanges } from '../../../../config/contracts/agents/trust-changes.ts';
import { mediaProviderIn } from '../../../../config/contracts/cloud-media/provider-catalog.ts';
import { textsLedToRun } from '../../../../config/contracts/comfy/running-inputs.ts';
import { applyConfigurationChanges } from '../../../../config/contracts/configuration/configuration-changes.ts';
import { readConfigurationPointer } from '../../../../config/contracts/configuration/json-pointer.ts';
import { failure, failureOf, messageOf } from '../../../../config/contracts/failure.ts';
import {
  equalJson,
  isCount,
  type JsonObject,
  objectOf,
  pick,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import {
  count,
  list,
  object,
  oneOf,
  optional,
  textUpTo,
  wholeBetween,
} from '../../../../config/contracts/schema.ts';
import { wantedBy } from '../../intent/wished-media.ts';
import type { AgentMethod } from '../agent-method.ts';
import { dearerSettings } from '../media/dearer-cards.ts';
import { changing, reading } from '../method-rows.ts';
import {
  CONFIGURATION_RESOURCES,
  CONFIGURATION_WINDOW,
  validateConfigurationRequest,
} from './configuration-requests.ts';
import { type ConfigurationState, listConfiguration, readConfiguration } from './configuration-sources.ts';
import { losesNodes, programAfter, subjectOf, toldChange } from './told-changes.ts';

/**
 * At this many kept states the one kept longest makes room for the next. An update on a dropped
 * one ends in CONFIGURATION_SNAPSHOT_REQUIRED and has to be read anew.
 */
const MOST_SNAPSHOTS = 32;
/**
 * A window lists no more protected paths than this; protectedPathCount still tells how many there
 * are.
 */
const SHOWN_PATHS = 32;
const RESOURCE = oneOf(...CONFIGURATION_RESOURCES);
const CONTEXT = optional(object);
const SNAPSHOT = textUpTo(240, 1);
/** Nothing was written, and the model can do something about it. */
const REJECTED = /CONFLICT|CHANGED|SNAPSHOT_REQUIRED|^CONFIGURATION_/i;
/**
 * Some refusals are known by their words alone: the canvas or the model configuration has changed,
 * node parameters have to be read first, something is to be checked or filled in, a parameter is
 * not supported. It is matched against the message, so new wording at the source would turn such a
 * refusal into UNKNOWN.
 */
const REJECTED_TEXT = /画布已变化|模型配置已变化|请先读取节点参数|请检查|请填写|不支持此参数/;
/**
 * The answer where a write threw an error that neither pattern knows. It may have been stored or
 * not, so saved is null and not false.
 */
const UNKNOWN = {
  ok: false,
  saved: null,
  verified: false,
  unknown: true,
  rereadRequired: true,
  error: 'CONFIGURATION_WRITE_OUTCOME_UNKNOWN',
  message: '保存结果暂未确认，请重新读取，勿重复提交。',
};

/**
 * Offsets count characters in the JSON text of the value at the pointer, not entries or keys. A
 * window may therefore end in the middle of a string and need not be JSON by itself; the windows
 * joined in order give the whole text.
 */
export function configurationWindow(state: ConfigurationState, params: JsonObject): JsonObject {
  const { resource, context, snapshotRef, value, readOnly, baselineProtection, protectedPaths } = state;
  const schema = state.schema ?? {};
  const facts = {
    ...{ resource, context, snapshotRef, readOnly, baselineProtection },
    protectedPaths: protectedPaths.slice(0, SHOWN_PATHS),
    protectedPathCount: protectedPaths.length,
    ...(state.writableKeys && { writableKeys: state.writableKeys }),
    ...(state.ofOthers && { ofOthers: true }),
  };
  const { part = 'value', offset = 0, length = CONFIGURATION_WINDOW } = params;
  const pointer = textOf(params.pointer);
  const whole = JSON.stringify(readConfigurationPointer(part === 'schema' ? schema : value, pointer));
  // Undefined has no JSON text and is refused. A null at the pointer becomes the text null and is
  // a proper answer.
  if (whole === undefined) throw failure('CONFIGURATION_POINTER_NOT_FOUND');
  // An offset equal to the length passes and gives an empty text that is not truncated.
  if (!isCount(offset) || offset > whole.length) throw failure('CONFIGURATION_WINDOW_INVALID');
  // Value and schema come as plain JSON only for a read that names no part, pointer, offset or
  // length of its own, and only if both fit: 1500 characters of value and 2500 of schema do, one
  // more and the value comes as text, with the schema left to readSchema.
  const isWhole = part === 'value' && pointer === '' && offset === 0 && params.length === undefined;
  if (isWhole && whole.length + JSON.stringify(schema).length <= CONFIGURATION_WINDOW) {
    return { ...facts, value, schema, truncated: false };
  }
  // A text of 9000 characters read with the default length gives 0 to 4000, 4000 to 8000 and 8000
  // to 9000. The first two carry a nextRead that starts at their end, the last has none.
  const end = Math.min(whole.length, offset + Number(length));
  const truncated = end < whole.length;
  // Calls ready to be made. They carry the snapshotRef so that the next window is cut from the
  // same text and not from a new read, and the resource because known() compares it.
  const read = (more: object) => ({
    method: 'configuration.read',
    params: { resource, snapshotRef, ...more },
  });
  return {
    ...facts,
    projection: 'configuration-window',
    ...{ part, pointer, text: whole.slice(offset, end), offset, end, totalLength: whole.length, truncated },
    ...(truncated && { nextRead: read({ part, pointer, offset: end, length }) }),
    readSchema: read({ part: 'schema', pointer: '', offset: 0 }),
  };
}

/** Nothing where a card is made for nothing. */
function paidModelOf(card: unknown): JsonObject | undefined {
  // The whole model is given, so another model of the same provider counts as a difference in
  // isAskedHere too. A change to a card that costs nothing gives undefined there and leads to no
  // question by this way.
  const model = objectOf(objectOf(card).model);
  return mediaProviderIn(textOf(model.providerId)) && model;
}

/** Each state that was read serves one write at most. */
export function createConfigurationMethods(): readonly AgentMethod[] {
  // Filled by configuration.read and used by all steps of configuration.update. It belongs to one
  // call of createConfigurationMethods, so another set of methods knows none of these references.
  const snapshots = new Map<string, ConfigurationState>();
  function keep(state: ConfigurationState): ConfigurationState {
    // A Map gives its keys in the order they were put in, so the first is the oldest. With 32
    // kept, it goes before the 33rd is added.
    const [oldest] = snapshots.keys();
    if (snapshots.size >= MOST_SNAPSHOTS && oldest !== undefined) snapshots.delete(oldest);
    snapshots.set(state.snapshotRef, state);
    return state;
  }
  function known({ resource, snapshotRef }: JsonObject): ConfigurationState {
    const state = snapshots.get(String(snapshotRef));
    // A reference read for one resource does not serve another. Without a state the left side is
    // undefined, which no required resource equals, so the state can be asserted below.
    if (state?.resource !== resource) throw failure('CONFIGURATION_SNAPSHOT_REQUIRED');
    return state!;
  }

  return [
    reading({
      method: 'configuration.list',
      description:
        'List what can be configured: services, models, connectors, ComfyUI, and with resource "node" the cards of the canvas.',
      parameters: { resource: optional(RESOURCE), context: CONTEXT },
      read(params, call) {
        // The parameter schema takes an object of any shape as context. Which keys fit the
        // resource, and that no key or secret stands in them, is left to this call.
        validateConfigurationRequest('configuration.list', params);
        return listConfiguration(params.resource, objectOf(params.context), call);
      },
    }),
    reading({
      method: 'configuration.read',
      description:
        'Read a configuration. Keys are never shown. Its snapshotRef is what configuration.update asks for; long ones are read on by pointer and offset.',
      parameters: {
        resource: RESOURCE,
        context: CONTEXT,
        snapshotRef: optional(SNAPSHOT),
        part: optional(oneOf('value', 'schema')),
        pointer: optional(textUpTo(1024)),
        offset: optional(count),
        length: optional(wholeBetween(1, CONFIGURATION_WINDOW)),
      },
      async read(params, call) {
        validateConfigurationRequest('configuration.read', params);
        // With a snapshotRef the kept state is shown and nothing is read again, so it can be older
        // than what is stored by now. A context given beside it has no part in the choice.
        if (params.snapshotRef !== undefined) return configurationWindow(known(params), params);
        const { resource, context } = params;
        return configurationWindow(keep(await readConfiguration(resource, objectOf(context), call)), params);
      },
    }),
    changing({
      method: 'configuration.update',
      description:
        'Change a configuration that was read: changes [{op: set | remove, path, value}] with JSON pointers. Read it anew before the next change. The historyRef of a workflow is a file with what it was before, which the user can import again.',
      parameters: {
        resource: RESOURCE,
        context: CONTEXT,
        snapshotRef: SNAPSHOT,
        changes: list(object, 1, 100),
      },
      check(params) {
        validateConfigurationRequest('configuration.update', params);
        return params;
      },
      /** A harmless text of one node may be what another one runs; and who presses a card of his may have to pay for it then. */
      async isAskedHere({ resource, snapshotRef, changes }, { hasReadOthers, said }) {
        // A reference that is not kept leaves value undefined and raises no question; change()
        // refuses it through known().
        const { value, schema, isPaid } = snapshots.get(String(snapshotRef)) ?? {};
        // What is compared before and after: the texts led to a running input of a workflow, or
        // the paid model of a card. Other resources have no entry and are not asked about here.
        const read = { workflow: textsLedToRun, node: paidModelOf }[resource as string];
        if (!read || value === undefined) return false;
        try {
          const changed = applyConfigurationChanges(value, changes);
          // No step back brings them to where they were.
          if (resource === 'workflow' && losesNodes(value, changed)) return true;
          const next = read(changed);
          // A card that goes from a free model to a paid one has undefined before and a model
          // after, and is asked about.
          if (next !== undefined && !equalJson(read(value), next)) return true;
          // Dearer settings of a paid card are not enough by themselves: hasReadOthers must answer
          // true as well. It is called only once they are found, and where it is absent there is
          // no question.
          const isDearer =
            isPaid === true &&
            dearerSettings(schema, objectOf(value), objectOf(changed), wantedBy(said)).length > 0;
          return isDearer && (await hasReadOthers?.()) === true;
        } catch {
          // What is wrong with it is told by the call itself.
          return false;
        }
      },
      async shown({ resource, snapshotRef, changes }, { backend }) {
        const { value, schema, context = {} } = snapshots.get(String(snapshotRef)) ?? {};
        // Each change is judged in a list of its own, so the filter keeps exactly those that one
        // of the two contracts names.
        const isTrust = (change: JsonObject) =>
          [trustChanges, changesIfLed].some(
            (named) => named('configuration.update', { resource, changes: [change] }).length > 0,
          );
        // In a workflow each of the others may be what a node runs.
        const trusted = resource === 'workflow' ? [] : changes.filter(isTrust);
        const program = programAfter(resource, value, changes);
        // A card is asked about only where it becomes dearer.
        const isCard = resource === 'node';
        // One change of trust among five is shown alone; with none, all five are. The number in an
        // id is the place in this list, which need not be the place in changes.
        const told = (trusted.length > 0 ? trusted : changes).map((change, at) => ({
          id: isCard ? costlierId('dearer', at) : String(at),
          title: toldChange(value, change, isCard ? schema : undefined),
        }));
        return { targets: [...(await subjectOf(context, backend)), ...told], ...(program && { program }) };
      },
      async change(params, { actionId }) {
        const state = known(params);
        if (state.readOnly) throw failure('CONFIGURATION_RESOURCE_READ_ONLY');
        // Taken out before the write and whatever comes of it, so a second update on the same
        // reference is refused even while the first is under way. A read-only state was refused
        // above and stays kept.
        snapshots.delete(state.snapshotRef);
        try {
          const answer = await state.update(params.changes, actionId);
          const told = [
            'ok',
            'saved',
            'verified',
            'unknown',
            'changed',
            'pending',
            'activation',
            'historyRef',
          ];
          // Other fields of the answer do not reach the model.
          return pick(answer, [...told, 'error', 'rereadRequired']);
        } catch (error) {
          const { code } = failureOf(error);
          // CONFIGURATION_AGENT_VALUE_PROTECTED, for one, matches by its beginning and is thrown
          // on, so the model can correct its changes. What matches neither by code nor by message
          // is answered as UNKNOWN.
          if (REJECTED.test(code) || REJECTED_TEXT.test(messageOf(error))) throw error;
          return UNKNOWN;
        }
      },
    }),
  ];
}
