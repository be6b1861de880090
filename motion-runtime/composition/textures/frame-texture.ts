// A part of the scene as pixels, for the frame that is being drawn.
import type { BitmapSource } from './bitmap-source.ts';

export type TextureSource = Element | BitmapSource | null | undefined;

export interface TextureOptions {
  /** "bitmap" takes the source's own pixels and ignores all else. */
  source?: 'bitmap';
  exclude?: readonly (Element | null)[];
  width?: number;
  height?: number;
  region?: { x: number; y: number; width: number; height: number };
  pixelRatio?: number;
}

export interface FrameTexture {
  version: number;
  source: HTMLCanvasElement;
  width: number;
  height: number;
  pixelWidth: number;
  pixelHeight: number;
  pixelRatio: number;
  time: number;
  colorSpace: 'srgb';
  origin: { x: number; y: number };
  lifetime: 'frame';
  /** A copy that outlives the frame. */
  snapshot(): Promise<ImageBitmap>;
}
