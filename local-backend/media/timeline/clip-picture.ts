// What happens to the picture of one clip: its part of the source at its speed, fitted into its box, with its effects.
import { objectOf } from '../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import {
  activeEffects,
  type EffectReader,
  effectReader,
  fadeOf,
  warmthIn,
} from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import { within } from '../../../config/contracts/values/number-grid.ts';
import { plain } from '../recipes/filter-text.ts';
import { assetIdOf, type ClipPlacement, type ClipTimelineItem } from './export-timeline.ts';

type Box = Pick<ClipPlacement, 'width' | 'height'>;
type Effect = (read: EffectReader, box: Box) => string;

export const SHORTEST_CLIP = 0.04;
const SLOWEST_PICTURE = 0.05;

export const clipLength = ({ duration }: ClipTimelineItem): number =>
  Math.max(SHORTEST_CLIP, finite(duration, SHORTEST_CLIP));

export const clipStart = ({ startTime }: ClipTimelineItem): number => Math.max(0, finite(startTime));

/** The filters that come first for a film, by asset. */
export type FilmColors = ReadonlyMap<string, readonly string[]>;

/** Where a clip stands in the film: in whole frames, so that no cut falls between two of them. */
export interface FrameSpan {
  readonly first: number;
  /** At least one. */
  readonly count: number;
}

/** Times that only differ by how they were added up belong to the same frame. */
const SAME_TIME = 1e-6;

export const frameAt = (seconds: number, fps: number): number => Math.round(seconds * fps + SAME_TIME);

export interface ClipShape extends Pick<ClipPlacement, 'width' | 'height' | 'fitMode'> {
  readonly fps: number;
  readonly colors: FilmColors;
  /** Tells a photo from what moves. */
  readonly stands: (item: ClipTimelineItem) => boolean;
  /** Of a layer, which stands on the timeline by itself. */
  readonly span?: FrameSpan;
  /** Of a clip in a sequence: for so many frames it begins with a held picture, while the transition into it lasts. */
  readonly preRoll?: number;
}

export function clipFilter(
  item: ClipTimelineItem,
  inputIndex: number,
  output: string,
  { width, height, fitMode, fps, colors, stands, span, preRoll = 0 }: ClipShape,
): string {
  // A film of one frame may be shorter than half a frame here, and yet it is seen.
  const paced = `fps=${plain(fps)}:eof_action=pass`;
  const fitting = [...fitted({ width, height }, fitMode), 'setsar=1'];
  const effects = clipEffectFilters(item.effects, { width, height });
  const form = span ? 'format=rgba' : 'format=gbrap';
  const filters = [
    ...(stands(item)
      ? [...fitting, paced, ...standing(item, [...effects, form], fps)]
      : [...(colors.get(assetIdOf(item)) ?? []), ...playedPart(item), paced, ...fitting, ...effects]),
    ...layerFilters(item),
    ...(preRoll > 0 ? [`tpad=start_mode=clone:start=${preRoll}`] : []),
    // The sound of a film may go on after its picture.
    ...(span ? ['tpad=stop=-1:stop_mode=clone', `trim=end_frame=${span.count}`] : []),
    form,
    // Now each frame is one step of time.
    ...(span ? [`setpts=PTS+${span.first}`] : []),
  ];
  return `[${inputIndex}:v]${filters.join(',')}[${output}]`;
}

function playedPart(item: ClipTimelineItem): string[] {
  const speed = Math.max(SLOWEST_PICTURE, finite(item.speed, 1));
  const length = Math.max(SHORTEST_CLIP, finite(item.duration, SHORTEST_CLIP) * speed);
  return [
    `trim=start=${plain(Math.max(0, finite(item.cropStart)))}:duration=${plain(length)}`,
    'setpts=PTS-STARTPTS',
    ...(item.reverse ? ['reverse'] : []),
    `setpts=PTS/${plain(speed)}`,
  ];
}

/** A photo is read, made small and given its look once, not again for each frame. Only grain is never twice the same. */
function standing(item: ClipTimelineItem, look: readonly string[], fps: number): string[] {
  const frames = Math.max(1, frameAt(clipLength(item), fps));
  const held = ['tpad=stop=-1:stop_mode=clone', `trim=end_frame=${frames}`];
  const isGrainy = activeEffects(item.effects).some(({ type }) => type === 'grain');
  return isGrainy ? [...held, ...look] : [...look, ...held];
}

const angleOf = ({ layerTransform }: ClipTimelineItem): number =>
  finite(objectOf(layerTransform).rotationDeg) % 360;

/** In the time of the clip itself. `filter` is "fade" or "afade". */
export function fadeFilters(item: ClipTimelineItem, filter: string): string[] {
  const length = clipLength(item);
  const [into, out] = [fadeOf(item.effects, 'fade-in', length), fadeOf(item.effects, 'fade-out', length)];
  return [
    ...(into > 0 ? [`${filter}=t=in:d=${plain(into)}`] : []),
    ...(out > 0 ? [`${filter}=t=out:st=${plain(length - out)}:d=${plain(out)}`] : []),
  ];
}

