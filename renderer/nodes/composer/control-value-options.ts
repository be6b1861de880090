// What a field of a model's own setting shows and offers.
import type { FailureValues } from '../../../config/contracts/failure.ts';
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import {
  type ControlValue,
  type ModelControl,
  takesValue,
} from '../../../config/contracts/models/model-controls.ts';

export interface ControlOption {
  /** Absent: the setting is left to the workflow. */
  readonly value?: ControlValue;
  readonly label: string;
  readonly values?: FailureValues;
  readonly disabled?: boolean;
}

/** Who decides on a setting without a value, and how its fields say so. */
export const LEFT_TO = {
  workflow: { choice: '未指定', number: '工作流默认' },
  model: { choice: '模型默认', number: '由模型决定' },
} as const;
export type Decider = keyof typeof LEFT_TO;

/** Nobody changes what the model's configuration sets. */
export const isFixed = ({ valueSource }: ModelControl): boolean => valueSource === 'configuration';

export const shownValue = (
  control: ModelControl,
  stored: ControlValue | undefined,
): ControlValue | undefined => (isFixed(control) ? control.default : (stored ?? control.default));

/** A list of the suggested numbers. One that was chosen before they changed stays in it. */
export function suggestedOptions(control: ModelControl, shown: ControlValue | undefined): ControlOption[] {
  const { suggestedValues = [], unit = '' } = control;
  const notSet = { label: LEFT_TO.workflow.choice };
  const options = suggestedValues.map((value) => ({ value, label: `${value}${unit}` }));
  if (!isFiniteNumber(shown) || suggestedValues.includes(shown)) return [notSet, ...options];
  const isAccepted = takesValue(control, shown);
  const label = isAccepted ? '{value}（已保存）' : '{value}（已保存，当前不可用）';
  return [notSet, ...options, { value: shown, label, values: { value: shown }, disabled: !isAccepted }];
}

export const choiceOptions = ({ choices = [] }: ModelControl, decider: Decider): ControlOption[] => [
  { label: LEFT_TO[decider].choice },
  ...choices,
];
