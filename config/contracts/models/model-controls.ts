// The one test of a single value against the control that declares it. A value passes as it is, or is refused: none is
// converted or brought onto the grid.
import { failure } from '../failure.ts';
import {
  isAbsentOr,
  isBoolean,
  isFiniteNumber,
  isNonBlank,
  isObject,
  type JsonObject,
} from '../json-values.ts';
import { isOnGrid } from '../values/number-grid.ts';
import { areRecords, isRecordId } from './registry/record-values.ts';

export type ControlValue = string | number | boolean;

export const isControlValue = (value: unknown): value is ControlValue =>
  ['string', 'number', 'boolean'].includes(typeof value);

/** By the ids of their controls; each has passed `controlValue`. */
export type ControlValues = Readonly<Record<string, ControlValue>>;

export interface ValueControl {
  readonly id: string;
  /** A type other than "number", "integer", "string" and "boolean" accepts the values of its choices. */
  readonly type: string;
  readonly minimum?: number;
  readonly maximum?: number;
  /** Counted from the minimum, or from 0 without one. */
  readonly step?: number;
  readonly choices?: readonly { readonly value: ControlValue; readonly label?: string }[];
}

/** One parameter of a model product. */
export interface ModelControl extends ValueControl {
  readonly label: string;
  readonly hidden?: boolean;
  readonly presentation?: 'primary' | 'advanced';
  /** The value 0 asks for a random one. */
  readonly randomizeOnZero?: true;
  /** A control of the configuration always has its default: nobody sets it. */
  readonly valueSource?: 'configuration' | 'selection';
  readonly widget?: 'slider' | 'select';
  readonly suggestedValues?: readonly number[];
  readonly default?: ControlValue;
  /** The name by which an agent asks for it. */
  readonly intentField?: string;
  readonly required?: boolean;
  /** The field of the canvas node that carries the value. */
  readonly nodeField?: string;
  readonly purpose?: string;
  readonly unit?: string;
}

export function controlValue(control: ValueControl, value: unknown): ControlValue {
  const refused = (reason: string) => failure(`MODEL_PARAMETER_${reason}_INVALID`, { field: control.id });
  if (!isOfType(control, value)) throw refused('TYPE');
  if (typeof value === 'number') {
    const { minimum = -Infinity, maximum = Infinity, step } = control;
    if (value < minimum || value > maximum) throw refused('RANGE');
    if (step !== undefined && !isOnGrid(value - (control.minimum ?? 0), step)) throw refused('GRID');
  }
  if (control.choices && !isChoice(control, value)) throw refused('CHOICE');
  return value;
}

function isOfType(control: ValueControl, value: unknown): value is ControlValue {
  if (control.type === 'number') return Number.isFinite(value);
  if (control.type === 'integer') return Number.isSafeInteger(value);
  if (control.type === 'string' || control.type === 'boolean') return typeof value === control.type;
  return isChoice(control, value);
}

const isChoice = ({ choices = [] }: ValueControl, value: unknown): boolean =>
  choices.some((choice) => choice.value === value);

/** Checks a list of definitions. The first rule that fails is told by its name. */
export function requireControls(
  value: unknown,
  report: (field: string) => Error,
): asserts value is readonly ModelControl[] {
  if (!Array.isArray(value)) throw report('controls');
  if (!areRecords(value)) throw report('controls.id');
  for (const control of value) {
    const broken = CONTROL_RULES.find(([, holds]) => !holds(control));
    if (broken) throw report(`control.${broken[0]}`);
  }
}

const isNumeric = ({ type }: JsonObject): boolean => type === 'number' || type === 'integer';

const WIDGETS: readonly unknown[] = [undefined, 'slider', 'select'];
const PRESENTATIONS: readonly unknown[] = [undefined, 'primary', 'advanced'];
const VALUE_SOURCES: readonly unknown[] = [undefined, 'configuration', 'selection'];

