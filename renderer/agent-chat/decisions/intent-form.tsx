/*
 * Renders the editable parameters of a proposal and reports each edit upward as a key with its new
 * value. The editor lays out one row per parameter, the row chooses between a bare field and a
 * chip, and the chip opens that same field in a popover. The field then picks its control by the
 * parameter's kind. Values aren't kept here: the controls show `param.value`, so an edit becomes
 * visible once the caller passes updated params back. The one piece of local state is whether a
 * chip's popover is open.
 */
import { ChevronDown, type LucideIcon, Proportions, SlidersHorizontal } from 'lucide-react';
import { useId, useRef, useState } from 'react';
import type { ConfirmationParam, IntentEdits } from '../../agent/methods/canvas/canvas-intents.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Popover } from '../../ui/surfaces/popover.tsx';
import {
  ParamEnumOptions,
  ParamSelectPopover,
  ParamSlider,
  ParamSwitch,
  uiId,
} from '../parts/param-field.tsx';
import './intent-form.css';

/**
 * Looked up by parameter key, not by kind. A key without an entry gets the sliders icon in the
 * chip.
 */
const ICONS: Readonly<Record<string, LucideIcon>> = { aspectRatio: Proportions };

type Change = (key: string, value: IntentEdits[string]) => void;

export interface ConfirmationParamEditorProps {
  params: readonly ConfirmationParam[];
  onChange: Change;
  disabled?: boolean;
}

/** What can still be chosen of something that was proposed. */
export function ConfirmationParamEditor({
  params,
  onChange,
  disabled = false,
}: ConfirmationParamEditorProps) {
  // An empty list yields `false`, which React renders as nothing, so no empty wrapper stays in the
  // layout.
  return (
    params.length > 0 && (
      <div className="intent-form">
        {params.map((param) => (
          <ParamRow key={param.key} {...{ param, onChange, disabled }} />
        ))}
      </div>
    )
  );
}

interface ParamProps {
  param: ConfirmationParam;
  disabled: boolean;
  onChange: Change;
}

function ParamRow({ param, disabled, onChange }: ParamProps) {
  const t = useTranslate();
  const id = useId();
  const { key, kind, label, presentation = 'field' } = param;
  const own = { param, disabled, onChange };
  // The others name themselves.
  const isTied = presentation === 'field' && kind !== 'enum' && kind !== 'boolean';
  // `htmlFor` needs a control that carries the same id. Text, multiline and number fields pass
  // `id` on to their control; enum and boolean fields and chips don't, so their name is a plain
  // span.
  return (
    <div
      className="intent-field"
      data-param-key={key}
      data-param-kind={kind}
      data-presentation={presentation}
    >
      {isTied ? <label htmlFor={id}>{t(label)}</label> : <span>{t(label)}</span>}
      {presentation === 'chip' ? (
        <ConfirmationParamChip {...own} />
      ) : (
        <ConfirmationParamField {...own} id={id} />
      )}
    </div>
  );
}

