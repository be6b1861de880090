/*
 * Renders the editor for one parameter whose value travels as a text, and picks text box, option
 * buttons, slider, switch or one editor per array element by asking paramControl. ParamField keeps
 * no value of its own: it draws what it is given and reports a change as a whole new text, so the
 * caller must pass that text back for the change to show. Numbers and booleans become texts on the
 * way out, and a changed element is folded back into the text of its array. The chip puts the same
 * field into a popover, whose open state also belongs to the caller.
 */
import { Check, ChevronDown, type LucideIcon } from 'lucide-react';
import { type CSSProperties, type ReactNode, useId, useRef, useState } from 'react';
import type { ParamHint } from '../../agent/controller/question-settings.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import { Popover } from '../../ui/surfaces/popover.tsx';
import './param-field.css';
import { filledShare, isLongParam, paramControl, withParamElement } from './param-values.ts';

/**
 * Option buttons append their value to this id, and array elements pass a key such as size[0],
 * which keeps their ids apart. EditablePromptBlock writes the same prefix out by hand, so a change
 * here has to be made there too.
 */
export const uiId = (key: string) => `tool-confirm-param-${key}`;

export interface ParamFieldProps {
  paramKey: string;
  value: string;
  /** As it was before anybody changed it. */
  originalValue?: unknown;
  /**
   * Without a hint the control follows from originalValue alone: an array, a boolean, or else a
   * text.
   */
  hint?: ParamHint | undefined;
  disabled?: boolean;
  onChange: (value: string) => void;
}

/** One parameter of a run, in the control that fits it. */
export function ParamField({
  paramKey,
  value,
  originalValue,
  hint,
  disabled = false,
  onChange,
}: ParamFieldProps) {
  // Worked out anew from the props at each render. Whether it is an array depends on originalValue
  // and not on the current text, so half-typed input can't swap the control under the user's
  // hands.
  const control = paramControl(value, originalValue, hint);
  const { kind } = control;
  const editor = () => {
    // Just the two array kinds have elements, so this one check narrows the type for both of them.
    if ('elements' in control) {
      return control.elements.map((element, index) => {
        // The indexed key, such as tags[1], serves the ids only; the name that people hear is the
        // label below.
        const own = {
          paramKey: `${paramKey}[${index}]`,
          value: element,
          disabled,
          // The caller gets the whole array and not the element: value '["a","b"]', index 1 and
          // next 'c' give '["a","c"]'. It builds on the value of this render, so an earlier change
          // that the caller didn't pass back is lost.
          onChange: (next: string) => onChange(withParamElement(value, index, next)),
        };
        // Counts from 1 for people, while the key above counts from 0.
        const label = `${paramKey} ${index + 1}`;
        // isLongParam gets the plain paramKey, since it compares the key with 'prompt' and
        // 'prompts', which an indexed one would never equal.
        return kind === 'array-enum' ? (
          <ParamSelectPopover
            // biome-ignore lint/suspicious/noArrayIndexKey: an element is its place
            key={index}
            {...own}
            paramLabel={label}
            description={hint?.description}
            values={hint?.values ?? []}
          />
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: an element is its place
          <ParamText key={index} {...own} label={label} isLong={isLongParam(paramKey, element)} />
        );
      });
    }
    if (control.kind === 'enum') {
      return <ParamEnumOptions {...{ paramKey, value, disabled, onChange }} values={control.values} />;
    }
    if (control.kind === 'range') {
      const { min, max, step } = control;
      // The slider speaks in numbers but the parameter stays a text, so 0.5 goes out as '0.5'.
      const onValueChange = (next: number) => onChange(String(next));
      return (
        <>
          <ParamSlider {...{ min, max, step, disabled, onValueChange }} value={control.value} />
          <output>{control.value}</output>
        </>
      );
    }
    // Goes out as 'true' or 'false', the first being the one spelling that paramControl reads as
    // on.
    if (control.kind === 'boolean') {
      return (
        <ParamSwitch
          checked={control.checked}
          disabled={disabled}
          label={paramKey}
          onCheckedChange={(next) => onChange(String(next))}
        />
      );
    }
    // Here the hint alone decides about a tall box, whereas for array elements the key and the
    // length do.
    return (
      <ParamText {...{ paramKey, value, disabled, onChange }} label={paramKey} isLong={control.isLong} />
    );
  };
  return (
    <div className="param-field" data-param-kind={kind} data-action-ui-id={uiId(paramKey)}>
      {editor()}
    </div>
  );
}

