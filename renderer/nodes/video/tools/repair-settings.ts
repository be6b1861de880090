// The two ways in which a part of a film is repaired name their selection differently.
import { isFiniteNumber, type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';

const SIDES = ['X', 'Y', 'Width', 'Height'] as const;
const USUAL = { X: 10, Y: 70, Width: 80, Height: 20 };

export type EraseMode = 'inpaint' | 'subtitle' | 'region' | 'track';

export const eraseModeOf = ({ eraseMode }: JsonObject): EraseMode =>
  eraseMode === 'inpaint' || eraseMode === 'subtitle' || eraseMode === 'region' ? eraseMode : 'track';

export const isModelRepair = (settings: JsonObject): boolean =>
  settings.repairEngine === 'model' && eraseModeOf(settings) === 'inpaint';

/** As the handles on a picture know it. */
export function repairSelection(settings: JsonObject): JsonObject {
  if (isModelRepair(settings) && settings.annotationSelection) return objectOf(settings.annotationSelection);
  const side = (name: (typeof SIDES)[number]) => {
    const value = settings[`eraseRegion${name}`];
    return isFiniteNumber(value) ? value : USUAL[name];
  };
  return Object.fromEntries(SIDES.map((name) => [`crop${name}`, side(name)]));
}

export function withRepairSelection(settings: JsonObject, selection: JsonObject): JsonObject {
  if (isModelRepair(settings)) return { ...settings, annotationSelection: selection };
  const region = SIDES.map((name) => [`eraseRegion${name}`, selection[`crop${name}`]]);
  return { ...settings, ...Object.fromEntries(region) };
}

/** Only what belongs to the chosen way. The place was marked on the picture at `annotationAtSec`. */
export function appliedRepair(settings: JsonObject, annotationAtSec: number): JsonObject {
  const eraseMode = eraseModeOf(settings);
  const { eraseStartTime, eraseEndTime, prompt, annotationTrackingMode = 'static' } = settings;
  const hasTimes = isFiniteNumber(eraseStartTime) && isFiniteNumber(eraseEndTime);
  const time = hasTimes && eraseMode !== 'track' ? { eraseStartTime, eraseEndTime } : {};
  if (isModelRepair(settings)) {
    const model = { repairEngine: 'model', prompt, annotationSelection: repairSelection(settings) };
    // An object can only be followed from within the part that is repaired: otherwise from where that begins.
    const isOutside =
      hasTimes && !(annotationAtSec >= Number(eraseStartTime) && annotationAtSec < Number(eraseEndTime));
    const moment = annotationTrackingMode === 'sam3' && isOutside ? {} : { annotationAtSec };
    return { eraseMode, ...time, ...model, annotationTrackingMode, ...moment };
  }
  const region = withRepairSelection({}, repairSelection(settings));
  return { eraseMode, ...time, ...(eraseMode !== 'track' && region) };
}