export function ConfirmationParamField({ param, disabled, onChange, id }: ParamProps & { id?: string }) {
  const t = useTranslate();
  const { key, label } = param;
  // Inside a chip's popover no `id` is given, so it is undefined here and React leaves the
  // attribute out.
  const shared = { id, disabled, 'data-action-ui-id': uiId(key) };
  if (param.kind === 'text') {
    const { value } = param;
    return (
      <input
        {...shared}
        className="ui-input"
        type="text"
        value={value}
        onChange={({ target }) => onChange(key, target.value)}
      />
    );
  }
  if (param.kind === 'multiline') {
    const { value } = param;
    return (
      <textarea
        {...shared}
        className="ui-input ui-textarea"
        rows={3}
        value={value}
        onChange={({ target }) => onChange(key, target.value)}
      />
    );
  }
  if (param.kind === 'enum') {
    const { value, options, appearance } = param;
    // Splits the options into an ordered list of values and a lookup from value to label. For
    // example, options a/A and b/B give values [a, b] and labels {a: A, b: B}. Values therefore
    // have to be unique, since a repeated one would keep just its last label.
    const choices = {
      paramKey: key,
      values: options.map((option) => option.value),
      labels: Object.fromEntries(options.map((option) => [option.value, option.label])),
      value,
      disabled,
      onChange: (chosen: string) => onChange(key, chosen),
    };
    const name = t('{label}可选值', { label: t(label) });
    // Any other appearance, also a missing one, falls through to the options laid out in a row.
    if (appearance === 'popover') return <ParamSelectPopover {...choices} paramLabel={name} />;
    return (
      // biome-ignore lint/a11y/useSemanticElements: a fieldset can't stand in a row
      <div role="group" className="param-options" aria-label={name}>
        <ParamEnumOptions {...choices} />
      </div>
    );
  }
  if (param.kind === 'number') {
    // The suffix is added after formatting and only in this readout. A value of 0.5 with format
    // decimal2 and suffix "s" reads "0.50s" here, but "0.50" on a chip.
    const { min, max, step, value, suffix = '' } = param;
    return (
      <span className="param-field" data-action-ui-id={uiId(key)}>
        <ParamSlider
          {...{ id, min, max, step, value, disabled }}
          onValueChange={(next) => onChange(key, next)}
        />
        <output>{`${readOut(param)}${suffix}`}</output>
      </span>
    );
  }
  // The kinds above have all returned, so what is left is the on/off parameter. The visible word
  // follows the current value, not what a click would do.
  const { value, onLabel = '开', offLabel = '关' } = param;
  return (
    <span className="param-field" data-action-ui-id={uiId(key)}>
      <ParamSwitch
        checked={value}
        disabled={disabled}
        label={label}
        onCheckedChange={(next) => onChange(key, next)}
      >
        {t(value ? onLabel : offLabel)}
      </ParamSwitch>
    </span>
  );
}

/**
 * Gives the value as text for the slider and the chip. With decimal2 a number of 1.5 becomes
 * "1.50"; without it, "1.5". Other kinds are turned into a string as they are, so an enum reads as
 * its value rather than its option label.
 */
const readOut = (param: ConfirmationParam): string =>
  param.kind === 'number' && param.format === 'decimal2' ? param.value.toFixed(2) : String(param.value);

export function ConfirmationParamChip({ param, disabled, onChange }: ParamProps) {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  const chip = useRef<HTMLButtonElement>(null);
  const { key, label, hint } = param;
  const name = t(label);
  // The popover reuses the ordinary field. An enum is switched to inline appearance there, so its
  // options show at once instead of behind a second popover.
  return (
    <>
      <button
        ref={chip}
        type="button"
        className="param-chip"
        title={name}
        aria-label={`${name}：${readOut(param)}`}
        aria-expanded={isOpen}
        aria-haspopup="dialog"
        disabled={disabled}
        data-action-ui-id={uiId(key)}
        onClick={() => setOpen(!isOpen)}
      >
        <Icon icon={ICONS[key] ?? SlidersHorizontal} size="menu" />
        {readOut(param)}
        <Icon icon={ChevronDown} size="menu" />
      </button>
      <Popover
        open={isOpen}
        onClose={() => setOpen(false)}
        anchor={chip}
        label={t('{label}设置', { label: name })}
        align="start"
      >
        <p className="param-head">
          <strong>{name}</strong>
          {hint && (
            <span role="img" aria-label={t('{label}说明', { label: name })} data-hover-label={t(hint)}>
              ?
            </span>
          )}
        </p>
        <ConfirmationParamField
          param={param.kind === 'enum' ? { ...param, appearance: 'inline' } : param}
          disabled={disabled}
          onChange={(changed, value) => {
            // The edit is reported before the popover closes. Choosing an enum option finishes the
            // edit, whereas text and sliders report many values in a row, and closing on the first
            // would cut them short.
            onChange(changed, value);
            if (param.kind === 'enum') setOpen(false);
          }}
        />
      </Popover>
    </>
  );
}
