// The colours that a group can have, by the name it stores.
const NAMES = ['ivory', 'violet', 'graphite', 'ocean', 'sage', 'plum', 'amber', 'rose'] as const;
const EARLIER: Readonly<Record<string, (typeof NAMES)[number]>> = { purple: 'violet' };

export const GROUP_COLOURS: readonly { name: string; label: string }[] = [
  { name: 'ivory', label: '象牙' },
  { name: 'violet', label: '紫罗兰' },
  { name: 'graphite', label: '石墨' },
  { name: 'ocean', label: '海蓝' },
  { name: 'sage', label: '鼠尾草' },
  { name: 'plum', label: '梅紫' },
  { name: 'amber', label: '琥珀' },
  { name: 'rose', label: '玫瑰' },
];

/** A colour of one's own counts only when written out in full. */
export const isHexColour = (colour: unknown): colour is string =>
  typeof colour === 'string' && /^#[0-9a-f]{6}$/i.test(colour);

/** Any other is drawn as the first. */
export const isGroupColour = (colour: unknown): boolean =>
  isHexColour(colour) ||
  Object.hasOwn(EARLIER, String(colour)) ||
  GROUP_COLOURS.some(({ name }) => name === colour);

/** The custom property that holds the colour in each theme. */
export function groupColourProperty(colour: unknown): string {
  const name = EARLIER[String(colour)] ?? NAMES.find((each) => each === colour) ?? 'ivory';
  return `--group-${name}`;
}

export const groupColourValue = (colour: unknown): string =>
  isHexColour(colour) ? colour : `var(${groupColourProperty(colour)})`;
