// The settings of the image tools that run on this machine: one declaration for each tool in
// `nativeImageActionSettings.json` gives the strict check, what an editor keeps, and the schema for agents.
import { failure } from '../failure.ts';
import { assertAssetImportBatchCount, MAX_ASSET_IMPORT_ITEMS } from '../identifiers.ts';
import { hasOnly, isObject, type JsonObject, objectOf } from '../json-values.ts';
import { imageForegroundSettingsSchema } from './image-processing/foreground-schema.ts';
import { normalizeImageProcessingSettings } from './image-processing/recipe.ts';
import table from './nativeImageActionSettings.json' with { type: 'json' };
import {
  type NativeActionDeclaration,
  normalizeSettingControls,
  projectSettingControls,
  type ReportField,
  type SettingControl,
  settingControlsSchema,
} from './setting-controls.ts';

/** A part of a picture with a grid of its own, in units of the square in which a split is laid out. */
export interface SliceRegion {
  /**
   * The corner and size are whole numbers. `x` and `y` start at 0, `width` and `height` at 1, and
   * no region may reach past the side of the square.
   */
  x: number;
  y: number;
  width: number;
  height: number;
  columns: number;
  rows: number;
}

const ACTIONS = table.actions as Readonly<Record<string, NativeActionDeclaration>>;
const GRID_SPLIT = 'image.grid-split';
const INVALID = 'NATIVE_IMAGE_ACTION_SETTINGS_INVALID';
const HINT = 'use the declared action-specific settings schema';

export const nativeImageActionIds: readonly string[] = Object.freeze(Object.keys(ACTIONS));

/**
 * The test for an own key keeps names that every object inherits, such as `constructor`, from
 * passing as a tool.
 */
export function nativeImageActionSettingsDefinition(id: string): NativeActionDeclaration | undefined {
  return Object.hasOwn(ACTIONS, id) ? ACTIONS[id] : undefined;
}

/** What no tool declares is not judged here. */
export function normalizeNativeImageActionSettings(id: string, settings: unknown = {}): JsonObject {
  const declaration = nativeImageActionSettingsDefinition(id);
  if (!declaration) return objectOf(settings);
  const report = reporter(id);
  // Foreign names are looked for before the recipe is normalized, so the error names the first of
  // them. `version` and `operation` are then taken off the result, as the caller already knows the
  // tool by its id.
  if (declaration.settingsContract === 'image-processing') {
    const declared = declaration.controls.map((control) => control.id);
    if (!isObject(settings)) throw report('settings');
    const foreign = Object.keys(settings).find((key) => !declared.includes(key));
    if (foreign !== undefined) throw report(foreign);
    const { version: _, operation: __, ...normalized } = normalizeImageProcessingSettings(id, settings);
    return normalized;
  }
  if (id === GRID_SPLIT) return gridSplitSettings(declaration, settings, report);
  const normalized = normalizeSettingControls(declaration.controls, settings, report);
  // A control is checked by itself, but the rectangle has to fit as a whole: `cropX` 60 with
  // `cropWidth` 50 reaches 110 percent and is refused.
  if (id === 'image.crop' && !isInsidePicture(normalized)) throw report('crop rectangle');
  return normalized;
}

/** For the state of an editor, which may carry fields of other tools: they are left out, the rest is checked. */
export function projectNativeImageActionSettings(id: string, settings: unknown): unknown {
  // Settings of an undeclared tool come back just as they were given. For a declared one, a bad
  // value in a declared field still throws, since the strict check runs after the projection.
  const declaration = nativeImageActionSettingsDefinition(id);
  if (!declaration) return settings;
  if (!isObject(settings)) throw reporter(id)('settings');
  return normalizeNativeImageActionSettings(id, projectSettingControls(declaration.controls, settings));
}

/**
 * An undeclared id throws here, unlike in the two functions above, because there is no schema to
 * hand out.
 */
export function nativeImageActionSettingsSchema(id: string): JsonObject {
  const declaration = nativeImageActionSettingsDefinition(id);
  if (!declaration) throw reporter(id)('settings');
  const { description, settingsContract } = declaration;
  if (settingsContract === 'image-processing') return { ...imageForegroundSettingsSchema(id), description };
  const schema = settingControlsSchema(declaration);
  return id === GRID_SPLIT ? withBatchLimit(schema) : schema;
}

/**
 * The returned function makes the error and leaves throwing to its caller. A user message takes
 * the place of the hint in the text and is also passed on by itself; without one the member is
 * absent.
 */
function reporter(id: string): (field: string, userMessage?: string) => Error {
  return (field, userMessage) =>
    failure(INVALID, {
      text: `${INVALID}:${id}:${field}; ${userMessage ?? HINT}`,
      field,
      ...(userMessage !== undefined && { userMessage }),
    });
}

/**
 * In percent of the picture; touching the right or lower edge is allowed. A missing member becomes
 * NaN, which fails every comparison, so the rectangle is refused.
 */
function isInsidePicture({ cropX, cropY, cropWidth, cropHeight }: JsonObject): boolean {
  const [x, y, width, height] = [cropX, cropY, cropWidth, cropHeight].map(Number) as [
    ...[number, number, number, number],
  ];
  return width > 0 && height > 0 && x + width <= 100 && y + height <= 100;
}

