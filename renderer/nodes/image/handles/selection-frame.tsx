/*
 * Places a frame by percentages and puts eight pulling grips on it, with a grip for moving and a
 * note where wanted. It keeps no state: all grips share the same handlers, which can tell them
 * apart by the data-handle that HandleGrip writes.
 */
import type { CSSProperties } from 'react';
import type { ToolHandle } from './handle-drag.ts';
import { HandleGrip } from './handle-grip.tsx';
import type { HandleEvents } from './use-handle-drag.ts';

export interface SelectionFrameProps {
  /** In percentages of the picture. */
  place: { x: number; y: number; width: number; height: number };
  look: 'crop' | 'selection' | 'border';
  handles: HandleEvents;
  /**
   * Movable unless switched off, as for the border of an extension.
   */
  isMovable?: boolean;
  /** What the result will measure. */
  note?: string;
}

/**
 * Present for every look; only the move grip is optional.
 */
const PULLED: readonly ToolHandle[] = ['nw', 'n', 'ne', 'e', 'se', 's', 'sw', 'w'];

/** A rectangle on the picture with handles at its edges and corners. */
export function SelectionFrame({ place, look, handles, isMovable = true, note }: SelectionFrameProps) {
  const { x, y, width, height } = place;
  const style: CSSProperties = { left: `${x}%`, top: `${y}%`, width: `${width}%`, height: `${height}%` };
  return (
    <div className="image-tool-frame" data-look={look} style={style}>
      {isMovable && <HandleGrip handle="move" events={handles} />}
      {note && <output className="image-tool-note">{note}</output>}
      {PULLED.map((handle) => (
        <HandleGrip key={handle} handle={handle} events={handles} />
      ))}
    </div>
  );
}
