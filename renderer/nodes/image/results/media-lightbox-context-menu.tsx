/*
 * Draws a menu at the pointer, in a portal, with a row for each handler that was passed in. A
 * press elsewhere, the window losing focus, Escape or a chosen row closes it. The window listeners
 * are bound once per mount and call the current onClose through a ref. Presses inside the menu are
 * stopped before they reach the window, or they would close it ahead of the row's click.
 */
import { type SyntheticEvent, useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useTranslate } from '../../../i18n/language.tsx';
import { useInitialFocus } from '../../../ui/surfaces/focus.ts';
import { MenuRow } from '../../../ui/surfaces/menu-row.tsx';
import { surfaceRoot } from '../../../ui/surfaces/surface-root.ts';
import '../../../ui/surfaces/surface.css';

export interface MediaLightboxContextMenuProps {
  pointer: { x: number; y: number };
  onClose: () => void;
  onCopy?: () => void;
  onSaveAs?: () => void;
  onSaveAllAs?: () => void;
  onShowInFolder?: () => void;
}

const MARGIN = 8;
/**
 * Assumed size of the menu in pixels. It isn't measured, so more rows or longer labels may need
 * larger numbers here.
 */
const ROOM = { width: 190, height: 180 };
const ACTION = 'canvas.media-lightbox.context-menu';

/**
 * React passes events up the component tree even out of a portal, so they would reach the
 * components around the menu.
 */
const keep = (event: SyntheticEvent) => event.stopPropagation();

/** What can be done with media that fills the window. */
export function MediaLightboxContextMenu(props: MediaLightboxContextMenuProps) {
  const { pointer, onClose } = props;
  const t = useTranslate();
  const menu = useRef<HTMLDivElement>(null);
  // The effect runs once and would otherwise hold on to the onClose of the first render.
  const newest = useRef(onClose);
  newest.current = onClose;
  useInitialFocus(true, menu);
  useEffect(() => {
    const stop = new AbortController();
    const { signal } = stop;
    const close = () => newest.current();
    window.addEventListener('pointerdown', close, { signal });
    window.addEventListener('blur', close, { signal });
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      // Caught in the capture phase on the window, the key doesn't get to listeners further down
      // the page, which might act on Escape too.
      event.stopImmediatePropagation();
      close();
    };
    window.addEventListener('keydown', onKeyDown, { capture: true, signal });
    return () => stop.abort();
  }, []);

  // In a window 1000 wide the room is 810: a pointer at 950 gives 810, one at 3 gives 8. In a
  // window too small for the menu the margin wins, as it is applied last.
  const within = (place: number, room: number) => Math.max(MARGIN, Math.min(place, room));
  const rows = [
    ['copy', '复制', props.onCopy],
    ['save-as', '另存当前文件', props.onSaveAs],
    ['save-all-as', '保存全部结果', props.onSaveAllAs],
    ['show-in-folder', '在文件夹中显示', props.onShowInFolder],
  ] as const;
  return createPortal(
    <div
      ref={menu}
      className="ui-popup lightbox-menu"
      role="menu"
      tabIndex={-1}
      aria-label={t('图片操作')}
      data-surface=""
      data-action-ui-id={ACTION}
      style={{
        left: within(pointer.x, window.innerWidth - ROOM.width),
        top: within(pointer.y, window.innerHeight - ROOM.height),
      }}
      onContextMenu={(event) => {
        event.preventDefault();
        keep(event);
      }}
      onMouseDown={keep}
      onPointerDown={(event) => {
        // Others listen on the window itself.
        event.nativeEvent.stopImmediatePropagation();
        // Stopping the native event doesn't stop React's own bubbling, which needs this second
        // call.
        keep(event);
      }}
    >
      {rows.map(
        ([id, label, handler]) =>
          handler && (
            <MenuRow
              key={id}
              label={label}
              actionId={`${ACTION}.${id}`}
              onClick={() => {
                // Closed first, so the menu is gone while the handler does its work.
                onClose();
                handler();
              }}
            />
          ),
      )}
    </div>,
    surfaceRoot(),
  );
}
