import type { LucideIcon } from 'lucide-react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslate } from '../../i18n/language.tsx';
import { Button, type ButtonLook } from '../controls/button.tsx';
import { IconButton } from '../controls/icon-button.tsx';
import { focusableElements, focusQuietly, useInitialFocus, useRestoreFocus, useSurface } from './focus.ts';
import { MenuRow, type MenuRowProps } from './menu-row.tsx';
import type { PopoverSide } from './popover-placement.ts';
import { rovingTarget } from './roving.ts';
import './menu.css';
import './surface.css';
import { surfaceRoot } from './surface-root.ts';
import type { Anchor, PopoverAlign } from './use-popover-placement.ts';
import { type PopupOptions, usePopup } from './use-popup.ts';

export type MenuItem = Omit<MenuRowProps, 'onClick'> & { id: string; onSelect: () => void };
/** `'-'` draws a line between groups. */
export type MenuEntry = MenuItem | '-';

/** The anchor is an element, or a point for a context menu: `pointAnchor(x, y)`. */
export type MenuProps = PopupOptions & {
  label: string;
  entries: readonly MenuEntry[];
  className?: string;
  actionId?: string;
};

/** A list of actions. Arrows move, Enter chooses, Escape and Tab lead back to where the focus was. */
export function Menu({
  open,
  onClose,
  anchor,
  label,
  entries,
  side,
  align,
  width,
  className,
  actionId,
}: MenuProps) {
  const t = useTranslate();
  const { present, popupRef, surface } = usePopup({ open, onClose, anchor, side, align, width });
  const shown = useRef(entries);
  if (open) shown.current = entries;
  const giveFocusBack = useRestoreFocus(open, popupRef);
  useInitialFocus(open, popupRef);
  useSurface(open, {
    onEscape: onClose,
    onTab: (event) => {
      event.preventDefault();
      onClose();
    },
  });
  if (!present) return null;

  return createPortal(
    <div
      {...surface}
      className={className ? `ui-popup ui-menu ${className}` : 'ui-popup ui-menu'}
      data-action-ui-id={actionId}
      role="menu"
      aria-label={t(label)}
      onKeyDown={moveInMenu}
    >
      {shown.current.map((entry, index) =>
        entry === '-' ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have nothing else to tell them apart
          <hr key={`line-${index}`} className="ui-menu-line" />
        ) : (
          <MenuRow
            {...entry}
            key={entry.id}
            onClick={() => {
              // First the focus: what the action opens must give it back to the control, not to this row.
              giveFocusBack();
              onClose();
              entry.onSelect();
            }}
            also={entry.also?.map((action) => ({
              ...action,
              onSelect() {
                giveFocusBack();
                onClose();
                action.onSelect();
              },
            }))}
          />
        ),
      )}
    </div>,
    surfaceRoot(anchor.current),
  );
}

/** The arrows, Home and End lead from row to row. */
export function moveInMenu(event: KeyboardEvent<HTMLDivElement>): void {
  const items = focusableElements(event.currentTarget);
  const at = items.indexOf(document.activeElement as HTMLElement);
  const target = rovingTarget(event.key, at, items.length);
  event.stopPropagation();
  if (target === undefined) return;
  event.preventDefault();
  focusQuietly(items[target]);
  items[target]?.scrollIntoView({ block: 'nearest' });
}

export type MenuButtonProps = {
  label: string;
  /** What is read out in place of the label. */
  spokenLabel?: string;
  entries: readonly MenuEntry[];
  icon?: LucideIcon;
  /** Shows the icon alone; the label is spoken and shown on hover. */
  iconOnly?: boolean;
  look?: ButtonLook;
  size?: 's' | 'm';
  side?: PopoverSide;
  align?: PopoverAlign;
  disabled?: boolean;
  actionId?: string;
  /** Entries that tell how things stand are asked for anew. */
  onOpen?: () => void;
};

/** A button with its menu. */
export function MenuButton({
  label,
  spokenLabel,
  entries,
  icon,
  iconOnly,
  look,
  size,
  side,
  align,
  disabled,
  actionId,
  onOpen,
}: MenuButtonProps) {
  const t = useTranslate();
  const trigger = useRef<HTMLButtonElement>(null);
  const [open, show] = useState(false);
  const setOpen = (isOpen: boolean) => {
    if (isOpen) onOpen?.();
    show(isOpen);
  };
  const common = {
    ref: trigger,
    size,
    disabled,
    actionId,
    'aria-haspopup': 'menu' as const,
    'aria-expanded': open,
    onClick: () => setOpen(!open),
    onKeyDown: (event: KeyboardEvent) => {
      if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
      event.preventDefault();
      setOpen(true);
    },
  };
  return (
    <>
      {iconOnly && icon ? (
        <IconButton {...common} icon={icon} label={label} />
      ) : (
        <Button {...common} icon={icon} look={look} aria-label={spokenLabel && t(spokenLabel)}>
          {t(label)}
        </Button>
      )}
      <Menu
        open={open}
        onClose={() => setOpen(false)}
        anchor={trigger}
        label={label}
        entries={entries}
        side={side}
        align={align}
      />
    </>
  );
}

/** The anchor of a context menu. Keep it in a ref or in state, so that it stays the same object. */
export function pointAnchor(x: number, y: number): Anchor {
  return { current: { getBoundingClientRect: () => new DOMRect(x, y, 0, 0) } };
}
