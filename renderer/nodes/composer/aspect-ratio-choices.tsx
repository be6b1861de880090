/*
 * Draws aspect ratios as a radio group in which each button shows its shape. The parent owns the
 * choice: a click or an arrow key only reports the new ratio through onChange. Because the radios
 * are plain buttons, the component itself supplies the arrow keys and the single tab stop that a
 * native group would have.
 */
import { type KeyboardEvent, useRef } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { focusQuietly } from '../../ui/surfaces/focus.ts';
import { ratioBox } from './ratio-box.ts';
import './composer.css';

export interface AspectRatioChoicesProps {
  ratios: readonly string[];
  value: string | undefined;
  disabled?: boolean;
  actionPrefix?: string;
  onChange: (ratio: string) => void;
}

const STEPS: Readonly<Record<string, number>> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 };

/** Each aspect ratio with its shape. */
export function AspectRatioChoices({
  ratios,
  value,
  disabled,
  actionPrefix,
  onChange,
}: AspectRatioChoicesProps) {
  const t = useTranslate();
  const group = useRef<HTMLDivElement>(null);
  // This is -1 when the value is missing or not in the list. No radio is then checked, and the
  // first one takes the tab stop so that the group stays reachable by keyboard.
  const chosen = ratios.indexOf(value ?? '');
  const move = (event: KeyboardEvent, from: number) => {
    const step = STEPS[event.key];
    if (step === undefined || disabled) return;
    event.preventDefault();
    // Adding the length keeps the remainder from going negative: with four ratios, left from index
    // 0 gives (0 - 1 + 4) % 4 = 3, the last.
    const next = (from + step + ratios.length) % ratios.length;
    onChange(ratios[next]!);
    focusQuietly(group.current?.querySelectorAll('button')[next]);
  };
  return (
    <div ref={group} className="composer-ratios" role="radiogroup" aria-label={t('比例')}>
      {ratios.map((ratio, index) => (
        // biome-ignore lint/a11y/useSemanticElements: a radio can't hold the shape that it stands for
        <button
          key={ratio}
          type="button"
          role="radio"
          aria-checked={index === chosen}
          tabIndex={index === Math.max(0, chosen) ? 0 : -1}
          disabled={disabled}
          data-action-ui-id={actionPrefix && `${actionPrefix}.ratio-${ratio}`}
          onClick={() => index !== chosen && onChange(ratio)}
          onKeyDown={(event) => move(event, index)}
        >
          <span className="composer-ratio-frame">
            <span className="composer-ratio-box" style={ratioBox(ratio)} />
          </span>
          {ratio}
        </button>
      ))}
    </div>
  );
}
