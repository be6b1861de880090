/*
 * Shows a parameter value as a button, which gives way to an input while the caller's `editing` is
 * true. The caller owns the draft and the editing flag; clicks, keys and blur only report back
 * through the callbacks. Enter and Escape both end the edit by blurring the input, so a commit has
 * a single path, `onBlur`, and one ref tells that handler whether the edit was cancelled. Another
 * ref remembers that a key ended the edit, so that the focus can return to the button.
 */
import { ChevronDown, ChevronUp } from 'lucide-react';
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from './icon.tsx';
import './parameter-slider.css';
import { isComposing } from '../surfaces/surface-stack.ts';

export type CanvasParameterValueProps = {
  label: string;
  value: number | string;
  display?: string;
  editing: boolean;
  /**
   * The text in the input, kept as a string so that a half-typed number can stand there.
   */
  draft: string;
  disabled?: boolean;
  /**
   * The range and the step reach the input only without `onStep`. With a stepper the input is a
   * text field, and these three have no effect here.
   */
  min?: number;
  max?: number;
  step?: number;
  actionId?: string;
  editLabel?: string;
  inputLabel?: string;
  compact?: boolean;
  onBeginEdit: () => void;
  onDraftChange: (draft: string) => void;
  onCommit: () => void;
  onCancel: () => void;
  /** With it the value has a stepper. */
  onStep?: (step: 1 | -1) => void;
};

/** A value that turns into an input when pressed. */
export function CanvasParameterValue({
  label,
  value,
  display = String(value),
  editing,
  draft,
  disabled = false,
  min,
  max,
  step,
  actionId,
  editLabel,
  inputLabel,
  compact = false,
  onBeginEdit,
  onDraftChange,
  onCommit,
  onCancel,
  onStep,
}: CanvasParameterValueProps) {
  const t = useTranslate();
  const input = useRef<HTMLInputElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const cancelled = useRef(false);
  const isEndedByKey = useRef(false);
  useLayoutEffect(() => {
    if (!editing) {
      // After a key the focus goes back to the button, which exists again only now. After a click
      // elsewhere it stays where the user has put it.
      if (isEndedByKey.current) button.current?.focus({ preventScroll: true });
      isEndedByKey.current = false;
      return;
    }
    // A flag left from an earlier Escape would make the blur of this edit skip its commit.
    cancelled.current = false;
    input.current?.focus({ preventScroll: true });
    input.current?.select();
  }, [editing]);

  const onKeyDown = (event: KeyboardEvent) => {
    // Keys that `isComposing` claims, and all but Enter and Escape, go on to type or bubble as
    // usual.
    if (isComposing(event.nativeEvent) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.stopPropagation();
    event.preventDefault();
    if (event.key === 'Escape') {
      // Set before the blur below, because `onBlur` reads it during that call and would commit the
      // draft otherwise.
      cancelled.current = true;
      onCancel();
    }
    // Must come before the blur: its commit may end the editing, and the layout effect then reads
    // this flag.
    isEndedByKey.current = true;
    input.current?.blur();
  };
  /** Who corrects the value must not delete the card around it. */
  const editAgain = (event: KeyboardEvent) => {
    if (event.key !== 'Backspace' && event.key !== 'Delete') return;
    event.stopPropagation();
    event.preventDefault();
    onBeginEdit();
  };
  return (
    <span className="ui-value" data-compact={compact || undefined}>
      {editing ? (
        <input
          ref={input}
          className="ui-value-input"
          data-own-escape=""
          aria-label={inputLabel ? t(inputLabel) : `${t(label)}${t('数值')}`}
          {...(onStep ? { type: 'text', inputMode: 'numeric' } : { type: 'number', min, max, step })}
          value={draft}
          onChange={(event) => onDraftChange(event.target.value)}
          onBlur={() => cancelled.current || onCommit()}
          onKeyDown={onKeyDown}
        />
      ) : (
        <button
          ref={button}
          type="button"
          className="ui-value-button"
          value={value}
          aria-label={editLabel ? t(editLabel) : `${t('编辑')}${t(label)}`}
          data-action-ui-id={actionId}
          disabled={disabled}
          onClick={(event) => {
            event.stopPropagation();
            onBeginEdit();
          }}
          onKeyDown={editAgain}
        >
          {display}
        </button>
      )}
      {onStep && (
        <span className="ui-value-steps">
          {([1, -1] as const).map((direction) => (
            <button
              key={direction}
              type="button"
              aria-label={`${t(label)}${t(direction === 1 ? '增加' : '减少')}`}
              disabled={disabled}
              // Pressing must not end the edit beside it.
              onPointerDown={(event) => event.preventDefault()}
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => onStep(direction)}
            >
              <Icon icon={direction === 1 ? ChevronUp : ChevronDown} size="menu" />
            </button>
          ))}
        </span>
      )}
    </span>
  );
}
