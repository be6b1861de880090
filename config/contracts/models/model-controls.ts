// What a model lets one set, whoever declares it: the record, and the one test of a single value against it. A value passes
// as it is, or is refused: none is converted or brought onto the grid.
import { failure } from '../failure.ts';
import { isBoolean, isFiniteNumber, isNonBlank, isText, type JsonObject } from '../json-values.ts';
import * as s from '../schema.ts';
import { isOnGrid } from '../values/number-grid.ts';
import { areRecords, RECORD_ID } from './registry/record-values.ts';

export const CONTROL_VALUE = s.either(s.text, s.either(s.number, s.flag));
const WORDS = s.optional(s.anything as s.Schema<string>);

/** In the order in which a declaration is checked. */
const MEMBERS = {
  id: RECORD_ID,
  /** A type other than "number", "integer", "string" and "boolean" accepts the values of its choices. */
  type: RECORD_ID,
  label: s.where(s.text, isNonBlank),
  minimum: s.optional(s.number),
  maximum: s.optional(s.number),
  /** Counted from the minimum, or from 0 without one. */
  step: s.optional(s.where(s.number, (step) => step > 0)),
  hidden: s.optional(s.flag),
  presentation: s.optional(s.oneOf('primary', 'advanced')),
  /** The value 0 asks for a random one. */
  randomizeOnZero: s.optional(s.oneOf(true)),
  /** A control of the configuration always has its default: nobody sets it. */
  valueSource: s.optional(s.oneOf('configuration', 'selection')),
  widget: s.optional(s.oneOf('slider', 'select')),
  suggestedValues: s.optional(s.list(s.number, 1, 128)),
  /** Its rule follows from the type. */
  default: s.optional(s.anything as s.Schema<s.Of<typeof CONTROL_VALUE>>),
  choices: s.optional(s.list(s.record({ value: CONTROL_VALUE, label: s.text }), 1)),
  /** The name by which an agent asks for it. */
  intentField: s.optional(RECORD_ID),
  required: s.optional(s.flag),
  /** The field of the canvas node that carries the value. */
  nodeField: s.optional(RECORD_ID),
  purpose: WORDS,
  unit: WORDS,
  maxLength: s.optional(s.count),
  /** A regular expression for texts. */
  pattern: s.optional(s.where(s.text, isPattern)),
  /** The control counts only while the switch of that id has this value. */
  when: s.optional(s.record({ key: s.text, value: s.flag })),
};

export type ModelControl = s.RecordOf<typeof MEMBERS>;
export type ControlValue = s.Of<typeof CONTROL_VALUE>;

/** By the ids of their controls; each has passed `controlValue`. */
export type ControlValues = Readonly<Record<string, ControlValue>>;

/** What the test of a value asks for. */
export interface ValueControl
  extends Pick<ModelControl, 'id' | 'type' | 'minimum' | 'maximum' | 'step' | 'maxLength' | 'pattern'> {
  readonly choices?: readonly { readonly value: ControlValue; readonly label?: string }[];
}

export const isControlValue = (value: unknown): value is ControlValue => s.holds(CONTROL_VALUE, value);

const TYPES = new Map<unknown, (value: unknown) => boolean>([
  ['number', isFiniteNumber],
  ['integer', Number.isSafeInteger],
  ['string', isText],
  ['boolean', isBoolean],
]);

export function controlValue(control: ValueControl, value: unknown): ControlValue {
  const refused = (reason: string) => failure(`MODEL_PARAMETER_${reason}_INVALID`, { field: control.id });
  const isOfType = TYPES.get(control.type) ?? ((given: unknown) => isChoice(control, given));
  if (!isOfType(value)) throw refused('TYPE');
  if (typeof value === 'number') {
    const { minimum = -Infinity, maximum = Infinity, step } = control;
    if (value < minimum || value > maximum) throw refused('RANGE');
    if (step !== undefined && !isOnGrid(value - (control.minimum ?? 0), step)) throw refused('GRID');
  }
  if (typeof value === 'string') {
    const { maxLength = Infinity, pattern } = control;
    if (value.length > maxLength || (pattern && !new RegExp(pattern).test(value))) throw refused('TEXT');
  }
  if (control.choices && !isChoice(control, value)) throw refused('CHOICE');
  return value as ControlValue;
}

