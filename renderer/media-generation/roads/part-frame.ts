// Which part of a picture a service is given that only paints whole pictures.
import type { Size } from '../../../config/contracts/canvas-document.ts';
import { sidesOfRatio } from '../../../config/contracts/values/aspect-ratio.ts';

export interface Box extends Size {
  x: number;
  y: number;
}

export interface PartFrame extends Box {
  /** Of those that the service paints. */
  ratio: string;
}

/** Of the marked part's longer side, to all sides: a model goes by what is around it. */
const SURROUNDINGS = 0.3;
/** Of the picture's shorter side: a cup alone says little of the table that it stands on. */
const LEAST = 0.4;

/** What is marked, with as much around it as a model needs. */
export function frameAround(marked: Box, picture: Size, ratios: readonly string[]): PartFrame {
  const around = Math.max(marked.width, marked.height) * SURROUNDINGS;
  const least = Math.min(picture.width, picture.height) * LEAST;
  const grown = (side: number, most: number) => Math.min(most, Math.max(side + 2 * around, least));
  const width = grown(marked.width, picture.width);
  const height = grown(marked.height, picture.height);
  const x = marked.x + (marked.width - width) / 2;
  const y = marked.y + (marked.height - height) / 2;
  return frameOver({ x, y, width, height }, picture, ratios);
}

/** The smallest frame over all of it that has a shape which the service paints. It leaves the picture only where it has to. */
export function frameOver(box: Box, picture: Size, ratios: readonly string[]): PartFrame {
  const frames = ratios.flatMap((ratio): PartFrame[] => {
    const { across, down } = sidesOfRatio(ratio) ?? {};
    if (!across || !down) return [];
    const height = Math.max(box.height, (box.width * down) / across);
    const width = (height * across) / down;
    const x = placed(box.x + (box.width - width) / 2, width, picture.width);
    const y = placed(box.y + (box.height - height) / 2, height, picture.height);
    return [{ x, y, width, height, ratio }];
  });
  const area = ({ width, height }: Size) => width * height;
  const outside = (frame: Box) =>
    area(frame) - Math.min(frame.width, picture.width) * Math.min(frame.height, picture.height);
  return frames.reduce((best, each) =>
    area(each) + outside(each) < area(best) + outside(best) ? each : best,
  );
}

const placed = (start: number, length: number, most: number): number =>
  length > most ? (most - length) / 2 : Math.min(Math.max(start, 0), most - length);
