// What a model reads of a result. Each form says when there was more, and how to read it.
import { agentTool, type ResultForm } from '../../../config/contracts/agents/agent-tools.ts';
import { redactConfigurationValue } from '../../../config/contracts/configuration/credentials.ts';
import { isObject, isText, type JsonObject, objectOf, pick } from '../../../config/contracts/json-values.ts';
import { utf8Length } from '../../../config/contracts/values/utf8-length.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import {
  boundedReceiptValue,
  findStructuredContent,
  MAX_RESULT,
  withinBudget,
} from '../answers/bounded-value.ts';
import { mediaResultLinks } from '../answers/media-result-links.ts';
import { redactReceiptSecrets } from '../answers/receipt-secrets.ts';
import { changedCards, madeMedium, withoutProofs } from './changed-things.ts';
import {
  mediaStatusProjection,
  memorySearchProjection,
  skillCatalogProjection,
  toolSearchProjection,
} from './found-lists.ts';
import { commandResult, windowedRead } from './read-windows.ts';
import { cropInspection, withoutFileFacts } from './seen-region.ts';
import { canvasArrangementProjection } from './tidied-canvas.ts';

/**
 * Only these three fields are required; links are still looked for when the ids are missing.
 */
export type ReceiptToRead = Pick<ToolReceipt, 'method' | 'status' | 'data'> &
  Partial<Omit<ToolReceipt, 'method' | 'status' | 'data'>>;

interface Result {
  readonly method: string;
  readonly status: string;
  readonly data: JsonObject;
  /** As it came: it may be no object. */
  readonly answer: unknown;
  /** Addresses under which an answer can show what was made. */
  readonly previewReferences: readonly object[];
}

/**
 * In bytes of UTF-8 and not in characters, so an index with Chinese names reaches it sooner.
 */
const MAX_INDEX = 5000;
/** Whoever works with files has to name them again. */
const SHOWS_PATHS = /^(?:workspace|skill|project|asset|plugin|clip|integration|browser|script)\./;

/** Keys that stand in texts are hidden, and those that a name gives away. */
const written = (data: unknown): string =>
  redactReceiptSecrets(
    JSON.stringify(data, (_name, value) => (isText(value) ? redactReceiptSecrets(value) : value)),
  );

/** How long it is, and where it lies. */
const exportedFilm = (data: JsonObject): JsonObject => ({
  ...pick(data, ['ok', 'name', 'nodeId', 'assetId']),
  ...pick(objectOf(data.probe), ['width', 'height', 'duration']),
});

/** Nothing for a result that the form doesn't fit. */
const FORMS: Readonly<Record<ResultForm, (result: Result) => string | undefined>> = {
  whole: ({ data }) => written(data),
  canvas: ({ data, previewReferences }) =>
    written(previewReferences.length > 0 ? { ...data, previewReferences } : data),
  'tidied-canvas': ({ data }) => written(canvasArrangementProjection(data)),
  window: ({ method, data }) => windowedRead(method, data),
  // A helper that has found nothing yet has no text.
  'child-window': ({ method, data }) => (isText(data.result) ? windowedRead(method, data, true) : undefined),
  // The close form is for a successful look at one region. When cropInspection gives nothing, the
  // general form takes over, reading the data with its file facts removed.
  region: ({ status, data, previewReferences, ...result }) =>
    (status === 'succeeded' && cropInspection(data, previewReferences)) ||
    inGeneral({ ...result, status, data, previewReferences, answer: withoutFileFacts(data) }),
  'changed-cards': ({ data }) => written(changedCards(data)),
  // When madeMedium finds nothing, the general form is used with its last argument set, so
  // pictures are dropped from it.
  made: (result) => {
    const made = madeMedium(result.data);
    return made ? written(made) : inGeneral(result, true);
  },
  exported: ({ status, data }) => (status === 'succeeded' ? written(exportedFilm(data)) : undefined),
  'model-index': ({ data }) => {
    // An index over the limit isn't cut here: undefined sends it to the general form, which keeps
    // to the budget.
    const isIndex = data.projection === 'model-catalog-index';
    return isIndex && utf8Length(JSON.stringify(data)) <= MAX_INDEX ? written(data) : undefined;
  },
  // Settings are redacted as configuration values and not by `written`, which looks for secrets
  // inside texts.
  settings: ({ data }) => JSON.stringify(redactConfigurationValue(data).value),
  command: ({ data }) => commandResult(data),
  media: ({ data }) => redactReceiptSecrets(mediaStatusProjection(data)),
  memories: ({ data }) => redactReceiptSecrets(memorySearchProjection(data)),
  skills: ({ data }) => skillCatalogProjection(data),
  tools: ({ data }) => toolSearchProjection(data, MAX_RESULT),
};

/**
 * The form for a result without one of its own, or one that its form doesn't fit. Structured
 * content, if there is any, is told alone and the rest of the data is left out. Otherwise the
 * answer is told as it came, with paths only for methods that SHOWS_PATHS matches.
 */
function inGeneral({ method, data, answer }: Result, dropsPictures = false): string {
  const structured = findStructuredContent(data);
  if (structured !== undefined) {
    return withinBudget({ structuredContent: boundedReceiptValue(structured, 0, true) });
  }
  // A list or a plain value has no proofs to take out and passes unchanged; `data` would have lost
  // it, being made an object.
  const told = isObject(answer) ? withoutProofs(answer) : answer;
  return withinBudget(boundedReceiptValue(told, 0, SHOWS_PATHS.test(method), dropsPictures));
}

/**
 * Picks the form by the method's declaration and falls back to inGeneral.
 */
export function receiptResultText(receipt: ReceiptToRead): string {
  // The default covers only a missing `data`. A null gets past it and is replaced by an empty
  // object when `result` is built.
  const { method, status, data: answer = {} } = receipt;
  // The empty ids only fill the places that the receipt leaves out, since its own fields are
  // spread after them.
  const links = mediaResultLinks({ actionId: '', callId: '', ...receipt });
  const previewReferences = links.map(({ href, label, kind }) => ({ href, label, kind }));
  const result = { method, status, data: objectOf(answer), answer: answer ?? {}, previewReferences };
  const form = agentTool(method)?.reads;
  // With `??`, only undefined leads to the general form: for instance a helper's status without a
  // text `result`, or a method that declares no form.
  return (form && FORMS[form](result)) ?? inGeneral(result);
}