export function takesValue(control: ValueControl, value: unknown): value is ControlValue {
  try {
    controlValue(control, value);
    return true;
  } catch {
    return false;
  }
}

const isChoice = ({ choices = [] }: Pick<ValueControl, 'choices'>, value: unknown): boolean =>
  choices.some((choice) => choice.value === value);

/** Checks a list of definitions. The first rule that fails is told by its name. */
export function requireControls(
  value: unknown,
  report: (field: string) => Error,
): asserts value is readonly ModelControl[] {
  if (!Array.isArray(value)) throw report('controls');
  if (!areRecords(value)) throw report('controls.id');
  for (const control of value) {
    const broken = RULES.find(([, holds]) => !holds(control as unknown as ModelControl));
    if (broken) throw report(`control.${broken[0]}`);
  }
}

type Rule = readonly [field: string, holds: (control: ModelControl) => boolean];

/** How a member has to fit the others. Those that stand before it in the record are sound by then. */
const JOINT_RULES: Partial<Record<keyof ModelControl, readonly Rule[]>> = {
  maximum: [['maximum', ({ minimum = -Infinity, maximum = Infinity }) => maximum >= minimum]],
  randomizeOnZero: [['randomizeOnZero', (control) => !control.randomizeOnZero || canRandomize(control)]],
  valueSource: [
    ['configurationDefault', (control) => !isConfigured(control) || control.default !== undefined],
  ],
  widget: [
    ['widget', (control) => control.widget !== 'slider' || hasWholeScale(control)],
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
  ],
  suggestedValues: [
    [
      'suggestedValues',
      (control) =>
        (control.widget !== 'select' && control.suggestedValues === undefined) || suggestsValues(control),
    ],
  ],
  default: [['default', (control) => control.default === undefined || isDefault(control, control.default)]],
  choices: [
    [
      'defaultChoice',
      (control) =>
        control.choices === undefined || control.default === undefined || isChoice(control, control.default),
    ],
  ],
  intentField: [['intentField', (control) => control.intentField === undefined || !isConfigured(control)]],
};

const RULES: readonly Rule[] = Object.entries(MEMBERS).flatMap(([name, schema]): Rule[] => [
  [name, (control) => schema.test((control as JsonObject)[name])],
  ...(JOINT_RULES[name as keyof ModelControl] ?? []),
]);

function isPattern(pattern: string): boolean {
  try {
    return Boolean(new RegExp(pattern));
  } catch {
    return false;
  }
}

const isNumeric = ({ type }: ModelControl): boolean => type === 'number' || type === 'integer';
const isConfigured = ({ valueSource }: ModelControl): boolean => valueSource === 'configuration';

function canRandomize(control: ModelControl): boolean {
  const { type, minimum = 0, maximum = 1, step = 1 } = control;
  return (
    type === 'integer' &&
    !isConfigured(control) &&
    minimum === 0 &&
    Number.isSafeInteger(maximum) &&
    maximum > 0 &&
    Number.isSafeInteger(step)
  );
}

function hasWholeScale(control: ModelControl): boolean {
  const scale = [control.minimum, control.maximum, control.step, control.default];
  return isNumeric(control) && scale.every(isFiniteNumber) && control.choices === undefined;
}

function suggestsValues(control: ModelControl): boolean {
  const { suggestedValues: values, minimum = 0, step } = control;
  return (
    isNumeric(control) &&
    values !== undefined &&
    new Set(values).size === values.length &&
    values.every(
      (value) => isDefault(control, value) && (step === undefined || isOnGrid(value - minimum, step)),
    )
  );
}

/** Within the range: only a slider must also begin on its grid. Other types are held to their choices. */
function isDefault({ type, minimum = -Infinity, maximum = Infinity }: ModelControl, value: unknown): boolean {
  const isOfType = TYPES.get(type);
  if (!isOfType) return true;
  return isOfType(value) && (typeof value !== 'number' || (value >= minimum && value <= maximum));
}
