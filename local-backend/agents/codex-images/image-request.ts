// What a page may ask of the Codex tool, checked member by member before anything is written or started.
import { randomUUID } from 'node:crypto';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { requirePayload, requireProjectId } from '../../../config/contracts/identifiers.ts';
import {
  hasOnly,
  isFiniteNumber,
  isNonBlank,
  isNonEmptyText,
  isObject,
  isPositiveWhole,
  isText,
  isTextUpTo,
  isWholeNumber,
  type JsonObject,
  listOf,
} from '../../../config/contracts/json-values.ts';
import { CODEX_SIDE, MAX_CODEX_REFERENCES } from '../../../config/contracts/media/codex-image.ts';

/** The route alone: which model serves it is found before the rest is looked at. */
export interface ImageRoute {
  readonly projectId: string;
  readonly modelId: string;
  readonly operation: 'generate' | 'edit';
}

/**
 * Optional members are absent, not undefined, when the page left them out; timeoutMs is the
 * exception and is carried along unchecked.
 */
export interface ImageAsked {
  readonly prompt: string;
  readonly aspectRatio?: string;
  readonly size?: { readonly width: number; readonly height: number };
  readonly operationId: string;
  readonly expectedRevision: number;
  readonly canvasId?: string;
  readonly sourceNodeId: string;
  readonly position?: Point;
  readonly timeoutMs?: unknown;
}

/**
 * Limits node ids and reference ids here, and the source node id of a recovery in
 * image-recovery.ts.
 */
export const MAX_ID = 200;

const MEMBERS = [
  'projectId',
  'canvasId',
  'expectedRevision',
  'sourceNodeId',
  'operationId',
  'modelId',
  'operation',
  'input',
  'position',
  'timeoutMs',
];
const INPUT_MEMBERS = ['prompt', 'aspectRatio', 'width', 'height', 'referenceAssetIds'];
/**
 * Typed as unknown so that any value from a page can be looked up without a cast.
 */
const RATIOS: readonly unknown[] = ['1:1', '9:16', '16:9', '4:3', '3:4', '3:2', '2:3'];
const MAX_PROMPT = 32_000;
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;

/**
 * The dashes count too: 8, 4, 4, 4 and 12 digits make 36 characters, the length that
 * interrupted-operation.ts looks for in the folder names of operations.
 */
export const isOperationId = (value: unknown): value is string => isText(value) && UUID.test(value);
export const isRevision = (value: unknown): value is number => isPositiveWhole(value);

/**
 * Both limits are themselves allowed, and fractions are refused.
 */
const isSide = (value: unknown): value is number =>
  isWholeNumber(value) && value >= CODEX_SIDE.smallest && value <= CODEX_SIDE.largest;

/**
 * The default covers only a missing input. A null stays null, and the cast checks nothing;
 * readImageRoute has to do that.
 */
const inputOf = ({ input = {} }: JsonObject): JsonObject => input as JsonObject;

/**
 * Has to run before readImageAsked and readReferences, which cast the same payload and rely on the
 * shape checked here.
 */
export function readImageRoute(given: unknown): ImageRoute {
  const request = requirePayload(given);
  const projectId = requireProjectId(request.projectId);
  const input = inputOf(request);
  if (!hasOnly(request, MEMBERS) || !isObject(input) || !hasOnly(input, INPUT_MEMBERS)) {
    throw failure('CODEX_IMAGE_PARAMS_INVALID');
  }
  const { modelId, operation } = request;
  if (!isText(modelId) || (operation !== 'generate' && operation !== 'edit')) {
    throw failure('CODEX_IMAGE_ROUTE_INVALID');
  }
  return { projectId, modelId, operation };
}

/**
 * The checks run in a fixed order, and the first one that fails decides the code the page gets.
 */
export function readImageAsked(given: unknown): ImageAsked {
  const request = given as JsonObject;
  const { prompt, aspectRatio, width, height } = inputOf(request);
  // The length is taken before trimming, so surrounding blanks count towards the 32,000
  // characters.
  if (!isNonBlank(prompt) || prompt.length > MAX_PROMPT) throw failure('MEDIA_PROMPT_REQUIRED');
  if (aspectRatio !== undefined && !RATIOS.includes(aspectRatio)) {
    throw failure('CODEX_IMAGE_ASPECT_RATIO_INVALID');
  }
  const isSized = width !== undefined || height !== undefined;
  // Width and height come together or not at all: a width of 1024 without a height is refused.
  if (isSized && !(isSide(width) && isSide(height))) throw failure('CODEX_IMAGE_DIMENSIONS_INVALID');
  const { expectedRevision, canvasId, sourceNodeId = '', position, timeoutMs } = request;
  // An empty or null id gets a fresh one just as a missing id does; any other value has to pass
  // the check below.
  const operationId = request.operationId || randomUUID();
  if (!isOperationId(operationId)) throw failure('CODEX_IMAGE_OPERATION_ID_INVALID');
  if (!isRevision(expectedRevision)) throw failure('CODEX_IMAGE_REVISION_REQUIRED');
  // A missing source node has become empty text by now, and that is accepted; a recovery, in
  // contrast, insists on a node.
  if (!isTextUpTo(sourceNodeId, MAX_ID)) throw failure('CODEX_IMAGE_SOURCE_NODE_INVALID');
  const place = positionOf(position);
  return {
    prompt: prompt.trim(),
    operationId,
    expectedRevision,
    sourceNodeId,
    timeoutMs,
    ...(isText(aspectRatio) && { aspectRatio }),
    ...(isSized && { size: { width: width as number, height: height as number } }),
    ...(isNonEmptyText(canvasId) && { canvasId }),
    ...(place && { position: place }),
  };
}

function positionOf(position: unknown): Point | undefined {
  if (position === undefined) return undefined;
  // A member besides x and y is a fault of the request's shape and has another code than a
  // coordinate that isn't a finite number.
  if (!isObject(position) || !hasOnly(position, ['x', 'y'])) throw failure('CODEX_IMAGE_PARAMS_INVALID');
  const { x, y } = position;
  if (!isFiniteNumber(x) || !isFiniteNumber(y)) throw failure('CODEX_IMAGE_POSITION_INVALID');
  return { x, y };
}

export function readReferences(given: unknown, { operation }: ImageRoute): string[] {
  const { referenceAssetIds } = inputOf(given as JsonObject);
  const references = listOf(referenceAssetIds);
  // The array check refuses a given value that is no list, such as null or a single text. The set
  // refuses duplicates: two equal ids leave one entry against a length of two.
  const isValid =
    (referenceAssetIds === undefined || Array.isArray(referenceAssetIds)) &&
    references.length <= MAX_CODEX_REFERENCES &&
    references.every((id) => isNonEmptyText(id) && id.length <= MAX_ID) &&
    new Set(references).size === references.length;
  if (!isValid) throw failure('CODEX_IMAGE_REFERENCES_INVALID');
  // An edit needs something to work on; for a new picture the references may be empty.
  if (operation === 'edit' && references.length === 0) throw failure('MEDIA_SOURCE_ASSET_REQUIRED');
  return references as string[];
}
