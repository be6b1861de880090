/*
 * Draws one button that the pointer or the keyboard can take hold of. It has no dragging logic of
 * its own: the caller's handlers are spread onto it, and data-handle marks which grip it is.
 */
import type { CSSProperties } from 'react';
import { useTranslate } from '../../../i18n/language.tsx';
import type { ToolHandle } from './handle-drag.ts';
import type { HandleEvents } from './use-handle-drag.ts';

export interface HandleGripProps {
  handle: ToolHandle;
  events: HandleEvents;
  style?: CSSProperties;
}

/**
 * These texts pass through the translator; a handle without an entry is labelled with its own
 * identifier.
 */
const NAMES: Readonly<Record<string, string>> = {
  move: '移动',
  rotate: '旋转',
  n: '上边',
  s: '下边',
  e: '右边',
  w: '左边',
  nw: '左上角',
  ne: '右上角',
  se: '右下角',
  sw: '左下角',
};

/** Follows the pointer, and the arrow keys. */
export function HandleGrip({ handle, events, style }: HandleGripProps) {
  const t = useTranslate();
  return (
    <button
      type="button"
      className={handle === 'move' ? 'image-tool-mover' : 'image-tool-handle'}
      aria-label={t(NAMES[handle] ?? handle)}
      data-handle={handle}
      style={style}
      {...events}
    />
  );
}
