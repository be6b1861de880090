// What a tool does to the picture as a whole, drawn before it is done.
import type { CSSProperties } from 'react';
import type { Size } from '../../../../config/contracts/canvas-document.ts';
import { isFiniteNumber, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { outpaintGeometry } from '../handles/handle-drag.ts';
import type { ExtendedCanvas } from '../handles/preview-view.ts';

export interface PreviewShape {
  canvas?: ExtendedCanvas;
  style?: CSSProperties;
}

/**
 * In degrees, and taken only where no finite angle is set: an angle of 0 stays 0.
 */
const USUAL_ANGLE = 90;

export const rotationOf = ({ rotateAngle }: JsonObject): number =>
  isFiniteNumber(rotateAngle) ? rotateAngle : USUAL_ANGLE;

export const extended = (settings: JsonObject, { width, height }: Size): PreviewShape => ({
  canvas: outpaintGeometry(settings, { width, height }),
});

export function turned(settings: JsonObject, { width, height }: Size): PreviewShape {
  const angle = rotationOf(settings);
  const turn = (angle * Math.PI) / 180;
  // Cosine is negative between 90 and 270 degrees; without the absolute values the sides would
  // come out too short or below zero.
  const [across, down] = [Math.abs(Math.cos(turn)), Math.abs(Math.sin(turn))];
  // The box around the turned picture: 400 by 300 at 90 degrees needs 300 by 400, which puts left
  // at -50 and top at 50.
  const canvas = { width: width * across + height * down, height: width * down + height * across };
  return {
    canvas: { ...canvas, left: (canvas.width - width) / 2, top: (canvas.height - height) / 2 },
    style: { rotate: `${angle}deg` },
  };
}
