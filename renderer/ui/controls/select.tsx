/*
 * Implements a select as a button with a popup list. The chosen value belongs to the caller, while
 * the open state and the active option are kept here. Once the open list has a placement, a layout
 * effect puts the real focus on the active option; keys pressed there change the active index,
 * which moves the focus again. A choice, Escape and Tab all close through `closeToTrigger`, which
 * hands the focus back to the button.
 */
import { ChevronDown } from 'lucide-react';
import { createContext, type KeyboardEvent, useContext, useLayoutEffect, useRef, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { focusQuietly, useSurface } from '../surfaces/focus.ts';
import { Icon } from './icon.tsx';
import './select.css';
import { usePopoverPlacement } from '../surfaces/use-popover-placement.ts';
import { SettingsSelectListbox } from './select-listbox.tsx';
import { type SelectOption, stepEnabledIndex } from './select-option.ts';

/**
 * Only `true` adds the hidden text with all labels to the button. 'selection' aligns the popup to
 * 'start' even when it has a fixed width.
 */
export type SelectCompactMode = boolean | 'selection';

/** The default compact mode of the selects below. */
export const SettingsSelectCompactContext = createContext<SelectCompactMode>(false);

export type SettingsSelectProps = {
  /** The accessible name. */
  label: string;
  value: string;
  options: readonly SelectOption[];
  onChange: (value: string) => void;
  disabled?: boolean;
  compact?: SelectCompactMode;
  /** Without it the list is as wide as its content. */
  popupWidth?: number;
  actionUiId?: string;
};

/** Chooses one of a few. The list opens upwards where there is no room below. */
export function SettingsSelect({
  label,
  value,
  options,
  onChange,
  disabled = false,
  compact,
  popupWidth,
  actionUiId = 'settings.settings-select.click',
}: SettingsSelectProps) {
  const t = useTranslate();
  const inherited = useContext(SettingsSelectCompactContext);
  // An inherited 'selection' wins over `true` from the props and yields only to an explicit false.
  // Otherwise the prop decides, and the context fills in where it is absent.
  const mode = inherited === 'selection' && compact !== false ? 'selection' : (compact ?? inherited);
  const trigger = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);
  // A value that no option has gives -1, which becomes 0: the button and the list then show the
  // first option as selected, without a call of `onChange`.
  const selectedIndex = Math.max(
    0,
    options.findIndex((option) => option.value === value),
  );
  const [activeIndex, setActiveIndex] = useState(selectedIndex);
  const optionRefs = useRef<(HTMLElement | null)[]>([]);
  const followsContent = popupWidth === undefined;
  const { placement, popupRef } = usePopoverPlacement(
    open,
    trigger,
    () => setOpen(false),
    undefined,
    popupWidth,
    mode === 'selection' || followsContent ? 'start' : 'end',
    followsContent,
  );

  const show = () => {
    // Hovering or arrows may have left another option active when the list was last closed.
    setActiveIndex(selectedIndex);
    setOpen(true);
  };
  const closeToTrigger = () => {
    setOpen(false);
    focusQuietly(trigger.current);
  };
  const choose = (index: number) => {
    const option = options[index];
    // A press on a disabled option changes nothing and leaves the list open.
    if (!option || option.disabled) return;
    onChange(option.value);
    closeToTrigger();
  };
  useSurface(open, {
    onEscape: closeToTrigger,
    onTab: (event) => {
      event.preventDefault();
      closeToTrigger();
    },
  });
  // As a boolean it changes only when a placement appears or goes, so a list that merely moves
  // doesn't take the focus again.
  const placed = placement !== null;
  useLayoutEffect(() => {
    if (placed) focusQuietly(optionRefs.current[activeIndex]);
  }, [placed, activeIndex]);

  const onTriggerKey = (event: KeyboardEvent) => {
    const opens = event.key === 'ArrowDown' || event.key === 'ArrowUp';
    // Arrows pass in either state, Enter and Space only while the list is closed. Without
    // `preventDefault` the browser would turn Enter into a click, which would close the list just
    // opened.
    if (!opens && !(!open && (event.key === 'Enter' || event.key === ' '))) return;
    event.preventDefault();
    show();
  };
  const onOptionKey = (event: KeyboardEvent) => {
    // The list is in a portal, but React still bubbles its keys to the ancestors of the select,
    // which would hear them as their own.
    event.stopPropagation();
    const target = optionTarget(event.key, activeIndex, options);
    if (event.key === 'Enter' || event.key === ' ') choose(activeIndex);
    else if (target !== undefined) setActiveIndex(target);
    else return;
    event.preventDefault();
  };

  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="ui-select"
        role="combobox"
        aria-label={t(label)}
        aria-haspopup="listbox"
        aria-expanded={open}
        disabled={disabled}
        data-compact={mode || undefined}
        data-action-ui-id={actionUiId}
        onClick={() => (open ? setOpen(false) : show())}
        onKeyDown={onTriggerKey}
      >
        <span className="ui-select-value">
          {t(options[selectedIndex]?.label ?? '请选择')}
          {mode === true && (
            <span className="ui-select-widest" aria-hidden="true">
              {options.map((option) => t(option.label)).join('\n')}
            </span>
          )}
        </span>
        <Icon icon={ChevronDown} size="menu" />
      </button>
      {open && (
        <SettingsSelectListbox
          placement={placement}
          popupRef={popupRef}
          followsContent={followsContent}
          label={label}
          value={options[selectedIndex]?.value ?? ''}
          options={options}
          anchor={trigger.current}
          activeIndex={activeIndex}
          roving
          optionRefs={optionRefs}
          onChoose={choose}
          onHover={setActiveIndex}
          onOptionKeyDown={onOptionKey}
        />
      )}
    </>
  );
}

/**
 * Gives the index that a key leads to, or undefined for a key that doesn't move. Home and End take
 * the first and last index without asking whether they are disabled; `choose` checks that.
 */
function optionTarget(key: string, active: number, options: readonly SelectOption[]): number | undefined {
  if (key === 'ArrowDown') return stepEnabledIndex(active, 1, options);
  if (key === 'ArrowUp') return stepEnabledIndex(active, -1, options);
  if (key === 'Home') return 0;
  if (key === 'End') return options.length - 1;
  return undefined;
}
