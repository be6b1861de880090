/*
 * Turns the settings that a model declares into input fields and reports each change under the id
 * of its control. ControlField draws sliders itself and gives everything else a label row around
 * ControlInput, which picks a list, a switch, a number field or a text field. Values belong to the
 * owner and come down through shownValue; only the text being typed is held here, until the field
 * loses focus.
 */
import { useContext, useState } from 'react';
import { isFiniteNumber, textOf } from '../../../config/contracts/json-values.ts';
import type {
  ControlValue,
  ControlValues,
  ModelControl,
} from '../../../config/contracts/models/model-controls.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { CanvasParameterSlider } from '../../ui/controls/parameter-slider.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import { CompactCardContext } from './compact-card-scope.ts';
import { ComposerPromptInput } from './composer-prompt-input.tsx';
import {
  type ControlOption,
  choiceOptions,
  type Decider,
  isFixed,
  LEFT_TO,
  shownValue,
  suggestedOptions,
} from './control-value-options.ts';
import './composer.css';

export interface ModelProductControlFieldsProps {
  controls: readonly ModelControl[];
  values?: ControlValues;
  disabled?: boolean;
  compact?: boolean;
  /** Who sets what has no value. */
  leftTo?: Decider;
  /**
   * An undefined value means that the setting was emptied and is left to the decider; 0, false and
   * an empty text are values in their own right.
   */
  onChange: (controlId: string, value: ControlValue | undefined) => void;
}

const NO_VALUES: ControlValues = {};

/** A field for each setting that a model declares. */
export function ModelProductControlFields(props: ModelProductControlFieldsProps) {
  const {
    controls,
    values = NO_VALUES,
    disabled = false,
    compact = false,
    leftTo = 'workflow',
    onChange,
  } = props;
  // Hidden controls get no field, while fixed ones are shown but locked.
  return controls
    .filter(({ hidden }) => !hidden)
    .map((control) => (
      <ControlField
        key={control.id}
        control={control}
        value={shownValue(control, values[control.id])}
        disabled={disabled || isFixed(control)}
        compact={compact}
        leftTo={leftTo}
        onChange={(value) => onChange(control.id, value)}
      />
    ));
}

interface ControlFieldProps {
  control: ModelControl;
  value: ControlValue | undefined;
  disabled: boolean;
  compact: boolean;
  leftTo: Decider;
  onChange: (value: ControlValue | undefined) => void;
}

function ControlField(props: ControlFieldProps) {
  const t = useTranslate();
  const { control, value, disabled, leftTo, onChange } = props;
  // The zeros serve the slider alone. ControlInput reads the limits from the control again, where
  // a missing one stays undefined and sets no bound.
  const { widget, minimum = 0, maximum = 0, step, unit = '', required } = control;
  // The slider stands at the first finite number of value and default: with no value and a default
  // of 20 it shows 20, and a value of 0 is kept. With neither, it names who decides.
  if (widget === 'slider') {
    return (
      <CanvasParameterSlider
        label={control.label}
        value={[value, control.default].find(isFiniteNumber)}
        min={minimum}
        max={maximum}
        step={step}
        disabled={disabled}
        editableValue
        formatValue={(shown) => `${shown}${t(unit)}`}
        withoutValue={LEFT_TO[leftTo].number}
        onChange={onChange}
      />
    );
  }
  return (
    <div className="composer-field">
      <span className="composer-field-label">
        {t(control.label)}
        {required && ' *'}
      </span>
      <ControlInput {...props} />
    </div>
  );
}

function ControlInput({ control, value, disabled, compact, leftTo, onChange }: ControlFieldProps) {
  const t = useTranslate();
  const isCompact = useContext(CompactCardContext) || compact;
  // An emptied field has the usual value again at once; until it is left, it shows what is typed.
  const [typed, setTyped] = useState<string | null>(null);
  const { label, type, minimum, maximum, required } = control;
  const list = (options: readonly ControlOption[]) => (
    <OptionSelect
      label={label}
      options={options}
      value={value}
      disabled={disabled}
      compact={isCompact}
      onChange={onChange}
    />
  );
  // The order decides: a select widget comes before declared choices, and both before the type, so
  // an integer with choices becomes a list and not a number field.
  if (control.widget === 'select') return list(suggestedOptions(control, value));
  if (control.choices) return list(choiceOptions(control, leftTo));
  // Only a real true counts as on, so a setting without a value shows as off.
  if (type === 'boolean') {
    return (
      <span className="composer-switch">
        {t(value === true ? '已开启' : '未开启')}
        <SettingsSwitch
          label={label}
          checked={value === true}
          disabled={disabled}
          onChange={(isOn) => onChange(isOn)}
        />
      </span>
    );
  }
  if (type === 'integer' || type === 'number') {
    return (
      <input
        className="ui-input"
        type="number"
        aria-label={t(label)}
        min={minimum}
        max={maximum}
        step={control.step ?? (type === 'integer' ? 1 : 'any')}
        placeholder={t(required ? '必填' : LEFT_TO[leftTo].number)}
        value={typed ?? (typeof value === 'number' ? value : '')}
        disabled={disabled}
        onChange={({ target }) => {
          setTyped(target.value);
          // A number input reports an empty text also while its content can't be read as a number,
          // such as a lone minus sign; both cases leave the setting without a value instead of
          // passing on NaN.
          onChange(target.value === '' ? undefined : target.valueAsNumber);
        }}
        // While one types, the first digits of a larger number are allowed.
        onBlur={({ target: { valueAsNumber: given } }) => {
          // Dropping the typed text makes the field show the owner's value again.
          setTyped(null);
          // With limits 1 and 64, a typed 100 becomes 64 and a 0 becomes 1. A missing limit is
          // replaced by the given number itself and so changes nothing.
          const nearest = Math.min(maximum ?? given, Math.max(minimum ?? given, given));
          // An emptied field gives NaN and is left without a value; a number within the limits was
          // already reported while typing.
          if (Number.isFinite(given) && nearest !== given) onChange(nearest);
        }}
      />
    );
  }
  return (
    <ComposerPromptInput
      className="ui-input ui-textarea"
      aria-label={t(label)}
      rows={control.id === 'lyrics' ? 4 : 1}
      maxLength={control.maxLength}
      value={typed ?? textOf(value)}
      disabled={disabled}
      onChange={({ target }) => {
        setTyped(target.value);
        // Unlike the number field, an emptied text is passed on as an empty string, not as
        // undefined.
        onChange(target.value);
      }}
      onBlur={() => setTyped(null)}
    />
  );
}

interface OptionSelectProps extends Omit<ControlFieldProps, 'control' | 'leftTo'> {
  label: string;
  options: readonly ControlOption[];
}

function OptionSelect({ label, options, value, disabled, compact, onChange }: OptionSelectProps) {
  const t = useTranslate();
  // Options are known to the select by their position, since their values need not be strings. If
  // the third option holds the value, the select gets "2", and choosing "1" reports the value of
  // the second. A value that matches none gives -1, which is raised to 0 and shows the first
  // option.
  const chosen = options.findIndex((option) => option.value === value);
  return (
    <SettingsSelect
      label={label}
      value={String(Math.max(0, chosen))}
      options={options.map((option, index) => ({
        value: String(index),
        label: t(option.label, option.values),
        disabled: option.disabled,
      }))}
      disabled={disabled}
      compact={compact}
      actionUiId="canvas.composer.control"
      onChange={(index) => onChange(options[Number(index)]?.value)}
    />
  );
}
