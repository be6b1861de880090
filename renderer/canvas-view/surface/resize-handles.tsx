import type { ResizeHandle } from '../../canvas-engine/gestures/gesture-end.ts';

const HANDLES: readonly ResizeHandle[] = ['n', 'e', 's', 'w', 'nw', 'ne', 'se', 'sw'];

/** Invisible strips along the sides and corners; the pointer tells what they do. */
export function ResizeHandles() {
  return HANDLES.map((handle) => (
    <div
      key={handle}
      className={`canvas-resize-control canvas-node-edge-resize canvas-node-edge-resize-${handle}`}
      data-native-resize={handle}
      aria-hidden="true"
    />
  ));
}
