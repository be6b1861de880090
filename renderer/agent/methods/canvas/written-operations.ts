// A reply that is nothing but a batch of edits, without saying by which tool: what it edits is told by the edits themselves.
import { parseOperationJsonValue } from '../../../../config/contracts/agents/whole-json.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { isCanvasOperationKind } from './canvas-operations.ts';

export type OperationDomain = 'timeline' | 'director' | 'canvas';

export interface WrittenOperations {
  readonly domain: OperationDomain;
  readonly method: string;
  readonly operations: readonly unknown[];
}

const METHODS: Readonly<Record<OperationDomain, string>> = {
  timeline: 'project.edit',
  director: 'scene.edit',
  canvas: 'canvas.edit',
};
/** By which an edit tells what it is for, where the batch doesn't. */
const KINDS: Readonly<Record<OperationDomain, (kind: string) => boolean>> = {
  timeline: (kind) => /clip|track|transition|marker|subtitle/iu.test(kind),
  director: (kind) => /camera|light|actor|pose|campath|stage/iu.test(kind),
  canvas: isCanvasOperationKind,
};

export function writtenOperations(text: string): WrittenOperations | undefined {
  const value = parseOperationJsonValue(text);
  return (
    batchIn(value, 'timeline', 'timelineOperations') ??
    batchIn(value, 'director', 'directorOperations') ??
    batchIn(value, 'canvas', 'canvasOperations')
  );
}

function batchIn(value: unknown, domain: OperationDomain, member: string): WrittenOperations | undefined {
  const method = METHODS[domain];
  const { method: named, params, ...members } = isObject(value) ? value : { operations: value };
  if (named !== undefined && named !== method) return undefined;
  const source: JsonObject = named === undefined ? members : objectOf(params);
  const operations = listOf(source[member] ?? source.operations).filter(isObject);
  const isExplicit = named === method || Object.hasOwn(members, member);
  const isOfDomain = isExplicit || operations.some((each) => KINDS[domain](kindOf(each)));
  return operations.length > 0 && isOfDomain ? { domain, method, operations } : undefined;
}

const kindOf = ({ op, type }: JsonObject): string => textOf(op) || textOf(type);
