/*
 * Shows one number as a range input with step buttons and, if asked for, a value that can be
 * typed. The number belongs to the caller; only the text being typed is kept here, as `draft`,
 * with null for no edit. Dragging, stepping and typing all pass through `moved` before `onChange`,
 * so the three ways obey the same range and step.
 */
import { Minus, Plus } from 'lucide-react';
import { type CSSProperties, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from './icon.tsx';
import { snapParameterValue } from './parameter-value.ts';
import { CanvasParameterValue } from './parameter-value-input.tsx';
import './parameter-slider.css';

export type CanvasParameterSliderProps = {
  label: string;
  /**
   * Undefined means not set yet: the thumb rests at `min`, the text is `withoutValue`, and typing
   * starts from an empty input.
   */
  value: number | undefined;
  min: number;
  max: number;
  /**
   * With zero or less, the range input gets 1 instead, as HTML allows only a positive step there.
   */
  step?: number;
  disabled?: boolean;
  /** A click on the value turns it into an input. */
  editableValue?: boolean;
  inline?: boolean;
  plainStepButtons?: boolean;
  valueActionId?: string;
  /**
   * For display only. An edit starts from the plain number, so a unit added here does not have to
   * be parsed back.
   */
  formatValue?: (value: number) => string;
  /** What stands in place of the value while there is none. */
  withoutValue?: string;
  onChange: (value: number) => void;
};

/** A value on a range: drag, step or type it. */
export function CanvasParameterSlider({
  label,
  value,
  min,
  max,
  step = 1,
  disabled = false,
  editableValue = false,
  inline = false,
  plainStepButtons = false,
  valueActionId,
  formatValue = String,
  withoutValue = '',
  onChange,
}: CanvasParameterSliderProps) {
  const t = useTranslate();
  const [draft, setDraft] = useState<string | null>(null);
  // Zero moves fits a number to the range and step without stepping on. The increase button
  // compares with `moved(max, 0)` and not `max`, since the last reachable step may lie below it.
  const moved = (from: number, moves: number) => snapParameterValue(from, moves, min, max, step);
  const isSet = value !== undefined;
  const shown = moved(value ?? min, 0);
  // The filled part of the track in percent: 15 on a range of 10 to 20 gives 50. Equal limits
  // would divide zero by zero, hence the 0.
  const share = max === min ? 0 : ((shown - min) / (max - min)) * 100;
  const display = isSet ? formatValue(shown) : t(withoutValue);
  const commit = () => {
    // Blank text must become NaN by hand, because `Number` turns it into 0, which would then be
    // taken for a typed value.
    const typed = draft?.trim() ? Number(draft) : Number.NaN;
    setDraft(null);
    // Text that is no number is dropped and the old value shows again. A number that lands on the
    // shown value is not reported, unless none was set: then even typing `min` counts, though the
    // thumb already rests there.
    if (Number.isFinite(typed) && !(isSet && moved(typed, 0) === shown)) onChange(moved(typed, 0));
  };
  return (
    <div
      className="ui-slider"
      data-layout={inline ? 'inline' : undefined}
      data-step-style={plainStepButtons ? 'plain' : undefined}
      data-disabled={disabled || undefined}
      style={{ '--slider-progress': `${share}%` } as CSSProperties}
    >
      <div className="ui-slider-heading">
        <span>{t(label)}</span>
        {editableValue ? (
          <CanvasParameterValue
            label={label}
            value={shown}
            display={display}
            editing={draft !== null}
            draft={draft ?? ''}
            disabled={disabled}
            min={min}
            max={max}
            step={step}
            actionId={valueActionId}
            onBeginEdit={() => setDraft(isSet ? String(shown) : '')}
            onDraftChange={setDraft}
            onCommit={commit}
            onCancel={() => setDraft(null)}
          />
        ) : (
          <output data-action-ui-id={valueActionId}>{display}</output>
        )}
      </div>
      <div className="ui-slider-row">
        <button
          type="button"
          className="ui-slider-step"
          aria-label={`${t('减小')}${t(label)}`}
          data-action-ui-id="canvas.params.slider-decrease"
          disabled={disabled || (value ?? min) <= min}
          onClick={() => onChange(moved(shown, -1))}
        >
          <Icon icon={Minus} size="menu" />
        </button>
        <input
          type="range"
          aria-label={t(label)}
          data-action-ui-id="canvas.params.slider-thumb"
          min={min}
          max={max}
          step={step > 0 ? step : 1}
          value={shown}
          disabled={disabled}
          onChange={(event) => onChange(moved(event.target.valueAsNumber, 0))}
          onPointerDown={(event) => event.stopPropagation()}
        />
        <button
          type="button"
          className="ui-slider-step"
          aria-label={`${t('增大')}${t(label)}`}
          data-action-ui-id="canvas.params.slider-increase"
          disabled={disabled || (value ?? min) >= moved(max, 0)}
          onClick={() => onChange(moved(shown, 1))}
        >
          <Icon icon={Plus} size="menu" />
        </button>
      </div>
    </div>
  );
}
