// What a model reads of a region that was looked at closely: all that leads back to the whole picture.
import { type JsonObject, listOf, objectOf, pick } from '../../../config/contracts/json-values.ts';
import { MEDIA_INSPECTION } from '../../../config/contracts/media/media-inspection.ts';
import { boundedReceiptValue, MAX_RESULT } from '../answers/bounded-value.ts';

const ASSET = ['assetId', 'sha256', 'byteSize', 'contentVersion', 'kind', 'width', 'height', 'aspectRatio'];
const FRAME = ['atSec', 'mimeType', 'sha256', 'byteSize', 'alphaPreview'];
const VIEW = ['coordinateSpace', 'previewWidth', 'previewHeight', 'mappingInstruction'];
const RECTANGLES = ['requestedRegion', 'sourceRectanglePixels', 'sourceCropPercent'];

const shown = (value: unknown, names: readonly string[]) =>
  objectOf(boundedReceiptValue(pick(objectOf(value), names)));

const OF_FILE = [
  'schema',
  'inspectionId',
  'sha256',
  'byteSize',
  'contentVersion',
  'mimeType',
  'alphaPreview',
  'sourceSha256',
  'sourceDimensions',
  'outputDimensions',
  'transformProvenanceScope',
];

/** Without what tells one file from another: a model knows them by their ids. */
export const withoutFileFacts = (data: unknown): unknown =>
  JSON.parse(JSON.stringify(data ?? null, (name, value) => (OF_FILE.includes(name) ? undefined : value)));

/** Nothing for any other inspection, or one that is too long. */
export function cropInspection(data: JsonObject, previewReferences: readonly object[]): string | undefined {
  const { schema, ok, inspectionId, asset, instruction } = data;
  const [frame, another] = listOf(data.frames).map(objectOf);
  const view = objectOf(frame?.view);
  const isCrop = view.coordinateSpace === 'source-crop-percent-0-100';
  if (schema !== MEDIA_INSPECTION || !frame || another || !isCrop) return undefined;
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
  return text.length <= MAX_RESULT ? text : undefined;
}
