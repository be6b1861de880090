// What an action declares about its settings. One declaration gives the strict check, what an editor keeps, and the
// schema that agents see, so that the three never differ.
import { isObject, type JsonObject } from '../json-values.ts';
import {
  type ControlValue,
  type ModelControl,
  takesValue,
  type ValueControl,
} from '../models/model-controls.ts';

export interface SettingControl extends ValueControl, Pick<ModelControl, 'label' | 'unit' | 'default'> {
  /** Further words for the schema of this setting. */
  readonly schema?: JsonObject;
  /** Names the rules that check the value in place of these. */
  readonly contract?: string;
  /** Side of the square in which the sections of a split are laid out. */
  readonly coordinateScale?: number;
}

export interface NativeActionDeclaration {
  readonly description: string;
  readonly controls: readonly SettingControl[];
  readonly settingsContract?: string;
  /** What must be given by itself, for each way in which the action can work. */
  readonly requiredByMode?: Readonly<Record<string, readonly string[]>>;
}

/** Throws the caller's error for the first field that is wrong. */
export type ReportField = (field: string) => Error;

export function normalizeSettingControls(
  controls: readonly SettingControl[],
  settings: unknown,
  report: ReportField,
): JsonObject {
  if (!isObject(settings)) throw report('settings');
  const foreign = Object.keys(settings).find((key) => !controls.some(({ id }) => id === key));
  if (foreign !== undefined) throw report(foreign);
  const normalized: [string, ControlValue][] = [];
  for (const control of controls) {
    const own = given(settings, control.id);
    const value = own === undefined ? control.default : own;
    if (value === undefined) continue;
    if (!takesValue(control, value)) throw report(control.id);
    normalized.push([control.id, value]);
  }
  return Object.fromEntries(normalized);
}

/** Keeps what is declared, as it is: editors carry fields of other tools. */
export function projectSettingControls(
  controls: readonly SettingControl[],
  settings: JsonObject,
): JsonObject {
  const declared = controls.filter(({ id }) => given(settings, id) !== undefined);
  return Object.fromEntries(declared.map(({ id }) => [id, settings[id]]));
}

export function settingControlsSchema({
  description,
  controls,
}: Pick<NativeActionDeclaration, 'description' | 'controls'>): JsonObject & { properties: JsonObject } {
  const properties = Object.fromEntries(controls.map((control) => [control.id, schemaOf(control)]));
  return { type: 'object', description, additionalProperties: false, properties };
}

/** Null is a value, and refused as one. */
const given = (settings: JsonObject, id: string): unknown =>
  Object.hasOwn(settings, id) ? settings[id] : undefined;

function schemaOf(control: SettingControl): JsonObject {
  const { type, choices, label, unit } = control;
  const types = new Set(choices?.map(({ value }) => typeof value));
  const schema: JsonObject =
    type === 'choice' ? { anyOf: Array.from(types, (each) => ({ type: each })) } : { type };
  for (const rule of ['minimum', 'maximum', 'default', 'maxLength', 'pattern'] as const) {
    if (control[rule] !== undefined) schema[rule] = control[rule];
  }
  if (choices) schema.enum = choices.map(({ value }) => value);
  return { ...schema, ...control.schema, description: unit ? `${label} (${unit})` : label };
}
