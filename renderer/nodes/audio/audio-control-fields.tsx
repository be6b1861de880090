import { type CSSProperties, useState } from 'react';
import {
  type AudioControlDefinition,
  type AudioControlValue,
  type AudioControlValues,
  audioControlActive,
} from '../../../config/contracts/models/audio-controls.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import { ComposerPromptInput } from '../composer/composer-prompt-input.tsx';
import '../../ui/controls/parameter-slider.css';
import './audio-settings.css';

export interface AudioControlFieldsProps {
  controls?: readonly AudioControlDefinition[];
  values: AudioControlValues;
  disabled: boolean;
  /** No value: the model decides. */
  onChange: (key: string, value: AudioControlValue | undefined) => void;
}

const isFirst = ({ presentation, key }: AudioControlDefinition): boolean =>
  presentation === 'primary' || key === 'seed';

/** A field for each setting that a sound model declares. The rarer ones are folded. */
export function AudioControlFields({ controls = [], values, disabled, onChange }: AudioControlFieldsProps) {
  const t = useTranslate();
  const [isOpen, setOpen] = useState(false);
  const active = controls.filter((control) => audioControlActive(control, values, { controls }));
  const others = active.filter((control) => !isFirst(control));
  const field = (control: AudioControlDefinition) => (
    <AudioControlField
      key={control.key}
      control={control}
      value={values[control.key] ?? control.default}
      disabled={disabled}
      onChange={(value) => onChange(control.key, value)}
    />
  );
  return (
    <>
      {active.filter(isFirst).map(field)}
      {others.length > 0 && (
        <Button size="s" look="quiet" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {t('更多设置')}
        </Button>
      )}
      {isOpen && others.map(field)}
    </>
  );
}

interface FieldProps {
  control: AudioControlDefinition;
  value: AudioControlValue | undefined;
  disabled: boolean;
  onChange: (value: AudioControlValue | undefined) => void;
}

function AudioControlField(props: FieldProps) {
  const t = useTranslate();
  return (
    <div className="composer-field">
      <span className="composer-field-label">{t(props.control.label)}</span>
      <ControlInput {...props} />
    </div>
  );
}

function ControlInput({ control, value, disabled, onChange }: FieldProps) {
  const t = useTranslate();
  const { label } = control;
  switch (control.type) {
    case 'select':
      return (
        <SettingsSelect
          label={label}
          value={typeof value === 'string' ? value : ''}
          options={[{ value: '', label: '模型默认' }, ...control.options]}
          disabled={disabled}
          actionUiId="canvas.audio-node.control"
          onChange={(chosen) => onChange(chosen || undefined)}
        />
      );
    case 'text':
      return (
        <ComposerPromptInput
          className="ui-input ui-textarea"
          aria-label={t(label)}
          maxLength={control.maxLength}
          value={typeof value === 'string' ? value : ''}
          disabled={disabled}
          onChange={({ target }) => onChange(target.value || undefined)}
        />
      );
    case 'boolean':
      return (
        <span className="composer-switch">
          {t(value === true ? '已开启' : '未开启')}
          <SettingsSwitch label={label} checked={value === true} disabled={disabled} onChange={onChange} />
        </span>
      );
    default:
      return <NumberInput control={control} value={value} disabled={disabled} onChange={onChange} />;
  }
}

type NumberControl = Extract<AudioControlDefinition, { type: 'number' | 'integer' }>;

function NumberInput({ control, value, disabled, onChange }: FieldProps & { control: NumberControl }) {
  const t = useTranslate();
  const { label, minimum, maximum, unit = '' } = control;
  const isWhole = control.type === 'integer' || control.integer === true;
  const step = control.step ?? (isWhole ? 1 : 0.1);
  const given = typeof value === 'number' ? value : undefined;
  return (
    <span className="ui-slider-row audio-range-row">
      {isWhole ? (
        <input
          className="ui-input"
          type="number"
          aria-label={t(label)}
          min={minimum}
          max={maximum}
          step={step}
          value={given ?? ''}
          disabled={disabled}
          onChange={({ target }) => onChange(target.value === '' ? undefined : target.valueAsNumber)}
        />
      ) : (
        <RangeInput
          name={label}
          range={{ minimum, maximum, step }}
          disabled={disabled}
          onChange={onChange}
          value={given}
        />
      )}
      <output>{given === undefined ? t('由模型决定') : withUnit(given, t(unit))}</output>
    </span>
  );
}

interface Range {
  readonly minimum: number;
  readonly maximum: number;
  readonly step?: number;
}

interface RangeInputProps {
  name: string;
  range: Range;
  value: number | undefined;
  disabled: boolean;
  onChange: (value: number) => void;
}

function RangeInput({
  name,
  range: { minimum, maximum, step = 1 },
  value,
  disabled,
  onChange,
}: RangeInputProps) {
  const t = useTranslate();
  const shown = Math.min(Math.max(value ?? minimum, minimum), maximum);
  const share = value === undefined ? 0 : ((shown - minimum) / (maximum - minimum)) * 100;
  return (
    <input
      type="range"
      aria-label={t(name)}
      min={minimum}
      max={maximum}
      step={step}
      value={shown}
      disabled={disabled}
      style={{ '--slider-progress': `${share}%` } as CSSProperties}
      onChange={({ target }) => onChange(target.valueAsNumber)}
      onPointerDown={(event) => event.stopPropagation()}
    />
  );
}

/** Words stand apart from the number, signs don't. */
const withUnit = (value: number, unit: string): string =>
  `${value}${/^[a-z]{2}/i.test(unit) ? ' ' : ''}${unit}`;

export interface RangeFieldProps extends RangeInputProps {
  label: string;
  unit: string;
  value: number;
}

/** A slider between its bounds. */
export function RangeField({ label, unit, ...input }: RangeFieldProps) {
  const t = useTranslate();
  const { range, value } = input;
  return (
    <div className="ui-slider" data-disabled={input.disabled || undefined}>
      <div className="ui-slider-heading">
        <span>{t(label)}</span>
        <output>{withUnit(value, t(unit))}</output>
      </div>
      <div className="ui-slider-row audio-range-row">
        <small>{withUnit(range.minimum, t(unit))}</small>
        <RangeInput {...input} />
        <small>{withUnit(range.maximum, t(unit))}</small>
      </div>
    </div>
  );
}

export interface NumberFieldProps {
  label: string;
  minimum: number;
  maximum: number;
  value: number;
  disabled: boolean;
  onChange: (value: number) => void;
}

/** A whole number that is typed. */
export function NumberField({ label, minimum, maximum, value, disabled, onChange }: NumberFieldProps) {
  const control = { key: label, label, type: 'integer', minimum, maximum } as const;
  return (
    <AudioControlField
      control={control as NumberControl}
      value={value}
      disabled={disabled}
      onChange={(next) => typeof next === 'number' && onChange(next)}
    />
  );
}
