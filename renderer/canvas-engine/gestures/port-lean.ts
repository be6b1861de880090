// The port of a card comes towards the pointer.
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { clampNumber } from '../../model/viewport/viewport-math.ts';

const REST_GAP = 10;
const PORT_WIDTH = 22;
/** Between neighbours that were placed by themselves, in canvas units. */
const CARD_GAP = 32;

/** The room between a card and its port, in screen pixels: the next card would cover a port further out. */
export const portRestGap = (zoom: number): number => clampNumber(CARD_GAP * zoom - PORT_WIDTH, 0, REST_GAP);

/** The anchor is where the pointer entered the card. */
export function placeNodePort(wrapper: HTMLElement, pointer: Point, anchor: Point, zoom: number): void {
  const { width, height } = wrapper.getBoundingClientRect();
  if (!(width > 0 && height > 0)) return;
  const rest = portRestGap(zoom);
  const lean = (travel: number, reach: number) => clampNumber(travel / reach, -1, 1);
  const gap = rest * (1 + lean(pointer.x - anchor.x, Math.min(56, width / 4)));
  const offset = Math.min(rest, height / 6) * lean(pointer.y - anchor.y, Math.min(48, height / 3));
  wrapper.style.setProperty('--native-port-gap', `${gap}px`);
  wrapper.style.setProperty('--native-port-offset-y', `${offset}px`);
}

export function restNodePort(wrapper: HTMLElement): void {
  wrapper.style.removeProperty('--native-port-gap');
  wrapper.style.removeProperty('--native-port-offset-y');
}
