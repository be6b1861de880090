/*
 * Pairs a free text input with a popup of suggestions. The text belongs to the caller: each edit
 * goes out through `onChange` and returns as `value`, while only the open state and the
 * highlighted index live here. Typing, arrow keys and hovering move that index, and `choose` turns
 * it into a value. The DOM focus is meant to stay in the input, so leaving it is what ends an
 * edit.
 */
import { ChevronDown } from 'lucide-react';
import { type KeyboardEvent, useId, useRef, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { useSurface } from '../surfaces/focus.ts';
import { isComposing } from '../surfaces/surface-stack.ts';
import { usePopoverPlacement } from '../surfaces/use-popover-placement.ts';
import './editable-select.css';
import './field.css';
import { IconButton } from './icon-button.tsx';
import { SettingsSelectListbox } from './select-listbox.tsx';
import { type SelectOption, stepEnabledIndex } from './select-option.ts';

export interface EditableSelectProps {
  label: string;
  value: string;
  options: readonly SelectOption[];
  /** Told of every edit. */
  onChange: (value: string) => void;
  /** A value was chosen, or the field left. */
  onCommit?: (value: string) => void;
  placeholder?: string;
  actionId?: string;
  disabled?: boolean;
}

/** A field for any text, with suggestions. */
export function EditableSelect({
  label,
  value,
  options,
  onChange,
  onCommit,
  placeholder,
  actionId,
  disabled,
}: EditableSelectProps) {
  const t = useTranslate();
  const id = useId();
  const field = useRef<HTMLDivElement>(null);
  const input = useRef<HTMLInputElement>(null);
  const optionRefs = useRef<(HTMLElement | null)[]>([]);
  const [isOpen, setOpen] = useState(false);
  const [activeIndex, setActiveIndex] = useState(-1);
  // An empty list shows no popup even when `isOpen` is true, so suggestions that arrive while the
  // field has the focus appear at once.
  const open = isOpen && options.length > 0;
  const close = () => setOpen(false);
  const { placement, popupRef } = usePopoverPlacement(open, field, close);
  useSurface(open, { onEscape: close });
  const listboxLabel = `${t(label)} ${t('建议')}`;

  // Both callbacks get the option's own value, because `value` still holds the old text until the
  // caller renders again. A missing or disabled option changes nothing and leaves the popup open.
  const choose = (index: number) => {
    const option = options[index];
    if (!option || option.disabled) return;
    onChange(option.value);
    onCommit?.(option.value);
    setActiveIndex(index);
    // Must come before `close`: if the input gains the focus here, its focus handler sets the
    // popup open, and the later call has to win.
    input.current?.focus();
    close();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Arrows and Enter belong to the input method while a word is being composed.
    if (isComposing(event.nativeEvent)) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key] as 1 | -1 | undefined;
    if (step && options.length > 0) {
      event.preventDefault();
      setOpen(true);
      // With nothing highlighted the index is -1, one before the first option, which suits a step
      // down. A step up starts from 0 instead, so that it leaves from a real option.
      const from = activeIndex < 0 && step < 0 ? 0 : activeIndex;
      setActiveIndex(stepEnabledIndex(from, step, options));
    } else if (event.key === 'Enter') {
      event.preventDefault();
      // After a choice the index stays set but the popup is closed, so another Enter commits the
      // text. Leaving the field commits again, so `onCommit` may hear the same value twice.
      if (open && activeIndex >= 0) choose(activeIndex);
      else onCommit?.(value);
    }
  };
  return (
    <div ref={field} className="ui-editable-select" data-disabled={disabled || undefined}>
      <input
        ref={input}
        id={id}
        className="ui-input"
        role="combobox"
        aria-label={t(label)}
        aria-haspopup="listbox"
        aria-expanded={open}
        autoComplete="off"
        spellCheck={false}
        value={value}
        placeholder={placeholder && t(placeholder)}
        disabled={disabled}
        data-action-ui-id={actionId}
        onFocus={() => setOpen(true)}
        onBlur={({ relatedTarget }) => {
          // Whoever presses a suggestion has not finished yet.
          if (popupRef.current?.contains(relatedTarget)) return;
          close();
          onCommit?.(value);
        }}
        onKeyDown={onKeyDown}
        onChange={(event) => {
          // Drops the highlight, so that Enter commits what was typed and not a suggestion picked
          // out earlier.
          setActiveIndex(-1);
          setOpen(true);
          onChange(event.target.value);
        }}
      />
      <IconButton
        icon={ChevronDown}
        label={`${t('查看')} ${listboxLabel}`}
        disabled={disabled || options.length === 0}
        onPointerDown={(event) => event.preventDefault()}
        onClick={() => setOpen(!open)}
      />
      {open && (
        <SettingsSelectListbox
          placement={placement}
          popupRef={popupRef}
          followsContent={false}
          label={label}
          listboxLabel={listboxLabel}
          value={value}
          options={options}
          anchor={field.current}
          activeIndex={activeIndex}
          roving={false}
          optionRefs={optionRefs}
          onChoose={choose}
          onHover={setActiveIndex}
          onOptionKeyDown={onKeyDown}
        />
      )}
    </div>
  );
}
