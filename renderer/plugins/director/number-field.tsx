/*
 * Shows a number as editable text and commits it once the text reads as a finite number that
 * differs from the current value at three decimals. Enter and Escape both end in a blur, which
 * runs the leave handler of the written field; Escape gives the text up first.
 */
import { useTranslate } from '../../i18n/language.tsx';
import { useWrittenField } from './use-written-field.ts';

interface DirectorNumberFieldProps {
  label: string;
  value: number;
  disabled?: boolean;
  onCommit: (value: number) => Promise<unknown>;
}

const shown = (value: number): string => String(Number(value.toFixed(3)));

export function DirectorNumberField({ label, value, disabled = false, onCommit }: DirectorNumberFieldProps) {
  const t = useTranslate();
  const field = useWrittenField(shown(value), async (text) => {
    // Number('') is 0, so an emptied field is made NaN, which the finite check then drops.
    const next = text.trim() === '' ? Number.NaN : Number(text);
    if (Number.isFinite(next) && shown(next) !== shown(value)) await onCommit(next);
  });
  return (
    <label className="stage-number">
      <span>{t(label)}</span>
      <input
        type="number"
        step={0.1}
        aria-label={t(label)}
        value={field.value}
        disabled={disabled}
        onChange={({ target }) => field.write(target.value)}
        onFocus={field.enter}
        onBlur={field.leave}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' && event.key !== 'Escape') return;
          event.stopPropagation();
          if (event.key === 'Escape') field.giveUp();
          event.currentTarget.blur();
        }}
      />
    </label>
  );
}
