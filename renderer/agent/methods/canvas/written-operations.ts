// A reply that is nothing but a batch of edits, without saying by which tool: what it edits is told by the edits themselves.
import { parseOperationJsonValue } from '../../../../config/contracts/agents/whole-json.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { timelineBatchFromText } from '../clip-studio/written-batch.ts';
import { isCanvasOperationKind } from './canvas-operations.ts';

export type OperationDomain = 'timeline' | 'director' | 'canvas';

export interface WrittenOperations {
  readonly domain: OperationDomain;
  readonly method: string;
  readonly params: { readonly operations: readonly unknown[]; readonly description?: string };
}

/**
 * Also what a reply's own method is compared with in batchIn, so a name changed here changes which
 * replies are recognised.
 */
const METHODS: Readonly<Record<OperationDomain, string>> = {
  timeline: 'project.edit',
  director: 'scene.edit',
  canvas: 'canvas.edit',
};
/** What the project notes down of it, where it notes a reason. */
const DESCRIPTIONS: Readonly<Partial<Record<OperationDomain, string>>> = {
  timeline: '批准 Agent 时间线编辑',
  director: '批准 Agent 导演台编辑',
};
/** By which an edit tells what it is for, where the batch doesn't. */
const KINDS: Readonly<Record<Exclude<OperationDomain, 'timeline'>, (kind: string) => boolean>> = {
  // Found anywhere in the word and in any case: "addCamera" and "set_light" both count.
  director: (kind) => /camera|light|actor|pose|campath|stage/iu.test(kind),
  canvas: isCanvasOperationKind,
};

/**
 * A canvas batch has no description, and then the key is left out rather than set to undefined.
 */
const written = (domain: OperationDomain, operations: readonly unknown[]): WrittenOperations => {
  const description = DESCRIPTIONS[domain];
  const params = { ...(description && { description }), operations };
  return { domain, method: METHODS[domain], params };
};

/**
 * The first domain that accepts the text gets it. The director is asked before the canvas, so a
 * bare list in which one edit sounds like his goes to him as a whole.
 */
export function writtenOperations(text: string): WrittenOperations | undefined {
  const timeline = timelineBatchFromText(text);
  if (timeline) return written('timeline', timeline);
  const value = parseOperationJsonValue(text);
  return batchIn(value, 'director', 'directorOperations') ?? batchIn(value, 'canvas', 'canvasOperations');
}

/**
 * Answers undefined where the batch isn't for this domain, which lets the caller try the next one.
 */
function batchIn(value: unknown, domain: keyof typeof KINDS, member: string): WrittenOperations | undefined {
  const method = METHODS[domain];
  // A bare list is treated as if it were { operations: list }. With a method named, the edits are
  // looked for in params, otherwise beside it at the top.
  const { method: named, params, ...members } = isObject(value) ? value : { operations: value };
  if (named !== undefined && named !== method) return undefined;
  const source: JsonObject = named === undefined ? members : objectOf(params);
  // The domain's own member goes before the general one. Entries that aren't objects are dropped,
  // and a batch with none left is no batch.
  const operations = listOf(source[member] ?? source.operations).filter(isObject);
  // Named by its method or by a member such as directorOperations, the batch is taken without a
  // look at the kinds of its edits.
  const isExplicit = named === method || Object.hasOwn(members, member);
  // One edit of a fitting kind is enough for all of them.
  const isOfDomain = isExplicit || operations.some((each) => KINDS[domain](kindOf(each)));
  return operations.length > 0 && isOfDomain ? written(domain, operations) : undefined;
}

const kindOf = ({ op, type }: JsonObject): string => textOf(op) || textOf(type);
