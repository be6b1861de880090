/*
 * Offers the layouts in a popover and hands the chosen one to `onTidy`; the rearranging itself is
 * left to the caller. For a selection the choice takes effect at once, while for the whole canvas
 * it is first held in `chosen`, which swaps the menu for a confirmation. The trigger is disabled
 * below two nodes. Arrow movement and Escape in the menu go through a separate key handler.
 */
import { Columns3, LayoutDashboard, LayoutGrid, type LucideIcon, Rows3 } from 'lucide-react';
import { type KeyboardEvent, useId, useLayoutEffect, useRef, useState } from 'react';
import type { TidyLayoutStrategy } from '../../../config/canvas-model/edits/tidy-layout.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { useExclusivePopover } from '../../ui/surfaces/exclusive-popover.ts';
import { focusQuietly } from '../../ui/surfaces/focus.ts';
import { Popover } from '../../ui/surfaces/popover.tsx';
import { rovingTarget } from '../../ui/surfaces/roving.ts';

export interface CanvasTidyControlsProps {
  /** How many would be placed anew: of the selected ones, else of all. */
  count: number;
  /**
   * Decides the path of a choice: 'selection' tidies directly, 'canvas' asks first. It also sets
   * the label of the trigger.
   */
  scope: 'selection' | 'canvas';
  /** The toolbar at the foot opens upwards, the floating actions downwards. */
  place: 'toolbar' | 'selection';
  disabled?: boolean;
  onTidy: (strategy: TidyLayoutStrategy) => void;
}

/**
 * In the order of the menu; the first one takes the focus when one comes back from the
 * confirmation.
 */
const STRATEGIES: readonly { strategy: TidyLayoutStrategy; label: string; icon: LucideIcon }[] = [
  { strategy: 'grid', label: '宫格布局', icon: LayoutGrid },
  { strategy: 'horizontal', label: '水平布局', icon: Columns3 },
  { strategy: 'vertical', label: '垂直布局', icon: Rows3 },
];

const MENU_WIDTH = 210;

/** Rearranges nodes. A layout of the whole canvas is confirmed first. */
export function CanvasTidyControls({
  count,
  scope,
  place,
  disabled = false,
  onTidy,
}: CanvasTidyControlsProps) {
  const t = useTranslate();
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  // Null while the menu shows; a strategy means that its confirmation shows.
  const [chosen, setChosen] = useState<TidyLayoutStrategy | null>(null);
  // Resets both, so that the next opening starts with the menu and not with an old confirmation.
  const close = () => {
    setOpen(false);
    setChosen(null);
  };
  useExclusivePopover(useId(), isOpen, close);
  // Shared by the menu and the confirmation, of which only one is mounted at a time.
  const panel = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the other content takes the keyboard over
  useLayoutEffect(() => {
    // Runs on a change of `chosen`, not on opening. Forward it finds the confirming button, marked
    // with `data-initial-focus`; back it finds the first menu item. On closing, `isOpen` is
    // already false and the focus is left alone.
    if (isOpen) focusQuietly(panel.current?.querySelector('[data-initial-focus], [role="menuitem"]') ?? null);
  }, [chosen]);

  const pick = (strategy: TidyLayoutStrategy) => {
    // The popover stays open here, since the confirmation appears in it.
    if (scope === 'canvas') {
      setChosen(strategy);
      return;
    }
    close();
    onTidy(strategy);
  };
  return (
    <>
      <IconButton
        ref={trigger}
        icon={LayoutDashboard}
        label={scope === 'selection' ? '整理所选节点' : '整理画布'}
        actionId="canvas.tidy"
        disabled={disabled || count < 2}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => (isOpen ? close() : setOpen(true))}
      />
      <Popover
        open={isOpen}
        anchor={trigger}
        label="整理布局"
        side={place === 'toolbar' ? 'top' : 'bottom'}
        width={MENU_WIDTH}
        onClose={close}
      >
        {chosen === null ? (
          <div
            ref={panel}
            role="menu"
            aria-label={t('整理布局')}
            onKeyDown={(event) => handleTidyMenuKeys(event, close, trigger.current)}
          >
            {STRATEGIES.map(({ strategy, label, icon }) => (
              <button
                key={strategy}
                type="button"
                className="ui-menu-item"
                role="menuitem"
                data-action-ui-id={`canvas.tidy.${strategy}`}
                onClick={() => pick(strategy)}
              >
                <Icon icon={icon} size="menu" />
                <span className="ui-menu-label">{t(label)}</span>
              </button>
            ))}
          </div>
        ) : (
          <div ref={panel} className="canvas-tidy-confirm">
            <p>
              {t('将重新排列画布上的节点，共')} {count} {t('个。可以撤销。')}
            </p>
            <div>
              <Button size="s" onClick={() => setChosen(null)}>
                {t('返回')}
              </Button>
              <Button
                size="s"
                look="primary"
                data-initial-focus=""
                onClick={() => {
                  // `chosen` still holds the strategy after this: the reset only shows in the next
                  // render.
                  close();
                  onTidy(chosen);
                }}
              >
                {t('整理')}
              </Button>
            </div>
          </div>
        )}
      </Popover>
    </>
  );
}

/**
 * Handles keys for the whole menu from one listener on its container. Keys it has no use for pass
 * through untouched.
 */
export function handleTidyMenuKeys(
  event: KeyboardEvent<HTMLElement>,
  close: () => void,
  trigger: Element | null,
): void {
  const menu = event.currentTarget;
  if (event.key === 'Enter' || event.key === ' ') {
    // Only marks the menu. The default must stand, because the browser turns the key into the
    // click that picks the item.
    menu.dataset.activation = 'keyboard';
    return;
  }
  if (event.key === 'Escape') {
    // Keeps the same key press from also reaching handlers further out.
    event.stopPropagation();
    close();
    // Waits a frame, so that the closing is under way before the trigger gets the focus.
    requestAnimationFrame(() => focusQuietly(trigger));
    return;
  }
  // Disabled and hidden items are left out before counting, so the index and the length passed on
  // refer to the same list.
  const items = [...menu.querySelectorAll<HTMLButtonElement>('[role="menuitem"]:not(:disabled)')].filter(
    (item) => item.checkVisibility(),
  );
  // With the second of three items focused this passes 1 and 3; with the focus outside the items
  // the index is -1.
  const target = rovingTarget(
    event.key,
    items.indexOf(document.activeElement as HTMLButtonElement),
    items.length,
  );
  if (target === undefined) return;
  // From here the key is used up: it must neither scroll nor act on anything around the menu.
  event.preventDefault();
  event.stopPropagation();
  focusQuietly(items[target]);
}
