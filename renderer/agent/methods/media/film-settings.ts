// What can be changed of a film while it is put to its user: its prompt and the settings of its model.
import {
  isBoolean,
  isFiniteNumber,
  isNonEmptyText,
  type JsonObject,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import {
  isControlValue,
  type ModelControl,
  takesValue,
} from '../../../../config/contracts/models/model-controls.ts';
import { isSelectable } from '../../../../config/contracts/models/parameter-intent.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import type { Translate } from '../../../i18n/translate.ts';
import type { ParamHint, QuestionSetting, SettingEdits } from '../../controller/question-settings.ts';
import type { ConfirmedCard } from './generation-confirmation.ts';

const PROMPT = 'prompt';
/**
 * Controls for these fields are left out of the settings, since the prompt is added once from the
 * card's own data.
 */
const WORDS: readonly unknown[] = [PROMPT, 'text'];
/** More is no question any more: the card has them all. */
const MOST = 12;
const SWITCH = [
  [true, '开'],
  [false, '关'],
] as const;

type Choice = readonly [value: unknown, label: string];

/**
 * Used in both directions: filmSettings shows the labels, and paramsWithSettings looks the value
 * up by label. Both need the same translation, or an answer no longer finds its value.
 */
const choicesOf = (control: ModelControl, t: Translate): Choice[] => {
  const { type, choices, suggestedValues, unit = '' } = control;
  if (type === 'boolean') return SWITCH.map(([value, label]) => [value, t(label)]);
  if (choices) return choices.map(({ value, label }) => [value, t(label) || String(value)]);
  // An empty list of suggested values counts as given; only a missing one leads to the steps.
  return (suggestedValues ?? fewValues(control)).map((value) => [value, `${value}${t(unit)}`]);
};

/** A service may make only films of 5 and of 10 seconds. */
function fewValues({ minimum, maximum, step }: ModelControl): number[] {
  // Steps of 1 or less are left to a slider or to text. This also keeps a step of zero out of the
  // division below.
  if (minimum === undefined || maximum === undefined || step === undefined || step <= 1) return [];
  // From 5 to 10 by 5 gives floor(5 / 5) + 1 = 2, so 5 and 10. A maximum off the grid is not
  // reached: 5 to 12 by 5 gives the same two.
  const count = Math.floor((maximum - minimum) / step) + 1;
  return count <= MOST ? Array.from({ length: count }, (_, at) => minimum + at * step) : [];
}

/** A slider has whole steps between whole numbers, and tenths between others. */
function hintOf({ type, minimum: min, maximum: max, step }: ModelControl): ParamHint {
  if (type === 'string' || min === undefined || max === undefined) return { type: 'string' };
  // For 1 to 10 a step of 1 fits; for 0.5 to 2 it has to be 0.1. From 0 to 1 by 0.1 becomes text,
  // since both ends are whole and a slider would only reach them.
  const fits = step === undefined || step === ([min, max].every(Number.isInteger) ? 1 : 0.1);
  return fits && max - min <= 100 ? { type: 'range', min, max } : { type: 'string' };
}

/**
 * Conditions are tested against the card's present values, so a control that depends on loop isn't
 * offered by switching loop on in the same answer. The cut comes last, so that controls left out
 * take no place.
 */
const offered = ({ configuration: { controls, value } }: ConfirmedCard): ModelControl[] =>
  controls
    .filter(
      (control) =>
        isSelectable(control) && !control.hidden && !WORDS.includes(control.nodeField ?? control.id),
    )
    .filter(({ when, id }) => (!when || value[when.key] === when.value) && isControlValue(value[id]))
    .slice(0, MOST);

export function filmSettings(card: ConfirmedCard, t: Translate): QuestionSetting[] {
  const { value } = card.configuration;
  const settings = offered(card).map((control): QuestionSetting => {
    const choices = choicesOf(control, t);
    const given = value[control.id];
    const label = t(control.label);
    // Compared strictly: a stored 6 among 5 and 10 finds nothing and is shown as text or a slider.
    const chosen = choices.find(([each]) => each === given);
    const values = choices.map(([, name]) => name);
    // Labels must differ, because an answer carries the label and the first match would win.
    const isChoice = chosen && new Set(values).size === values.length;
    return isChoice
      ? { key: control.id, label, value: chosen[1], hint: { type: 'enum', values } }
      : { key: control.id, label, value: String(given), hint: hintOf(control) };
  });
  const prompt: QuestionSetting = {
    key: PROMPT,
    label: t('提示词'),
    value: textOf(dataOf(card.node).prompt),
    hint: { type: 'string', multiline: true },
  };
  const all = isNonEmptyText(prompt.value) ? [prompt, ...settings] : settings;
  // Answers name a setting by its label, so of two with the same label the first stays. The prompt
  // stands at the front and wins over a control.
  return all.filter(({ label }, index) => all.findIndex((each) => each.label === label) === index);
}

/** As the call has to say it. Nothing where the model doesn't take one of them. */
export function paramsWithSettings(
  params: JsonObject,
  edits: SettingEdits,
  card: ConfirmedCard,
  t: Translate,
): JsonObject | undefined {
  const { [PROMPT]: prompt, ...others } = edits;
  // A copy, so the caller's parameters stay as they are even if a later edit is refused.
  const parameters: JsonObject = { ...(params.parameters as JsonObject) };
  for (const [key, text] of Object.entries(others)) {
    // Looked up among what is offered, so an edit for a hidden or unknown control ends the whole
    // call with undefined.
    const control = offered(card).find(({ id }) => id === key);
    const chosen = control && choicesOf(control, t).find(([, label]) => label === text);
    // A label gives its stored value, as 9:16 gives 9x16. Otherwise the present value decides the
    // type: "8" becomes 8 where the duration was 5.
    const value = chosen ? chosen[0] : isFiniteNumber(card.configuration.value[key]) ? Number(text) : text;
    // A boolean can only come from the switch labels, so it needs no further test. One refused
    // value drops all edits rather than passing on some.
    if (!control || !(isBoolean(value) || takesValue(control, value))) return undefined;
    parameters[key] = value;
  }
  const isChanged = Object.keys(others).length > 0;
  // Parameters are written only if a setting was edited, so a call without any doesn't gain an
  // empty object. An emptied prompt is still passed on, as only undefined means untouched.
  return { ...params, ...(prompt !== undefined && { prompt }), ...(isChanged && { parameters }) };
}
