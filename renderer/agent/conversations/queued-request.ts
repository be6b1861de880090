// How things stood when a message was put into the line: who was to answer, with which skill, and which cards were chosen. No key
// ever goes along.
import {
  type ComposerToken,
  draftOf,
  normalizeComposerTokens,
} from '../../../config/contracts/agents/composer-tokens.ts';
import {
  clone,
  isBoolean,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isText,
  isTextUpTo,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { CATALOG_NAME_PATTERN } from '../../../config/contracts/values/catalog-names.ts';
import { explicitSkillCommand } from '../skills/skill-commands.ts';
import type { ChosenProvider } from '../turns/agent-transport.ts';
import type { WrittenMessage } from './message-preparation.ts';
import type { CanvasSelection } from './references/source-nodes.ts';

export const QUEUED_REQUEST = 'agent-queued-request.v1';

/**
 * Built only by normalizeQueuedRequestSnapshot, for a fresh message as well as for a given value
 * of unknown shape.
 */
export interface QueuedRequest {
  readonly schema: typeof QUEUED_REQUEST;
  readonly settings: JsonObject;
  readonly skillId: string | null;
  readonly tokens: readonly ComposerToken[];
  readonly canvasSelection?: CanvasSelection;
}

/**
 * Only these settings go along. Any other name in the given settings is left out without a word.
 */
const SETTINGS = ['agentProvider', 'cloudLlmModel', 'selectedMediaModels', 'mediaRoutes'];
/**
 * Written in lower case because holdsSecret lowers each name before it looks here: apiKey is found
 * as apikey.
 */
const SECRETS = new Set(['apikey', 'cloudapikey', 'authorization', 'password', 'secret', 'accesstoken']);
const MAX_SETTING = 16_000;
const MAX_NAME = 240;
const MAX_SELECTED = 31;

export function normalizeQueuedRequestSnapshot(value: unknown): QueuedRequest | undefined {
  // Without the right schema or a settings object there is no snapshot at all. Damage further in
  // costs only the part concerned: a setting is left out, a skill becomes null, a selection is
  // missing.
  if (!isObject(value) || value.schema !== QUEUED_REQUEST || !isObject(value.settings)) return undefined;
  const { settings, skillId, tokens } = value;
  const canvasSelection = selectionOf(value.canvasSelection);
  return {
    schema: QUEUED_REQUEST,
    settings: Object.fromEntries(
      SETTINGS.map((name) => [name, keptSetting(settings[name])]).filter(([, kept]) => kept !== undefined),
    ),
    skillId: isText(skillId) && CATALOG_NAME_PATTERN.test(skillId) ? skillId : null,
    tokens: normalizeComposerTokens(tokens),
    ...(canvasSelection && { canvasSelection }),
  };
}

/** How things stand now, for a message that will be sent later. */
export function queuedRequestSnapshot(
  settings: JsonObject,
  { tokens, selection, skillId = explicitSkillCommand(draftOf(tokens)) }: WrittenMessage,
): QueuedRequest {
  // A fresh snapshot takes the same path as a given one, so the same limits hold for both. The
  // result can't be undefined here, as the schema is the constant and the settings are an object.
  const given = { schema: QUEUED_REQUEST, settings, skillId, tokens, canvasSelection: selection };
  return normalizeQueuedRequestSnapshot(given)!;
}

/** As it waits, with all that it says. */
export const waitingMessage = (message: WrittenMessage, settings: JsonObject) => ({
  text: draftOf(message.tokens),
  references: message.references,
  annotations: message.annotations,
  snapshot: queuedRequestSnapshot(settings, message),
});

/** Who was to answer it; nothing where that wasn't written down. */
export function providerOfSnapshot(snapshot: QueuedRequest | undefined): ChosenProvider | undefined {
  const { agentProvider: provider, cloudLlmModel: model } = snapshot?.settings ?? {};
  // A model alone is not enough: without a provider the answer is undefined. A provider without a
  // model is kept, and the model is then absent instead of empty.
  if (!isNonEmptyText(provider)) return undefined;
  return { provider, ...(isNonEmptyText(model) && { model }) };
}

/**
 * Undefined means that the setting is left out. An object or list is kept whole or not at all:
 * when its JSON is longer than MAX_SETTING or a secret name occurs in it, nothing of it remains.
 * What is kept is a clone.
 */
function keptSetting(value: unknown): unknown {
  if (isText(value) || isBoolean(value) || isFiniteNumber(value)) return value;
  if (typeof value !== 'object' || value === null) return undefined;
  return JSON.stringify(value).length <= MAX_SETTING && !holdsSecret(value) ? clone(value) : undefined;
}

/**
 * Looks at every depth, through lists too, and judges by names, not by values: { image: { apiKey:
 * 'x' } } holds a secret because of its inner member.
 */
const holdsSecret = (value: unknown): boolean =>
  typeof value === 'object' &&
  value !== null &&
  Object.entries(value).some(([name, member]) => SECRETS.has(name.toLowerCase()) || holdsSecret(member));

function selectionOf(value: unknown): CanvasSelection | undefined {
  const { projectId, canvasId, nodeIds } = objectOf(value);
  if (!isTextUpTo(projectId, MAX_NAME) || !isTextUpTo(canvasId, MAX_NAME) || !Array.isArray(nodeIds)) {
    return undefined;
  }
  const ids = listOf(nodeIds).filter((id): id is string => isNonEmptyText(id) && id.length <= MAX_NAME);
  // Duplicates go before the cut, so they take no places: of 40 ids with 5 repeated, 35 remain and
  // the first 31 are kept. An empty list still makes a selection.
  return { projectId, canvasId, nodeIds: [...new Set(ids)].slice(0, MAX_SELECTED) };
}
