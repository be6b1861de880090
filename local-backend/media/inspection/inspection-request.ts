// What may be asked about media. The first fault is told by its code, before anything is read.
import {
  IDENTIFIER,
  projectIdFrom,
  requireIdentifier,
  requirePayload,
} from '../../../config/contracts/identifiers.ts';
import {
  hasOnly,
  isDigest,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  type JsonObject,
} from '../../../config/contracts/json-values.ts';
import type { Rectangle } from '../../../config/contracts/media/image-crop.ts';
import type { ForegroundState } from '../../../config/contracts/media/media-inspection.ts';

/**
 * What `checkInspection` answers. Optional fields are left out when they were not asked for; the
 * side and the annotation time are filled in with 1024 and 0.
 */
export interface CheckedInspection {
  projectId: string;
  assetId: string;
  maxDim: number;
  times?: readonly number[];
  region?: Rectangle;
  colorSettings?: JsonObject;
  annotationSettings?: JsonObject;
  annotationAtSec: number;
  foregroundReference?: ForegroundState;
}

const FIELDS = [
  'projectId',
  'assetId',
  'maxDim',
  'times',
  'region',
  'colorSettings',
  'annotationSettings',
  'annotationAtSec',
  'foregroundReference',
] as const;
/** What a card on a phone may ask for: the preview of one moment. */
const CARD_FIELDS = FIELDS.filter((field) => field !== 'region' && field !== 'foregroundReference');
const USUAL_SIDE = 1024;
const [LEAST_SIDE, MOST_SIDE] = [128, 1536];
const MOST_TIMES = 8;
/**
 * Regions are given on a scale from 0 to 100 along each axis, whatever the size of the picture.
 */
const WHOLE = 100;
const PARAMS_INVALID = 'MEDIA_INSPECTION_PARAMS_INVALID';

/**
 * The order of the checks decides which code a request with several faults gets.
 */
export function checkInspection(given: unknown): CheckedInspection {
  const request = requirePayload(given);
  require(hasOnly(request, FIELDS), PARAMS_INVALID);
  const projectId = projectIdFrom(request);
  const assetId = requireIdentifier(request.assetId, 'asset_id', IDENTIFIER);
  const { times, region, colorSettings, annotationSettings, annotationAtSec, foregroundReference } = request;
  const maxDim = request.maxDim ?? USUAL_SIDE;
  // Asks whether the field is there, not whether it has a value: `times: undefined` counts as
  // given and is then refused as invalid.
  const has = (...fields: (typeof FIELDS)[number][]) => fields.some((field) => Object.hasOwn(request, field));

  const isSide = Number.isInteger(maxDim) && isWithin(maxDim, LEAST_SIDE, MOST_SIDE);
  require(isSide, 'MEDIA_INSPECTION_DIMENSION_INVALID');
  require(!has('times') || isTimes(times), 'MEDIA_INSPECTION_TIMES_INVALID');
  // A moment for the annotation makes sense only beside annotation settings; alone it is refused,
  // even when it is a proper time.
  const isMoment = has('annotationSettings') && isTime(annotationAtSec);
  require(!has('annotationAtSec') || isMoment, 'MEDIA_INSPECTION_SELECTION_TIME_INVALID');
  require(!has('colorSettings') || isObject(colorSettings), 'MEDIA_INSPECTION_COLOR_SETTINGS_INVALID');
  // Annotation settings exclude the other ways of looking, but `maxDim` may still go with them.
  const isSelection =
    isObject(annotationSettings) && !has('colorSettings', 'region', 'times', 'foregroundReference');
  require(!has('annotationSettings') || isSelection, 'MEDIA_INSPECTION_SELECTION_SETTINGS_INVALID');
  require(!has('region') || isRegion(region), 'MEDIA_INSPECTION_REGION_INVALID');
  // Here even `maxDim` is refused, though only when the request names it: the usual 1024 doesn't
  // count. Annotation settings beside a reference were already refused above.
  const isReference = isState(foregroundReference) && !has('times', 'region', 'maxDim', 'colorSettings');
  require(!has('foregroundReference') || isReference, 'MEDIA_INSPECTION_REFERENCE_INVALID');

  // Bad values can't get this far, so the guards only leave out what is absent and narrow the
  // types.
  return {
    projectId,
    assetId,
    maxDim: maxDim as number,
    annotationAtSec: Number(annotationAtSec ?? 0),
    ...(isTimes(times) && { times }),
    ...(isRegion(region) && { region }),
    ...(isObject(colorSettings) && { colorSettings }),
    ...(isObject(annotationSettings) && { annotationSettings }),
    ...(isState(foregroundReference) && { foregroundReference }),
  };
}

/**
 * Looks at which fields are there and how many moments are meant, not at the values: `times:
 * ['x']` passes here and fails in `checkInspection`.
 */
export function requireCardInspection(request: JsonObject): void {
  const isPreview = request.colorSettings !== undefined || request.annotationSettings !== undefined;
  const { times } = request;
  const isOneMoment = times === undefined || (Array.isArray(times) && times.length === 1);
  require(hasOnly(request, CARD_FIELDS) && isPreview && isOneMoment, PARAMS_INVALID);
}

function require(holds: boolean, code: string): void {
  if (!holds) throw new Error(code);
}

/**
 * Both ends belong to the range; anything but a finite number is outside it.
 */
const isWithin = (value: unknown, minimum: number, maximum: number): boolean =>
  isFiniteNumber(value) && value >= minimum && value <= maximum;

const isTime = (value: unknown): value is number => isWithin(value, 0, Number.MAX_VALUE);

/**
 * An empty list is refused too: whoever wants no particular moment leaves the field out.
 */
const isTimes = (value: unknown): value is number[] =>
  Array.isArray(value) && isWithin(value.length, 1, MOST_TIMES) && value.every(isTime);

function isRegion(value: unknown): value is Rectangle & JsonObject {
  if (!hasOnly(value, ['x', 'y', 'width', 'height'])) return false;
  const { x, y, width, height } = value as unknown as Rectangle;
  // A part must have some extent and end inside the picture: start 60 with length 40 fits, with
  // length 41 it doesn't.
  const fits = (start: number, length: number) =>
    isWithin(start, 0, WHOLE) && isWithin(length, 0, WHOLE) && length > 0 && start + length <= WHOLE;
  return fits(x, width) && fits(y, height);
}

const isState = (value: unknown): value is ForegroundState & JsonObject =>
  hasOnly(value, ['assetId', 'sha256']) && isNonEmptyText(value.assetId) && isDigest(value.sha256);