/** Mirrored, faded, seen through and turned, as the editor has it. */
function layerFilters(item: ClipTimelineItem): string[] {
  const { flipX, flipY, opacity } = objectOf(item.layerTransform);
  const [angle, alpha] = [angleOf(item), within(finite(opacity, 1), 0, 1)];
  const turn = `${plain(angle)}*PI/180`;
  const fades = fadeFilters(item, 'fade').map((fade) => `${fade}:alpha=1`);
  return [
    ...(flipX === true ? ['hflip'] : []),
    ...(flipY === true ? ['vflip'] : []),
    ...(alpha < 1 || angle !== 0 || fades.length > 0 ? ['format=rgba'] : []),
    ...fades,
    ...(alpha < 1 ? [`colorchannelmixer=aa=${plain(alpha)}`] : []),
    ...(angle !== 0 ? [`rotate=${turn}:ow=rotw(${turn}):oh=roth(${turn}):c=black@0`] : []),
  ];
}

/** For the overlay of a clip. One that is turned takes more room, around the same centre. */
export function cornerOf(
  item: ClipTimelineItem,
  { x, y, width, height }: Omit<ClipPlacement, 'fitMode'>,
): string {
  if (angleOf(item) === 0) return `x=${plain(x)}:y=${plain(y)}`;
  return `x=${plain(x + width / 2)}-w/2:y=${plain(y + height / 2)}-h/2`;
}

function fitted({ width, height }: Box, fitMode: string): string[] {
  const box = `${plain(width)}:${plain(height)}`;
  if (fitMode === 'stretch') return [`scale=${box}`];
  if (fitMode === 'cover') return [`scale=${box}:force_original_aspect_ratio=increase`, `crop=${box}`];
  return [`scale=${box}:force_original_aspect_ratio=decrease`, `pad=${box}:(ow-iw)/2:(oh-ih)/2:color=black`];
}

/** In the order of the list. What it doesn't know adds nothing. */
export function clipEffectFilters(effects: unknown, box: Box): string[] {
  return activeEffects(effects).flatMap(
    (effect) => EFFECTS.get(effect.type)?.(effectReader(effect), box) ?? [],
  );
}

const between = (value: number, minimum: number, maximum: number): string =>
  plain(within(value, minimum, maximum));

/** The filter refuses a radius for which the colours, stored at half the size, have no room. */
const blurred = (radius: number, { width, height }: Box): string =>
  `boxblur=${between(radius, 0, Math.min(20, Math.floor(Math.min(width, height) / 4)))}`;

const EFFECTS: ReadonlyMap<unknown, Effect> = new Map<unknown, Effect>([
  ['brightness', (read) => `eq=brightness=${between(read('value', 0), -1, 1)}`],
  ['contrast', (read) => `eq=contrast=${between(read('value', 1), 0, 3)}`],
  ['saturation', (read) => `eq=saturation=${between(read('value', 1), 0, 3)}`],
  ['hue', (read) => `hue=h=${between(read('rotation', 0), -180, 180)}`],
  ['blur', (read, box) => blurred(read('radius', 0), box)],
  [
    'motion-blur',
    (read) => `tmix=frames=${between(Math.round(read('distance', 20) / 12) + 1, 1, 9)}:weights='1'`,
  ],
  ['radial-blur', (read, box) => blurred(read('amount', 1) / 5, box)],
  ['sharpen', (read) => `unsharp=5:5:${between(read('amount', 1), 0, 2)}:5:5:0`],
  ['vignette', (read) => `vignette=PI/${between(8 - 4 * read('amount', 1), 2, 12)}`],
  ['grain', (read) => `noise=alls=${between(20 * read('amount', 1), 0, 100)}:allf=t`],
  [
    'temperature',
    (read) => `colorbalance=rs=${plain(0.3 * warmthIn(read))}:bs=${plain(-0.3 * warmthIn(read))}`,
  ],
  [
    'tint',
    (read) => {
      const shift = 0.25 * warmthIn(read);
      return `colorbalance=gm=${plain(Math.max(0, shift))}:gs=${plain(Math.max(0, -shift))}`;
    },
  ],
  ['tonal', (read) => `eq=gamma=${between(read('amount', 1), 0.1, 3)}`],
  [
    'chromaKey',
    (read) => {
      const softness = between(read('edgeSoftness', 0.1), 0, 1);
      return `colorkey=0x00FF00:${between(read('tolerance', 0.3), 0.01, 1)}:${softness}`;
    },
  ],
  ['glow', (read) => `unsharp=7:7:${plain(-within(read('intensity', 1), 0.1, 1.5))}:7:7:0`],
  [
    'chromatic-aberration',
    (read) => {
      const shift = Math.round(read('amount', 1));
      return `rgbashift=rh=${between(shift, -20, 20)}:bh=${between(-shift, -20, 20)}`;
    },
  ],
  ['shadow', (read) => `eq=brightness=${between(-0.1 * Math.abs(read('opacity', 0.8)), -0.5, 0)}`],
]);