/**
 * The regions are kept apart from the simple controls, which serve twice: for the grid of the
 * whole picture and for the columns and rows of each region. Without regions the result has no
 * `sliceRegions` member.
 */
function gridSplitSettings(
  { controls }: NativeActionDeclaration,
  settings: unknown,
  report: ReturnType<typeof reporter>,
): JsonObject {
  const simple = controls.filter((control) => control.id !== 'sliceRegions');
  const { sliceRegions, ...grid } = objectOf(settings);
  // Settings that are no object go to the check unchanged, so that it judges what was really given
  // and not an emptied copy.
  const normalized = normalizeSettingControls(simple, isObject(settings) ? grid : settings, report);
  if (sliceRegions === undefined) return normalized;
  // With a scale of 0 no region can pass, since a width must be at least 1 and at most the scale.
  const scale = controls.find((control) => control.id === 'sliceRegions')?.coordinateScale ?? 0;
  return { ...normalized, sliceRegions: checkedRegions(sliceRegions, scale, simple, report) };
}

function checkedRegions(
  given: unknown,
  scale: number,
  controls: readonly SettingControl[],
  report: ReturnType<typeof reporter>,
): SliceRegion[] {
  if (!Array.isArray(given) || given.length === 0) throw report('sliceRegions');
  // A list that is too long by itself is refused before its regions are looked at. The sum of
  // cells is tested again after each region, so the walk stops at the first one that exceeds the
  // batch.
  requireOneBatch(given.length, report);
  let cells = 0;
  const regions = given.map((region: unknown, index) => {
    const reportPart: ReportField = (part) => report(`sliceRegions[${index}]${part}`);
    const checked = checkedRegion(region, scale, controls, reportPart);
    cells += checked.columns * checked.rows;
    requireOneBatch(cells, report);
    return checked;
  });
  // Each region is compared with the earlier ones only, which covers every pair once.
  if (regions.some((region, index) => regions.slice(0, index).some((other) => sharesArea(region, other)))) {
    throw report('sliceRegions overlap');
  }
  // Equal area proves full cover only because all regions lie inside the square and none overlap
  // by now. With a scale of 10, regions of 10×4 and 10×6 give 40 + 60 = 100; two of 10×5 in the
  // same place would give 100 as well. Whole numbers keep the comparison exact.
  const area = regions.reduce((sum, { width, height }) => sum + width * height, 0);
  if (area !== scale * scale) throw report('sliceRegions must cover the whole image');
  return regions;
}

function checkedRegion(
  region: unknown,
  scale: number,
  controls: readonly SettingControl[],
  reportPart: ReportField,
): SliceRegion {
  if (!hasOnly(region, ['x', 'y', 'width', 'height', 'columns', 'rows'])) throw reportPart('');
  // Numbers written as text are refused, because `Number.isSafeInteger` does not convert. An `x`
  // equal to the scale passes here but fails the sum below, as the width is at least 1.
  const side = (name: string, minimum: number): number => {
    const value = region[name];
    if (Number.isSafeInteger(value) && Number(value) >= minimum && Number(value) <= scale)
      return Number(value);
    throw reportPart(`.${name}`);
  };
  const place = { x: side('x', 0), y: side('y', 0), width: side('width', 1), height: side('height', 1) };
  if (place.x + place.width > scale || place.y + place.height > scale) throw reportPart('');
  // A region without a grid of its own is one cell.
  const { columns = 1, rows = 1 } = region;
  const grid = normalizeSettingControls(controls, { columns, rows }, (field) => reportPart(`.${field}`));
  return { ...place, ...(grid as { columns: number; rows: number }) };
}

/** All cells of a split are saved together, as many as one import takes. */
function requireOneBatch(count: number, report: ReturnType<typeof reporter>): void {
  // Whatever the shared check throws is replaced by an error that names `sliceRegions` and tells
  // the user the limit.
  try {
    assertAssetImportBatchCount(count);
  } catch {
    const limit = MAX_ASSET_IMPORT_ITEMS;
    throw report('sliceRegions', `当前切片方案超过资产单批 ${limit} 项上限，请减少本次区域或切片数量。`);
  }
}

/** Regions that only touch share none. */
const sharesArea = (one: SliceRegion, other: SliceRegion): boolean =>
  one.x < other.x + other.width &&
  other.x < one.x + one.width &&
  one.y < other.y + other.height &&
  other.y < one.y + one.height;

/**
 * `maxItems` can bound only the number of regions. The limit on the sum of their cells depends on
 * products within the items, so it is put into the descriptions, and `checkedRegions` enforces it.
 */
function withBatchLimit(schema: ReturnType<typeof settingControlsSchema>): JsonObject {
  const limit = MAX_ASSET_IMPORT_ITEMS;
  const regions = objectOf(schema.properties.sliceRegions);
  return {
    ...schema,
    description: `${schema.description} The original asset import transaction accepts at most ${limit} items per batch; the sum of every section's columns*rows must not exceed this count. Over-capacity plans are rejected before processing.`,
    properties: {
      ...schema.properties,
      sliceRegions: {
        ...regions,
        maxItems: limit,
        description: `${regions.description}；各区域列数×行数之和不得超过原资产单批 ${limit} 项上限。`,
      },
    },
  };
}
