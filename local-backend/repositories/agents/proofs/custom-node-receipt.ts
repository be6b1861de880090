// Kinds of card are kept by the page that saved them. The project only sees its receipt, and holds it against what was asked.
import {
  type CustomNodeDefinition,
  customNodeContract,
  customNodeRegistrationKey,
  isPortList,
  normalizeCustomNodeFormats,
} from '../../../../config/canvas-model/kinds/custom-nodes.ts';
import type { AgentActionRecord } from '../../../../config/contracts/agents/run-records.ts';
import {
  equalJson,
  hasOnly,
  isAbsentOr,
  isBoolean,
  isCount,
  isNonEmptyText,
  isObject,
  isText,
  isTextUpTo,
  type JsonObject,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { isSentOut } from './edit-settlements.ts';

const DECLARED = [
  'id',
  'name',
  'description',
  'instruction',
  'inputTypes',
  'outputTypes',
  'formats',
  'previewKind',
  'enabled',
];
/**
 * A stored definition must have all of these and nothing else: hasOnly turns down strange members,
 * the count of keys turns down missing ones. A field added to DECLARED is thus at once allowed in
 * what is asked and required in what is stored.
 */
const STORED = [...DECLARED, 'createdAt', 'updatedAt'];
const TEXTS = ['name', 'description', 'instruction'] as const;
const PORTS = ['inputTypes', 'outputTypes'] as const;
const ID = /^[A-Za-z0-9][A-Za-z0-9:._-]{0,199}$/;
/**
 * What a newly made id looks like: custom-node:1700000000000:ab12cd passes, an id with capitals or
 * seven letters at its end does not. Ids that were there before only have to meet the wider ID.
 */
const NEW_ID = /^custom-node:\d+:[a-z0-9]{1,6}$/;
/**
 * The times in a receipt come from the page's clock, so updatedAt may run up to a minute ahead of
 * the clock here.
 */
const CLOCKS_APART_MS = 60_000;
const { maxFormats, previewKinds, textLimits } = customNodeContract;

export function isCustomNodeSaved(record: AgentActionRecord, prior: AgentActionRecord | null): boolean {
  const { action } = record;
  const { method, pluginId, actionId } = action;
  const params = objectOf(action.params);
  const data = objectOf(action.result);
  const receipt = objectOf(data.registryReceipt);
  const { definition } = receipt;
  const persistence = objectOf(data.persistence);
  // isSentOut has to come first: it rules out a null prior, which the lines after it read from.
  // The params must equal the ones that were sent out, so nothing can be changed between the
  // asking and the receipt.
  const isOwn =
    isSentOut(prior, action) &&
    method === 'custom_node.save' &&
    pluginId === 'core-canvas' &&
    prior.action.pluginId === pluginId &&
    prior.action.actionId === actionId &&
    prior.action.mutates === true &&
    action.mutates === true &&
    equalJson(params, objectOf(prior.action.params));
  // The receipt is held against two copies: the whole of it against registrySettlement on the
  // action, its definition against the one in the result. All three places must agree.
  const isReceipt =
    data.ok === true &&
    data.persisted === true &&
    data.validated === true &&
    persistence.registry === 'local-browser-registry' &&
    persistence.readBackVerified === true &&
    receipt.type === 'custom-node-registry' &&
    receipt.method === method &&
    receipt.pluginId === pluginId &&
    receipt.actionId === actionId &&
    receipt.acknowledged === true &&
    equalJson(receipt, action.registrySettlement) &&
    equalJson(definition, data.definition);
  // isWholeDefinition also narrows the unknown definition to an object, which the lines below need
  // in order to read its id.
  if (!isOwn || !isReceipt || !isWholeDefinition(definition)) return false;
  // For the id custom-node:5:ab and the action a1 the reference must be
  // custom-node-registry:custom-node:5:ab:a1. A record that carries a canvas revision or a
  // settlement besides is turned down.
  return (
    action.surfaceHistoryRef === `custom-node-registry:${definition.id}:${actionId}` &&
    action.surfaceCanonicalRevision === undefined &&
    action.settlement === undefined &&
    record.settlement === undefined &&
    isAsAsked(params, definition, data.reused === true)
  );
}

function isWholeDefinition(value: unknown): value is JsonObject {
  if (!isObject(value) || !hasOnly(value, STORED) || Object.keys(value).length < STORED.length) return false;
  const { id, formats, previewKind, enabled, createdAt, updatedAt } = value;
  // Formats must be in their normal form already: "png" passes, "PNG" and " png" do not.
  const isFormat = (format: unknown) =>
    isNonEmptyText(format) && isTextUpTo(format, 80) && format === format.trim().toLowerCase();
  return (
    isText(id) &&
    ID.test(id) &&
    TEXTS.every((name) => {
      // Texts must be stored trimmed. Description and instruction may be empty here, the name may
      // not.
      const text = value[name];
      return isTextUpTo(text, textLimits[name]) && text === text.trim();
    }) &&
    value.name !== '' &&
    PORTS.every((name) => isPortList(value[name])) &&
    Array.isArray(formats) &&
    formats.length <= maxFormats &&
    formats.every(isFormat) &&
    previewKinds.some((kind) => kind === previewKind) &&
    isBoolean(enabled) &&
    isCount(createdAt) &&
    isCount(updatedAt) &&
    createdAt > 0 &&
    updatedAt >= createdAt &&
    updatedAt <= Date.now() + CLOCKS_APART_MS
  );
}

/** One that was there under the same function keeps its own name and times. */
function isAsAsked(params: JsonObject, definition: JsonObject, isReused: boolean): boolean {
  // Without an id the call asks for a new card, and members left out must have their defaults.
  // With an id it changes a card, and members left out may have whatever value the definition has.
  const isNew = params.id === undefined;
  const { validateOnly, formats, previewKind, enabled } = params;
  if (!hasOnly(params, [...DECLARED, 'validateOnly']) || (validateOnly ?? false) !== false) return false;
  // A change must come back under the very id it asked for. Reuse is an outcome for new cards
  // only.
  if (!isNew && (params.id !== definition.id || isReused)) return false;
  if (isNew) {
    // A fresh card has never been updated, so both its times are the same. A reused one is let off
    // this, since it keeps the id and times it had.
    const isFresh = NEW_ID.test(String(definition.id)) && definition.createdAt === definition.updatedAt;
    const isDocumented = [definition.description, definition.instruction].some(isNonEmptyText);
    const hasFormats = normalizeCustomNodeFormats(definition.formats).length > 0;
    if (!isText(params.name) || !(isReused || isFresh) || !isDocumented || !hasFormats) return false;
  }
  // The name may differ on reuse, so the registration key has to show that it is the same
  // function.
  if (isReused && keyOf(params) !== keyOf(definition)) return false;
  // The given text is trimmed before it is compared, as stored texts are trimmed: " Blur " matches
  // "Blur".
  const areTexts = TEXTS.every((name) => {
    const given = params[name];
    if (given === undefined) return !isNew || definition[name] === '';
    return isText(given) && (given.trim() === definition[name] || (isReused && name === 'name'));
  });
  const arePorts = PORTS.every((name) => {
    const given = params[name];
    if (given === undefined) return !isNew || equalJson(definition[name], ['asset']);
    return isPortList(given) && equalJson(given, definition[name]);
  });
  // A new card has to name its formats. Each one is normalised alone first and must yield exactly
  // one, so an entry that would be dropped is refused instead of vanishing from the comparison of
  // the whole lists.
  const areFormats =
    formats === undefined
      ? !isNew
      : Array.isArray(formats) &&
        formats.length <= maxFormats &&
        formats.every((format) => normalizeCustomNodeFormats([format]).length === 1) &&
        equalJson(normalizeCustomNodeFormats(formats), definition.formats);
  // A new card that leaves these out must be stored with previewKind "none" and enabled true.
  return (
    areTexts &&
    arePorts &&
    areFormats &&
    (previewKind ?? (isNew ? 'none' : definition.previewKind)) === definition.previewKind &&
    isAbsentOr(enabled, isBoolean) &&
    (enabled ?? (isNew ? true : definition.enabled)) === definition.enabled
  );
}

const keyOf = (definition: JsonObject) => customNodeRegistrationKey(definition as CustomNodeDefinition);