/** In the order in which they are asked: what a rule reads, those above it have checked. */
const CONTROL_RULES: readonly (readonly [field: string, holds: (control: JsonObject) => boolean])[] = [
  ['type', ({ type }) => isRecordId(type)],
  ['label', ({ label }) => isNonBlank(label)],
  ['minimum', ({ minimum }) => isAbsentOr(minimum, isFiniteNumber)],
  [
    'maximum',
    ({ minimum, maximum }) =>
      isAbsentOr(maximum, isFiniteNumber) && !(Number(maximum ?? Infinity) < Number(minimum ?? -Infinity)),
  ],
  ['step', ({ step }) => step === undefined || (isFiniteNumber(step) && step > 0)],
  ['hidden', ({ hidden }) => isAbsentOr(hidden, isBoolean)],
  ['presentation', ({ presentation }) => PRESENTATIONS.includes(presentation)],
  ['randomizeOnZero', (control) => control.randomizeOnZero === undefined || canRandomize(control)],
  ['valueSource', ({ valueSource }) => VALUE_SOURCES.includes(valueSource)],
  ['configurationDefault', (control) => !isConfigured(control) || control.default !== undefined],
  [
    'widget',
    (control) => WIDGETS.includes(control.widget) && (control.widget !== 'slider' || hasWholeScale(control)),
  ],
  [
    'integerSliderGrid',
    ({ widget, type, minimum, step }) =>
      widget !== 'slider' ||
      type !== 'integer' ||
      (Number.isSafeInteger(minimum) && Number.isSafeInteger(step)),
  ],
  [
    'sliderDefaultGrid',
    (control) =>
      control.widget !== 'slider' ||
      isOnGrid(Number(control.default) - Number(control.minimum), Number(control.step)),
  ],
  [
    'suggestedValues',
    (control) =>
      (control.widget !== 'select' && control.suggestedValues === undefined) || suggestsValues(control),
  ],
  ['default', (control) => control.default === undefined || isDefault(control, control.default)],
  ['choices', ({ choices }) => choices === undefined || isChoiceList(choices)],
  [
    'defaultChoice',
    (control) =>
      control.choices === undefined ||
      control.default === undefined ||
      isChoice(control as unknown as ValueControl, control.default),
  ],
  [
    'intentField',
    (control) =>
      control.intentField === undefined || (isRecordId(control.intentField) && !isConfigured(control)),
  ],
  ['required', ({ required }) => isAbsentOr(required, isBoolean)],
  ['nodeField', ({ nodeField }) => isAbsentOr(nodeField, isRecordId)],
];

const isConfigured = ({ valueSource }: JsonObject): boolean => valueSource === 'configuration';

function canRandomize(control: JsonObject): boolean {
  const { minimum, maximum, step } = control;
  return (
    control.randomizeOnZero === true &&
    control.type === 'integer' &&
    !isConfigured(control) &&
    (minimum === undefined || minimum === 0) &&
    (maximum === undefined || (Number.isSafeInteger(maximum) && Number(maximum) > 0)) &&
    (step === undefined || Number.isSafeInteger(step))
  );
}

function hasWholeScale(control: JsonObject): boolean {
  const scale = [control.minimum, control.maximum, control.step, control.default];
  return isNumeric(control) && scale.every(isFiniteNumber) && control.choices === undefined;
}

function suggestsValues(control: JsonObject): boolean {
  const { suggestedValues: values, step } = control;
  if (!isNumeric(control) || !Array.isArray(values) || values.length < 1 || values.length > 128) return false;
  const origin = Number(control.minimum ?? 0);
  return (
    new Set(values).size === values.length &&
    values.every(
      (value: unknown) =>
        isDefault(control, value) && (step === undefined || isOnGrid(Number(value) - origin, Number(step))),
    )
  );
}

/** Within the range: only a slider must also begin on its grid. Other types are held to their choices. */
function isDefault(control: JsonObject, value: unknown): boolean {
  const { type, minimum = -Infinity, maximum = Infinity } = control;
  if (type === 'boolean' || type === 'string') return typeof value === type;
  if (!isNumeric(control)) return true;
  const isOfType = type === 'integer' ? Number.isSafeInteger(value) : isFiniteNumber(value);
  return isOfType && Number(value) >= Number(minimum) && Number(value) <= Number(maximum);
}

const isChoiceList = (choices: unknown): boolean =>
  Array.isArray(choices) &&
  choices.length > 0 &&
  choices.every(
    (choice) =>
      isObject(choice) &&
      typeof choice.label === 'string' &&
      ['string', 'number', 'boolean'].includes(typeof choice.value),
  );
