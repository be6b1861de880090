// The one test of a single value against the control that declares it. A value passes as it is, or is refused: none is
// converted or brought onto the grid.
import { failure } from '../failure.ts';
import { isOnGrid } from '../values/number-grid.ts';

export type ControlValue = string | number | boolean;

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