interface ParamTextProps extends Pick<ParamFieldProps, 'paramKey' | 'value' | 'disabled' | 'onChange'> {
  label: string;
  isLong: boolean;
}

function ParamText({ paramKey, value, disabled, onChange, label, isLong }: ParamTextProps) {
  // The textarea spreads this first and sets its className afterwards; the other way round it
  // would lose ui-textarea.
  const shared = {
    className: 'ui-input',
    value,
    disabled,
    'aria-label': label,
    'data-action-ui-id': uiId(paramKey),
  };
  return isLong ? (
    <textarea
      {...shared}
      className="ui-input ui-textarea"
      rows={3}
      onChange={({ target }) => onChange(target.value)}
    />
  ) : (
    <input {...shared} type="text" onChange={({ target }) => onChange(target.value)} />
  );
}

export interface ParamSliderProps {
  /**
   * With an id the slider leaves out its own aria-label, so a label element has to point at it.
   */
  id?: string | undefined;
  min: number;
  max: number;
  step: number;
  value: number;
  disabled?: boolean;
  onValueChange: (value: number) => void;
  className?: string;
}

export function ParamSlider({
  id,
  min,
  max,
  step,
  value,
  disabled,
  onValueChange,
  className = '',
}: ParamSliderProps) {
  const t = useTranslate();
  // Passes the filled share to the styles as a custom property: 7 between 1 and 9 gives '75%'.
  // CSSProperties knows no such key, hence the cast.
  const filled = { '--filled': `${filledShare(value, min, max) * 100}%` } as CSSProperties;
  return (
    <input
      type="range"
      className={`param-slider ${className}`}
      style={filled}
      {...{ id, min, max, step, value, disabled }}
      {...(!id && { 'aria-label': t('参数取值') })}
      onChange={({ target }) => onValueChange(target.valueAsNumber)}
    />
  );
}

export interface ParamSwitchProps {
  checked: boolean;
  disabled?: boolean;
  onCheckedChange: (checked: boolean) => void;
  label?: string;
  /** Beside it, in place of its label. */
  children?: ReactNode;
}

/**
 * The label is also the default for children, so it is shown beside the switch unless something
 * else is given. Passing null hides that text and still hands the label to SettingsSwitch.
 */
export function ParamSwitch({
  checked,
  disabled,
  onCheckedChange,
  label = '',
  children = label,
}: ParamSwitchProps) {
  return (
    <>
      <SettingsSwitch
        checked={checked}
        disabled={disabled ?? false}
        label={label}
        onChange={onCheckedChange}
      />
      {children && <span>{children}</span>}
    </>
  );
}

export interface ParamOptionsProps {
  paramKey: string;
  values: readonly string[];
  /** What is shown for a value; the value itself where it has none. */
  labels?: Readonly<Record<string, string>>;
  value: string;
  disabled?: boolean;
  onChange: (value: string) => void;
}

/**
 * Returns bare buttons with no element around them, so the layout is up to the caller. The values
 * must be unique, as they serve as keys and as parts of the ids. A value that isn't among them
 * leaves every button unpressed.
 */
