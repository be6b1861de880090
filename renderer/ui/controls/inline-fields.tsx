import { useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import './inline-fields.css';

export interface NumberFieldProps {
  label: string;
  value: number;
  min: number;
  max: number;
  step?: number;
  disabled?: boolean;
  /** Told of every value on the way; leaving the field ends the edit. */
  onInput: (value: number) => void;
}

const DECIMALS = 100;

/** A number with its name in one line, for panels with many of them. */
export function NumberField({ label, value, min, max, step = 1, disabled, onInput }: NumberFieldProps) {
  const t = useTranslate();
  const [text, setText] = useState<string | null>(null);
  return (
    <label className="ui-inline-number">
      <span>{t(label)}</span>
      <input
        type="number"
        className="ui-input"
        min={min}
        max={max}
        step={step}
        disabled={disabled}
        value={text ?? String(Math.round(value * DECIMALS) / DECIMALS)}
        onChange={(event) => {
          setText(event.target.value);
          const typed = event.target.valueAsNumber;
          if (Number.isFinite(typed)) onInput(Math.min(max, Math.max(min, typed)));
        }}
        // It keeps the keys: who corrects the number must not delete what lies around the field.
        onKeyDown={(event) => event.key === 'Enter' && setText(null)}
        onBlur={() => setText(null)}
      />
    </label>
  );
}

export interface ColourFieldProps {
  label: string;
  value: string;
  disabled?: boolean;
  onInput: (value: string) => void;
}

export function ColourField({ label, value, disabled, onInput }: ColourFieldProps) {
  const t = useTranslate();
  return (
    <label className="ui-inline-colour">
      <span>{t(label)}</span>
      <code>{value}</code>
      <input
        type="color"
        aria-label={t(label)}
        disabled={disabled}
        // The browser knows them in lower case only.
        value={value.toLowerCase()}
        onChange={(event) => onInput(event.target.value)}
      />
    </label>
  );
}
