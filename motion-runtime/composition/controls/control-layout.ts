// Turns what a composition draws in a panel into a form that the workspace can show without running any of it.
import type { ProControlField, ProControlNode } from '../../../config/contracts/motion/pro-controls.ts';
import type { ParameterSetting } from '../instances/component-definition.ts';
import type { ControlInstance } from './command-context.ts';
import { FIELD_SLOT } from './control-panel.ts';
import { validateControlValue } from './control-value.ts';

/**
 * Counts hidden, skipped and blank nodes too, but not what is inside a field or a button, as those
 * aren't entered.
 */
const MAX_NODES = 1000;
const MAX_LABEL_LENGTH = 300;
const MAX_JSON_LENGTH = 16_000;
/**
 * A `summary` is left out because its text has already become the label of its group.
 */
const SKIPPED = ['script', 'style', 'summary'];

export const labelOf = (text: string | null | undefined, fallback: string): string =>
  (text?.replace(/\s+/g, ' ').trim() || fallback).slice(0, MAX_LABEL_LENGTH);

/** The buttons that it meets are added to `buttons`, to be pressed later. */
export function scanControlLayout(
  panel: Element,
  fields: readonly ProControlField[],
  buttons: HTMLButtonElement[],
): ProControlNode[] {
  // One count for all levels of the recursion, so the limit holds for the whole panel.
  let nodes = 0;

  // The list is flat but for groups: a plain `div` gives no node of its own, and what it holds
  // takes its place.
  function scan(parent: Element): ProControlNode[] {
    return [...parent.childNodes].flatMap((node) => {
      nodes += 1;
      if (nodes > MAX_NODES) throw new Error('动效自定义控件的布局过大。');
      if (node instanceof Text) {
        return node.data.trim() === '' ? [] : [{ type: 'text', label: labelOf(node.data, '') }];
      }
      // Comments and elements that aren't HTML, such as SVG, are dropped with all that they hold.
      return node instanceof HTMLElement && !isHidden(node) ? scanElement(node) : [];
    });
  }

  function scanElement(element: HTMLElement): ProControlNode[] {
    const slot = element.getAttribute(FIELD_SLOT);
    if (slot !== null) {
      // The slot is the field's place in `fields`, so that list must come from the same drawing as
      // the panel.
      const field = fields[Number(slot)];
      return field ? [{ type: 'field', field }] : [];
    }
    if (element instanceof HTMLButtonElement) {
      // The id is the button's place in `buttons`. A disabled one takes a number as well, so the
      // third button met has id 2 whatever the state of the others.
      const id = buttons.push(element) - 1;
      const label = labelOf(element.getAttribute('aria-label') || element.textContent, '执行');
      return [{ type: 'button', id, label, disabled: element.disabled }];
    }
    if (element instanceof HTMLDetailsElement) {
      // Looks at direct children only, or a group without a summary could take the label of a
      // group inside it.
      const summary = [...element.children].find(({ localName }) => localName === 'summary');
      const label = labelOf(summary?.textContent, '参数');
      return [{ type: 'group', label, open: element.open, children: scan(element) }];
    }
    return SKIPPED.includes(element.localName) ? [] : scan(element);
  }

  return scan(panel);
}

/**
 * The style is asked too, as a style sheet can hide what has no `hidden` attribute. Children of a
 * hidden element needn't be tested, because the scan never reaches them.
 */
const isHidden = (element: HTMLElement): boolean =>
  Boolean(element.hidden) || getComputedStyle(element).display === 'none';

export interface FieldDescriptor {
  instance: ControlInstance;
  parameter: string;
  setting: ParameterSetting;
  kind: ProControlField['kind'];
}

/**
 * A kind that isn't listed, such as `geometry` or `table`, is edited as JSON text.
 */
const KINDS: Readonly<Record<string, ProControlField['kind']>> = {
  number: 'number',
  text: 'text',
  boolean: 'boolean',
  color: 'color',
  select: 'select',
  enum: 'select',
};

export const fieldKind = ({ kind }: ParameterSetting): ProControlField['kind'] =>
  Object.hasOwn(KINDS, kind) ? KINDS[kind]! : 'json';

export function controlField(
  { instance, parameter, setting, kind }: FieldDescriptor,
  id: number,
  label: string | undefined,
  readOnly: boolean,
): ProControlField {
  // Sampled at the component's own time, so a parameter with keyframes shows its value of that
  // moment.
  const current = instance.sample(parameter, instance.time);
  // An undefined value becomes `null`, since `JSON.stringify` gives no text for undefined. The
  // other kinds are checked, and a value that doesn't fit throws here.
  const value =
    kind === 'json' ? JSON.stringify(current ?? null) : validateControlValue(setting, current, parameter);
  const { min, max, step, options } = setting;
  // A text of 16,001 characters is cut to 16,000 below and its field can't be edited.
  const isWhole = typeof value !== 'string' || value.length <= MAX_JSON_LENGTH;
  return {
    id,
    instance: instance.id,
    parameter,
    label: labelOf(label || setting.label, parameter),
    kind,
    value:
      kind === 'number' || kind === 'boolean'
        ? (value as number | boolean)
        : String(value).slice(0, MAX_JSON_LENGTH),
    // Half of a long value must not come back as all of it.
    readOnly: readOnly || !isWhole || instance.readOnly.includes(parameter),
    ...(Number.isFinite(min) && { min }),
    ...(Number.isFinite(max) && { max }),
    ...(Number.isFinite(step) && { step }),
    ...(kind === 'select' && {
      options: (options ?? []).map((option) => ({
        label: labelOf(option.label, String(option.value)),
        value: String(option.value),
      })),
    }),
  };
}

/** The value of a field, as its parameter has it. */
export function fieldValue({ kind, options = [] }: ParameterSetting, given: unknown): unknown {
  // The form holds choices as text, so '2' finds the option 2 and the number is returned. An
  // unknown choice is passed on as given. Text that isn't JSON throws in `JSON.parse`.
  const shown = fieldKind({ kind });
  if (shown === 'select') return options.find(({ value }) => String(value) === given)?.value ?? given;
  return shown === 'json' ? JSON.parse(String(given)) : given;
}
