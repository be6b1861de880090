// How much of a card can be made out at a zoom.
import type { Size } from '../../../config/contracts/canvas-document.ts';

const LEAST_LIVE = { width: 116, height: 40 };
const LEAST_READABLE = { width: 26, height: 15 };

/** Below it nobody reads what he writes. */
export const LEAST_WRITING_ZOOM = 0.6;

/** Too small to work in: the card is drawn, not mounted. */
export const isCompact = ({ width, height }: Size, zoom: number): boolean =>
  width * zoom < LEAST_LIVE.width || height * zoom < LEAST_LIVE.height;

/** Too small to tell more than that it is there. */
export const isSpeck = ({ width, height }: Size, zoom: number): boolean =>
  width * zoom < LEAST_READABLE.width || height * zoom < LEAST_READABLE.height;
