import { useState } from 'react';
import { isWholeNumber } from '../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../i18n/language.tsx';

export interface WholeNumberFieldProps {
  label: string;
  /** Spoken in place of the label. */
  name: string;
  value: number;
  /** It begins with 1. */
  max: number;
  disabled?: boolean;
  onChange: (value: number) => void;
}

/** Passes on only what is allowed: a number that is still being typed changes nothing. */
export function WholeNumberField({ label, name, value, max, disabled, onChange }: WholeNumberFieldProps) {
  const t = useTranslate();
  const [text, setText] = useState<string | null>(null);
  return (
    <label className="ui-inline-number">
      <span>{t(label)}</span>
      <input
        type="number"
        className="ui-input"
        aria-label={t(name)}
        min={1}
        max={max}
        disabled={disabled}
        value={text ?? String(value)}
        onChange={(event) => {
          setText(event.target.value);
          const typed = event.target.valueAsNumber;
          if (isWholeNumber(typed) && typed >= 1 && typed <= max && typed !== value) onChange(typed);
        }}
        onBlur={() => setText(null)}
      />
    </label>
  );
}
