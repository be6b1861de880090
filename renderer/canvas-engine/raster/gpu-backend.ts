import type { TilePatch } from './atlas-painter.ts';
import { TILE_SIZE } from './tile-grid.ts';

/** Puts the tiles of an atlas together into one picture. */
export interface GpuBackend {
  name: 'webgpu' | 'webgl2';
  canvas: HTMLCanvasElement;
  /** Three numbers for each tile: its place in the picture, and its slot in the atlas. */
  draw(
    width: number,
    height: number,
    instances: Float32Array<ArrayBuffer>,
    count: number,
    work: readonly TilePatch[],
  ): void;
  dispose(): void;
}

/** Which way to draw. "auto" leaves out renderers that only stand in for a GPU. */
export type RasterBackend = 'auto' | 'webgpu' | 'webgl2' | 'canvas2d';

const ATLAS_COLUMNS = 7;
export const ATLAS_SLOTS = ATLAS_COLUMNS * ATLAS_COLUMNS;
export const ATLAS_SIZE = ATLAS_COLUMNS * TILE_SIZE;

export const slotPlace = (slot: number): { x: number; y: number } => ({
  x: (slot % ATLAS_COLUMNS) * TILE_SIZE,
  y: Math.floor(slot / ATLAS_COLUMNS) * TILE_SIZE,
});

export const isSoftwareRenderer = (name: string): boolean =>
  /swiftshader|llvmpipe|software|basic render|softpipe|warp/i.test(name);
