// The colours by which lines are told apart: chosen for a line, chosen for its role, or by the role's place in the palette.
import type {
  AudioDialogueDraft,
  AudioDialogueLine,
} from '../../../config/contracts/media/dialogue-draft.ts';

/** They are kept with the draft, and read well on both themes. */
export const DEFAULT_PALETTE: readonly string[] = Object.freeze([
  '#5b8def',
  '#e07a5f',
  '#3fa796',
  '#b07fd8',
  '#d9a441',
  '#4fa3c7',
  '#d5698f',
  '#7c9c4d',
]);
const NOBODY = '#8b919c';

export const paletteOf = ({ palette }: AudioDialogueDraft): readonly string[] => palette ?? DEFAULT_PALETTE;

export function roleColor(draft: AudioDialogueDraft, roleId: string): string {
  const at = draft.roles.findIndex(({ id }) => id === roleId);
  const palette = paletteOf(draft);
  return at < 0 ? NOBODY : (draft.roles[at]!.color ?? palette[at % palette.length]!);
}

export const lineColor = (draft: AudioDialogueDraft, { color, roleId }: AudioDialogueLine): string =>
  color ?? roleColor(draft, roleId);

/** Nothing when the colour can't be moved there. */
export function movedColor(
  palette: readonly string[],
  from: number,
  to: number,
): readonly string[] | undefined {
  const isInside = (at: number) => Number.isInteger(at) && at >= 0 && at < palette.length;
  return from !== to && isInside(from) && isInside(to)
    ? palette.toSpliced(from, 1).toSpliced(to, 0, palette[from]!)
    : undefined;
}
