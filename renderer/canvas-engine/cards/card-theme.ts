// The colours and letters with which cards are drawn.

import { groupColourProperty, isHexColour } from '../../../config/canvas-model/groups/group-colours.ts';
import type { StyleSnapshot } from '../raster/element-style.ts';

export interface CardTheme {
  font: string;
  foreground: string;
  muted: string;
  body: string;
  /** Behind a picture, which may be transparent. */
  ground: string;
  /** Below a picture or a heading. */
  accent: string;
  border: string;
  groups: Readonly<Record<string, string>>;
  /** The words of the system in the user's language. */
  translate: (text: string, values?: Readonly<Record<string, number>>) => string;
}

const GROUP_NAMES = ['ivory', 'violet', 'graphite', 'ocean', 'sage', 'plum', 'amber', 'rose'];

export const CARD_COLOURS: readonly string[] = [
  '--fg-default',
  '--fg-muted',
  '--canvas-node-bg',
  '--picture-ground',
  '--canvas-controls-hover',
  '--canvas-node-border',
  ...GROUP_NAMES.map((name) => `--group-${name}`),
];

export function cardTheme(
  { colors, fontFamily }: StyleSnapshot,
  translate: CardTheme['translate'],
): CardTheme {
  return {
    font: fontFamily,
    foreground: colors['--fg-default'] || '#26272c',
    muted: colors['--fg-muted'] || '#62646d',
    body: colors['--canvas-node-bg'] || '#fff',
    ground: colors['--picture-ground'] || '#c3c6cd',
    accent: colors['--canvas-controls-hover'] || '#f4f4f5',
    border: colors['--canvas-node-border'] || '#dddfe5',
    groups: colors,
    translate,
  };
}

/** Six digits, so that an opacity can follow. */
export function groupColour(theme: CardTheme, colour: unknown): string {
  return isHexColour(colour) ? colour : (theme.groups[groupColourProperty(colour)] ?? theme.accent);
}
