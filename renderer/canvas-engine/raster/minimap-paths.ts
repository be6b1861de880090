// The shapes and bounds of the small map of a canvas.
import type { Box, CanvasNode, Point, Size } from '../../../config/contracts/canvas-document.ts';

export interface MinimapNodePaths {
  minX: number;
  maxX: number;
  minY: number;
  maxY: number;
  path: string;
  /** Groups lie below the nodes in them. */
  groupPath: string;
}

const UNSIZED: Size = { width: 350, height: 450 };

export type MappedNode = Pick<CanvasNode, 'position' | 'size'> & Partial<Pick<CanvasNode, 'type'>>;

export function minimapNodePaths(nodes: readonly MappedNode[]): MinimapNodePaths {
  const bounds = { minX: Infinity, maxX: -Infinity, minY: Infinity, maxY: -Infinity };
  const rects: string[] = [];
  const groups: string[] = [];
  for (const { type, position, size = UNSIZED } of nodes) {
    const { x, y } = position;
    const { width, height } = size;
    bounds.minX = Math.min(bounds.minX, x);
    bounds.maxX = Math.max(bounds.maxX, x + width);
    bounds.minY = Math.min(bounds.minY, y);
    bounds.maxY = Math.max(bounds.maxY, y + height);
    (type === 'group' ? groups : rects).push(`M${x} ${y}h${width}v${height}h${-width}z`);
  }
  return { ...bounds, path: rects.join(''), groupPath: groups.join('') };
}

/** Room for all nodes, for what is visible, and for a region around the origin. */
export function minimapBounds(nodes: MinimapNodePaths, visible: Box): Box {
  const minX = Math.min(nodes.minX, visible.x, -200) - 300;
  const maxX = Math.max(nodes.maxX, visible.x + visible.width, 2400) + 300;
  const minY = Math.min(nodes.minY, visible.y, -100) - 200;
  const maxY = Math.max(nodes.maxY, visible.y + visible.height, 1400) + 200;
  return { x: minX, y: minY, width: Math.max(maxX - minX, 1200), height: Math.max(maxY - minY, 800) };
}

export const rectPath = ({ x, y, width, height }: Box): string => `M${x} ${y}h${width}v${height}h${-width}z`;

/** For a drawing whose transform is unknown. */
export function pointByFraction(client: Point, drawing: DOMRect, bounds: Box): Point {
  return {
    x: bounds.x + ((client.x - drawing.left) / drawing.width) * bounds.width,
    y: bounds.y + ((client.y - drawing.top) / drawing.height) * bounds.height,
  };
}
