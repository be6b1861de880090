// Results that have a form of their own for a model: a region that was looked at closely, and the list of skills.
import {
  isFiniteNumber,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  pick,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { MEDIA_INSPECTION } from '../../../config/contracts/media/media-inspection.ts';
import { boundedReceiptValue, MAX_RESULT } from '../answers/bounded-value.ts';

/**
 * These four lists decide what is passed on. A field that is named in none of them is lost to the
 * model, so a new one has to be added here to be seen.
 */
const ASSET = ['assetId', 'sha256', 'byteSize', 'contentVersion', 'kind', 'width', 'height', 'aspectRatio'];
const FRAME = ['atSec', 'mimeType', 'sha256', 'byteSize', 'alphaPreview'];
const VIEW = ['coordinateSpace', 'previewWidth', 'previewHeight', 'mappingInstruction'];
const RECTANGLES = ['requestedRegion', 'sourceRectanglePixels', 'sourceCropPercent'];

const shown = (value: unknown, names: readonly string[]) =>
  objectOf(boundedReceiptValue(pick(objectOf(value), names)));

/** Nothing for any other inspection, or one that is too long. */
export function cropInspection(data: JsonObject, previewReferences: readonly object[]): string | undefined {
  const { schema, ok, inspectionId, asset, instruction } = data;
  // The second frame is taken only to notice that there is one: this form speaks of a single
  // region.
  const [frame, another] = listOf(data.frames).map(objectOf);
  const view = objectOf(frame?.view);
  const isCrop = view.coordinateSpace === 'source-crop-percent-0-100';
  if (schema !== MEDIA_INSPECTION || !frame || another || !isCrop) return undefined;
  // Every rectangle gets its key, even if the view lacks it; it is then an empty object.
  const rectangles = RECTANGLES.map((name) => [name, shown(view[name], ['x', 'y', 'width', 'height'])]);
  const text = JSON.stringify({
    ...shown({ schema, ok, inspectionId }, ['schema', 'ok', 'inspectionId']),
    asset: shown(asset, ASSET),
    frames: [
      {
        ...shown(frame, FRAME),
        view: {
          ...shown(view, VIEW),
          ...Object.fromEntries(rectangles),
          sourcePixelIndexToMaskPercent: shown(view.sourcePixelIndexToMaskPercent, ['x', 'y']),
        },
      },
    ],
    ...shown({ instruction }, ['instruction']),
    previewReferences,
  });
  // A text that is too long isn't cut, which would break the JSON. Undefined lets the caller
  // choose another form.
  return text.length <= MAX_RESULT ? text : undefined;
}

const MAX_SUMMARY = 180;
const NEXT =
  'For a narrower result call skill.catalog with a query of task keywords. Read an exact returned name with skill.read_file and path "SKILL.md".';

/** The user's own come first; as many as there is room for. */
export function skillCatalogProjection(data: JsonObject): string {
  // Entries that are no objects are dropped before counting, so `matching` speaks of usable skills
  // only.
  const skills = listOf(data.skills).filter(isObject);
  const isOwn = ({ source }: JsonObject) => source === 'user';
  // Within each of the two groups the given order stays.
  const ordered = [...skills.filter(isOwn), ...skills.filter((skill) => !isOwn(skill))];
  const kept: JsonObject[] = [];
  // Builds the text anew from `kept`, so that its length includes the counts, the hint and the
  // brackets and not just the skills.
  const written = () =>
    JSON.stringify({
      projection: 'skill-catalog',
      query: data.query ?? null,
      totalAvailable: isFiniteNumber(data.totalAvailable) ? data.totalAvailable : skills.length,
      matching: skills.length,
      shown: kept.length,
      truncated: kept.length < skills.length,
      next: NEXT,
      skills: kept,
    });
  // Adds a skill, measures the whole text and takes the skill back if it no longer fits. The first
  // that is too long ends the list, even if a shorter one follows, so what is shown is an unbroken
  // beginning of the order.
  for (const { name, summary, description, source, enabled } of ordered) {
    const told = textOf(summary) || textOf(description);
    // A summary of 300 characters is told with its first 180. A skill that says nothing about
    // `enabled` counts as enabled.
    const skill = { name, summary: told.slice(0, MAX_SUMMARY), source, enabled: enabled !== false };
    kept.push(objectOf(boundedReceiptValue(skill)));
    if (written().length <= MAX_RESULT) continue;
    kept.pop();
    break;
  }
  return written();
}
