// What a model reads of a result: the first rule that fits it gives the text. Each says when there was more, and how to read it.
import { redactConfigurationValue } from '../../../config/contracts/configuration/credentials.ts';
import { isText, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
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
import {
  canvasArrangementProjection,
  memorySearchProjection,
  toolSearchProjection,
} from '../intent/tool-projections.ts';
import { commandResult, isWindowedRead, windowedRead } from './read-windows.ts';
import { cropInspection, skillCatalogProjection } from './receipt-views.ts';

export type ReceiptToRead = Pick<ToolReceipt, 'method' | 'status' | 'data'> &
  Partial<Omit<ToolReceipt, 'method' | 'status' | 'data'>>;

interface Result {
  readonly method: string;
  readonly status: string;
  readonly data: JsonObject;
  /** Addresses under which an answer can show what was made. */
  readonly previewReferences: readonly object[];
}

/** Nothing where it doesn't apply. */
type Rule = (result: Result) => string | undefined;

const MAX_INDEX = 5000;
const CONFIGURATION = ['configuration.list', 'configuration.read', 'configuration.update'];
const MODEL_CONFIGURATION = [
  'model.product_configuration',
  'model.product_configure',
  'model.product_restore',
];
/** Whoever works with files has to name them again. */
const SHOWS_PATHS = /^(?:workspace|skill|project|asset|plugin|clip|integration|browser|script)\./;

/** Keys that stand in texts are hidden, and those that a name gives away. */
const written = (data: unknown): string =>
  redactReceiptSecrets(
    JSON.stringify(data, (_name, value) => (isText(value) ? redactReceiptSecrets(value) : value)),
  );
const withPreviews = ({ data, previewReferences }: Result): JsonObject =>
  previewReferences.length > 0 ? { ...data, previewReferences } : data;

const RULES: readonly Rule[] = [
  ({ method, data }) => (method === 'tool.search' ? toolSearchProjection(data, MAX_RESULT) : undefined),
  ({ method, data }) => {
    const isIndex = method === 'model.catalog' && data.projection === 'model-catalog-index';
    return isIndex && utf8Length(JSON.stringify(data)) <= MAX_INDEX ? written(data) : undefined;
  },
  ({ method, status, data, previewReferences }) =>
    method === 'media.inspect' && status === 'succeeded'
      ? cropInspection(data, previewReferences)
      : undefined,
  ({ method, data }) =>
    CONFIGURATION.includes(method) ? JSON.stringify(redactConfigurationValue(data).value) : undefined,
  ({ method, data }) => (MODEL_CONFIGURATION.includes(method) ? written(data) : undefined),
  ({ method, data }) =>
    method === 'memory.search' ? redactReceiptSecrets(memorySearchProjection(data)) : undefined,
  ({ method, data }) =>
    method === 'canvas.arrange' ? written(canvasArrangementProjection(data)) : undefined,
  ({ method, data }) => (isWindowedRead(method, data) ? windowedRead(method, data) : undefined),
  ({ method, data }) => (method === 'skill.catalog' ? skillCatalogProjection(data) : undefined),
  (result) => (result.method === 'canvas.get' ? written(withPreviews(result)) : undefined),
  ({ method, data }) => (method === 'workspace.run_command' ? commandResult(data) : undefined),
  ({ data, previewReferences }) => {
    const structuredContent = findStructuredContent(data);
    const previews = previewReferences.length > 0 && { previewReferences };
    return structuredContent === undefined
      ? undefined
      : withinBudget({ structuredContent: boundedReceiptValue(structuredContent, 0, true) }, { ...previews });
  },
];

export function receiptResultText(receipt: ReceiptToRead): string {
  const { method, status } = receipt;
  const links = mediaResultLinks({ actionId: '', callId: '', ...receipt });
  const previewReferences = links.map(({ href, label, kind }) => ({ href, label, kind }));
  const result = { method, status, data: objectOf(receipt.data), previewReferences };
  for (const rule of RULES) {
    const text = rule(result);
    if (text !== undefined) return text;
  }
  const data = receipt.data ?? {};
  const shown = boundedReceiptValue(data, 0, SHOWS_PATHS.test(method), method === 'image.edit');
  return withinBudget(shown, previewReferences.length > 0 ? { previewReferences } : {});
}
