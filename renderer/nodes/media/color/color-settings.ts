// What the colour panel shows and changes: a look with its strength, and one number for each slider.
import {
  isFiniteNumber,
  type JsonObject,
  textOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import { nativeImageActionSettingsDefinition } from '../../../../config/contracts/media/image-action-settings.ts';
import { projectSettingControls } from '../../../../config/contracts/media/setting-controls.ts';

export type ColorMediaKind = 'image' | 'video';

export interface ColorSlider {
  key: string;
  label: string;
  min: number;
  max: number;
}

/**
 * Gives the sections and sliders their order, and also the keys that get a default of 0. Each key
 * must be declared as a control of the image action, or loading this module throws.
 */
const GROUPS: readonly (readonly [label: string, keys: readonly string[]])[] = [
  ['光线', ['exposure', 'brightness', 'contrast', 'highlights', 'shadows', 'whites', 'blacks']],
  ['色彩', ['temperature', 'tint', 'saturation', 'vibrance', 'hue']],
  ['细节', ['sharpen', 'clarity', 'dehaze', 'smooth', 'blur']],
  ['氛围', ['vignette', 'grain', 'bloom', 'glamour']],
];
const DECLARED = nativeImageActionSettingsDefinition('image.color-adjust')!.controls;

export const COLOR_SLIDER_GROUPS = GROUPS.map(([label, keys]) => ({
  label,
  sliders: keys.map((key): ColorSlider => {
    // A control that declares no limits runs from 0 to 100.
    const { label, minimum = 0, maximum = 100 } = DECLARED.find(({ id }) => id === key)!;
    return { key, label, min: minimum, max: maximum };
  }),
}));

const COLOR_DEFAULTS: JsonObject = Object.fromEntries(
  GROUPS.flatMap(([, keys]) => keys).map((key) => [key, 0]),
);

/** The looks that come along, by the names under which they are stored. */
export const BUILT_IN_LOOKS: readonly { value: string; label: string }[] = [
  { value: 'warm', label: '暖色' },
  { value: 'cool', label: '冷色' },
  { value: 'cinematic', label: '电影' },
  { value: 'soft', label: '柔和' },
  { value: 'vivid', label: '鲜艳' },
  { value: 'film', label: '胶片' },
  { value: 'bw', label: '黑白' },
];
/** Names of earlier nodes. */
const KNOWN_LOOKS: ReadonlyMap<string, string> = new Map([['04_natural_slide.cube', 'film']]);
/**
 * These two are stored as `colorStyle`, any other chosen look as `lutName`. So `warm` chosen by
 * hand lands in `lutName`, while the default for pictures uses `colorStyle`; both show as `warm`.
 */
const STYLES = ['cool', 'cinematic'];
/**
 * Spread over settings, the undefined values overwrite the former look, and `withoutAbsent` then
 * drops the keys.
 */
const NO_LOOK = {
  colorStyle: undefined,
  lutName: undefined,
  lutData: undefined,
  lutAssetId: undefined,
  lutAssetSha256: undefined,
};
const FULL_STRENGTH = 100;

/** What the panel shows and what is applied. */
export function effectiveColorSettings(kind: ColorMediaKind, stored: JsonObject): JsonObject {
  // A strength of 0 marks a picture whose look was removed on purpose, so it must not turn warm
  // again.
  const isPlainPicture =
    kind === 'image' && !stored.lutName && !stored.colorStyle && stored.lutIntensity !== 0;
  // The stored values come last and lose their absent fields first, or an undefined `exposure`
  // would wipe out the default 0.
  return withoutAbsent({
    ...COLOR_DEFAULTS,
    lutIntensity: FULL_STRENGTH,
    ...(isPlainPicture && { colorStyle: 'warm' }),
    ...withoutAbsent(stored),
  });
}

/** Without what the card keeps for its other tools. */
export const colorFieldsOf = (settings: JsonObject): JsonObject => projectSettingControls(DECLARED, settings);

/** The name of an imported file is a choice of its own. */
export function shownLook({ lutName, colorStyle, lutAssetId }: JsonObject): string {
  const name = textOf(lutName);
  // Leaves before the known names are tried, so an imported `04_Natural_Slide.cube` keeps its name
  // and isn't taken for `film`.
  if (lutAssetId) return name;
  const known = KNOWN_LOOKS.get((name || textOf(colorStyle)).toLowerCase());
  return known ?? (name || textOf(colorStyle));
}

/** Only the name of a file is left, and not its table. */
export function isLookMissing({ lutName, lutData, lutAssetId }: JsonObject): boolean {
  const name = textOf(lutName);
  if (!name || lutData || lutAssetId) return false;
  return !BUILT_IN_LOOKS.some(({ value }) => value === name) && !KNOWN_LOOKS.has(name.toLowerCase());
}

/**
 * Drops `lutData` with every change, even of a slider; the patch comes after it and has the last
 * word.
 */
export function withColorChange(effective: JsonObject, patch: JsonObject): JsonObject {
  return withoutAbsent({ ...effective, lutData: undefined, ...patch });
}

export function withLook(effective: JsonObject, look: string): JsonObject {
  const isStyle = STYLES.includes(look);
  const { lutIntensity: strength } = effective;
  // A strength of 40 carries over to the next look, while 0 or none becomes 100. The empty look
  // sets 0 whatever was kept.
  const kept = isFiniteNumber(strength) && strength > 0 ? strength : FULL_STRENGTH;
  return withColorChange(effective, {
    ...NO_LOOK,
    ...(isStyle && { colorStyle: look }),
    ...(!isStyle && look && { lutName: look }),
    lutIntensity: look ? kept : 0,
  });
}

export interface ImportedLut {
  lutName: string;
  lutAssetId: string;
  lutAssetSha256: string;
}

/**
 * The old look is cleared before the new fields are laid over it; the other way round, the import
 * would erase itself.
 */
export const withImportedLut = (stored: JsonObject, lut: ImportedLut): JsonObject =>
  withoutAbsent({ ...stored, ...NO_LOOK, ...lut, lutIntensity: FULL_STRENGTH });

/**
 * The zeros are written out and other tools' fields stay. The strength of 0 is what tells a
 * cleared picture from one never graded.
 */
export const withoutColors = (stored: JsonObject): JsonObject =>
  withoutAbsent({ ...stored, ...COLOR_DEFAULTS, ...NO_LOOK, lutIntensity: 0 });