export function ParamEnumOptions({
  paramKey,
  values,
  labels = {},
  value,
  disabled,
  onChange,
}: ParamOptionsProps) {
  const t = useTranslate();
  return values.map((each) => (
    <button
      key={each}
      type="button"
      className="param-option"
      aria-pressed={each === value}
      disabled={disabled}
      data-action-ui-id={`${uiId(paramKey)}-option-${each}`}
      onClick={() => onChange(each)}
    >
      {each === value && <Icon icon={Check} size="menu" />}
      {labels[each] === undefined ? each : t(labels[each])}
    </button>
  ));
}

export interface ParamSelectPopoverProps extends ParamOptionsProps {
  paramLabel: string;
  description?: string | undefined;
}

/**
 * The same choice folded behind one button, which shows a dash while the value is none of those
 * offered. Whether the list is open is kept here, apart from the value, which stays with the
 * caller.
 */
export function ParamSelectPopover(props: ParamSelectPopoverProps) {
  const { paramKey, paramLabel, description, values, labels = {}, value, disabled, onChange } = props;
  const t = useTranslate();
  // Labels are keys for the translation; a value without one is shown as it is, untranslated.
  const shown = (each: string) => (labels[each] === undefined ? each : t(labels[each]));
  const [isOpen, setOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  // Has to differ per instance, because an array draws one of these for each element and each list
  // is named by its own heading.
  const list = useId();
  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="param-option"
        aria-label={paramLabel}
        aria-expanded={isOpen}
        aria-haspopup="listbox"
        disabled={disabled}
        data-action-ui-id={uiId(paramKey)}
        onClick={() => setOpen(!isOpen)}
      >
        {values.includes(value) ? shown(value) : '—'}
        <Icon icon={ChevronDown} size="menu" />
      </button>
      <Popover open={isOpen} onClose={() => setOpen(false)} anchor={trigger} label={paramLabel} align="start">
        <strong id={list}>{paramLabel}</strong>
        {description && <p>{description}</p>}
        <div role="listbox" aria-labelledby={list} className="param-options">
          {values.map((each) => (
            <button
              key={each}
              type="button"
              role="option"
              className="param-option"
              aria-selected={each === value}
              data-action-ui-id={`${uiId(paramKey)}-option-${each}`}
              onClick={() => {
                onChange(each);
                // Reporting the value doesn't close the list, as the caller knows nothing of
                // isOpen.
                setOpen(false);
              }}
            >
              {each === value && <Icon icon={Check} size="menu" />}
              {shown(each)}
            </button>
          ))}
        </div>
      </Popover>
    </>
  );
}

export interface ParamChipProps {
  paramKey: string;
  label: string;
  icon?: LucideIcon;
  value: string;
  hint?: ParamHint;
  onChange: (value: string) => void;
  /** Whoever lists the chips decides which one is being edited. */
  editing: boolean;
  /**
   * Called by the chip and also when the popover wants to close, so it must flip editing and not
   * just set it.
   */
  onToggleEdit: () => void;
}

/**
 * The field gets no originalValue, so the hint alone picks its control: without one, even 'true'
 * is edited as a text. The label is a translation key, and the value is shown as it is.
 */
export function ParamChip(props: ParamChipProps) {
  const { paramKey, label, icon, value, hint, onChange, editing, onToggleEdit } = props;
  const t = useTranslate();
  const chip = useRef<HTMLButtonElement>(null);
  return (
    <>
      <button
        ref={chip}
        type="button"
        className="param-chip"
        data-workflow-chip-toggle=""
        aria-expanded={editing}
        onClick={onToggleEdit}
      >
        {icon && <Icon icon={icon} size="menu" />}
        {`${t(label)}：${value}`}
      </button>
      <Popover open={editing} onClose={onToggleEdit} anchor={chip} label={label} align="start">
        <p className="param-head">
          <strong>{t(label)}</strong>
          <span
            role="img"
            aria-label={t('{label}说明', { label: t(label) })}
            data-hover-label={t('修改后会立即应用到本次运行参数。')}
          >
            ?
          </span>
        </p>
        <ParamField paramKey={paramKey} value={value} hint={hint} onChange={onChange} />
      </Popover>
    </>
  );
}
