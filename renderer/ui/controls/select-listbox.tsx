/*
 * Renders the options of a select through a portal into the root that `surfaceRoot` gives for the
 * anchor. It holds no state: the caller sets the active option and the placement, and hears of
 * hovers, clicks and keys by index. The buttons are stored in `optionRefs` under the same index,
 * so that the caller can focus them.
 */
import { Check } from 'lucide-react';
import type { KeyboardEvent, RefObject } from 'react';
import { createPortal } from 'react-dom';
import { useTranslate } from '../../i18n/language.tsx';
import type { PopoverPlacement } from '../surfaces/popover-placement.ts';
import { Icon } from './icon.tsx';
import './select.css';
import type { SelectOption } from './select-option.ts';
import '../surfaces/surface.css';
import { surfaceRoot, surfaceTheme } from '../surfaces/surface-root.ts';
import { popupStyle } from '../surfaces/use-popover-placement.ts';

export type SettingsSelectListboxProps = {
  /**
   * Null while the list has no position yet; it is rendered all the same.
   */
  placement: PopoverPlacement | null;
  popupRef: RefObject<HTMLDivElement | null>;
  followsContent: boolean;
  label: string;
  value: string;
  options: readonly SelectOption[];
  /**
   * The element that the list belongs to. It decides the root and the theme, and its ancestors
   * lend the list their data attributes.
   */
  anchor: Element | null;
  className?: string;
  listboxLabel?: string;
  /**
   * The option that keys and the pointer move, apart from `value`, which is the chosen one. An
   * index outside the list, such as -1, marks none.
   */
  activeIndex: number;
  /** The focus moves among the options; without it they stay out of the tab order. */
  roving: boolean;
  optionRefs: RefObject<(HTMLElement | null)[]>;
  /**
   * Called for disabled options, too, since they are only marked with `aria-disabled` and still
   * take clicks. The caller has to refuse them.
   */
  onChoose: (index: number) => void;
  /**
   * Not called for a disabled option or for the one already active.
   */
  onHover: (index: number) => void;
  onOptionKeyDown: (event: KeyboardEvent, index: number) => void;
};

/** The list of a select, also used by other pickers. */
export function SettingsSelectListbox({
  placement,
  popupRef,
  followsContent,
  label,
  value,
  options,
  anchor,
  className,
  listboxLabel,
  activeIndex,
  roving,
  optionRefs,
  onChoose,
  onHover,
  onOptionKeyDown,
}: SettingsSelectListboxProps) {
  const t = useTranslate();
  // A node's tool panel takes presses on what carries its own marks.
  const inherited = (name: string) => anchor?.closest(`[${name}]`)?.getAttribute(name) ?? undefined;
  // React events bubble through a portal to the React parents of the list, hence the stopped
  // pointer press: without it, a press on an option would also count as one on whatever surrounds
  // the select.
  return createPortal(
    <div
      ref={popupRef}
      className={className ? `ui-popup ui-listbox ${className}` : 'ui-popup ui-listbox'}
      role="listbox"
      tabIndex={-1}
      aria-label={t(listboxLabel ?? label)}
      data-surface=""
      data-theme={surfaceTheme(anchor)}
      data-accent-theme={inherited('data-accent-theme')}
      data-node-tool-panel-owner={inherited('data-node-tool-panel-owner')}
      data-node-tool-panel-node-id={inherited('data-node-tool-panel-node-id')}
      style={popupStyle(placement, followsContent)}
      onPointerDown={(event) => event.stopPropagation()}
      // A press on the list, or its scroll bar, leaves the focus in the field that it belongs to.
      onMouseDown={(event) => !roving && event.preventDefault()}
    >
      {options.map((option, index) => (
        <button
          key={option.value}
          ref={(element) => {
            optionRefs.current[index] = element;
          }}
          type="button"
          className="ui-option"
          role="option"
          aria-selected={option.value === value}
          aria-disabled={option.disabled}
          tabIndex={roving && index === activeIndex ? 0 : -1}
          data-active={index === activeIndex || undefined}
          onPointerMove={() => index !== activeIndex && !option.disabled && onHover(index)}
          onClick={() => onChoose(index)}
          onKeyDown={(event) => onOptionKeyDown(event, index)}
        >
          <span className="ui-option-label">{t(option.label)}</span>
          <span className="ui-menu-check">{option.value === value && <Icon icon={Check} size="menu" />}</span>
        </button>
      ))}
    </div>,
    surfaceRoot(anchor),
  );
}
