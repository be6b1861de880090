import { useEffect, useRef, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';

interface DirectorNumberFieldProps {
  label: string;
  value: number;
  disabled?: boolean;
  onCommit: (value: number) => void;
}

const shown = (value: number): string => String(Number(value.toFixed(3)));

/** Takes the number when one has finished typing it. */
export function DirectorNumberField({ label, value, disabled = false, onCommit }: DirectorNumberFieldProps) {
  const t = useTranslate();
  const [draft, setDraft] = useState(shown(value));
  const isGivenUp = useRef(false);
  useEffect(() => setDraft(shown(value)), [value]);
  const commit = () => {
    const next = draft.trim() === '' ? Number.NaN : Number(draft);
    if (!isGivenUp.current && Number.isFinite(next) && next !== value && shown(value) !== shown(next))
      onCommit(next);
    else setDraft(shown(value));
    isGivenUp.current = false;
  };
  return (
    <label className="stage-number">
      <span>{t(label)}</span>
      <input
        type="number"
        step={0.1}
        aria-label={t(label)}
        value={draft}
        disabled={disabled}
        onChange={({ target }) => setDraft(target.value)}
        onBlur={commit}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' && event.key !== 'Escape') return;
          event.stopPropagation();
          isGivenUp.current = event.key === 'Escape';
          event.currentTarget.blur();
        }}
      />
    </label>
  );
}
