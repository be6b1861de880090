import { useLayoutEffect } from 'react';
import { useScene } from '../scene/scene-context.ts';
import type { FontDefinition } from './font-registry.ts';

export const defineFont = (font: FontDefinition): FontDefinition => Object.freeze({ ...font });

/** Registers the font, and answers the family to write into a style. */
export function useFont(font: FontDefinition): string {
  const { asset, fonts } = useScene();
  useLayoutEffect(() => fonts.register(font, asset), [font, fonts, asset]);
  return JSON.stringify(font.family);
}
