// The canvas as a grid of square pictures, at the zoom it was drawn at.
import type { Rect } from '../scene/rect-index.ts';

export interface RasterFrame {
  /** The screen offset of the canvas's origin within the picture. */
  x: number;
  y: number;
  zoom: number;
  /** The zoom that the tiles are drawn at. */
  rasterZoom: number;
  dpr: number;
  /** In screen pixels. */
  width: number;
  height: number;
}

export interface TileGrid {
  /** Raster pixels for each canvas unit. */
  scale: number;
  pixelsPerCss: number;
  left: number;
  top: number;
  width: number;
  height: number;
  column: number;
  row: number;
  columns: number;
  rows: number;
}

export interface Tile<Item> {
  x: number;
  y: number;
  key: string;
  items: Item[];
}

export const TILE_SIZE = 512;

export function tileGrid(frame: RasterFrame, size = TILE_SIZE): TileGrid {
  const scale = frame.rasterZoom * frame.dpr;
  const pixelsPerCss = scale / frame.zoom;
  const width = Math.ceil(frame.width * pixelsPerCss) + 1;
  const height = Math.ceil(frame.height * pixelsPerCss) + 1;
  const left = Math.floor(-frame.x * pixelsPerCss);
  const top = Math.floor(-frame.y * pixelsPerCss);
  const column = Math.floor(left / size);
  const row = Math.floor(top / size);
  return {
    scale,
    pixelsPerCss,
    left,
    top,
    width,
    height,
    column,
    row,
    columns: Math.ceil((left + width) / size) - column,
    rows: Math.ceil((top + height) / size) - row,
  };
}

/** Only tiles that hold something exist. */
export function assignTiles<Item extends { bounds: Rect }>(
  items: readonly Item[],
  grid: TileGrid,
  size = TILE_SIZE,
): Tile<Item>[] {
  const tiles = new Map<number, Tile<Item>>();
  const perUnit = grid.scale / size;
  for (const item of items) {
    const { bounds } = item;
    const firstColumn = Math.max(0, Math.floor(bounds.left * perUnit) - grid.column);
    const lastColumn = Math.min(grid.columns, Math.ceil(bounds.right * perUnit) - grid.column);
    const firstRow = Math.max(0, Math.floor(bounds.top * perUnit) - grid.row);
    const lastRow = Math.min(grid.rows, Math.ceil(bounds.bottom * perUnit) - grid.row);
    for (let row = firstRow; row < lastRow; row += 1) {
      for (let column = firstColumn; column < lastColumn; column += 1) {
        const at = row * grid.columns + column;
        const known = tiles.get(at);
        if (known) {
          known.items.push(item);
          continue;
        }
        const [x, y] = [grid.column + column, grid.row + row];
        tiles.set(at, { x, y, key: `${x}:${y}`, items: [item] });
      }
    }
  }
  return [...tiles.values()];
}
