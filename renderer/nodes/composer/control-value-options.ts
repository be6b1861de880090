// What a field of a model's own setting shows and offers.
import type { FailureValues } from '../../../config/contracts/failure.ts';
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import {
  type ControlValue,
  controlValue,
  type ModelControl,
} from '../../../config/contracts/models/model-controls.ts';

export interface ControlOption {
  /** Absent: the setting is left to the workflow. */
  readonly value?: ControlValue;
  readonly label: string;
  readonly values?: FailureValues;
  readonly disabled?: boolean;
}

const NOT_SET: ControlOption = { label: '未指定' };

/** Nobody changes what the model's configuration sets. */
export const isFixed = ({ valueSource }: ModelControl): boolean => valueSource === 'configuration';

export const shownValue = (
  control: ModelControl,
  stored: ControlValue | undefined,
): ControlValue | undefined => (isFixed(control) ? control.default : (stored ?? control.default));

/** A list of the suggested numbers. One that was chosen before they changed stays in it. */
export function suggestedOptions(control: ModelControl, shown: ControlValue | undefined): ControlOption[] {
  const { suggestedValues = [], unit = '' } = control;
  const options = suggestedValues.map((value) => ({ value, label: `${value}${unit}` }));
  if (!isFiniteNumber(shown) || suggestedValues.includes(shown)) return [NOT_SET, ...options];
  const isAccepted = accepts(control, shown);
  const label = isAccepted ? '{value}（已保存）' : '{value}（已保存，当前不可用）';
  return [NOT_SET, ...options, { value: shown, label, values: { value: shown }, disabled: !isAccepted }];
}

export function choiceOptions({ choices = [] }: ModelControl): ControlOption[] {
  return [NOT_SET, ...choices.map(({ value, label }) => ({ value, label: label ?? String(value) }))];
}

function accepts(control: ModelControl, value: ControlValue): boolean {
  try {
    controlValue(control, value);
    return true;
  } catch {
    return false;
  }
}
