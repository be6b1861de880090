// How large a film is to be that nobody has given a size for: as its editor has it, else in the shape that most of it was filmed in.
import { failure } from '../../failure.ts';
import { isFiniteNumber, type JsonObject, objectOf, pick } from '../../json-values.ts';
import { finiteTimelineNumber as finite } from '../../media/clip-caption-presentation.ts';
import type { DezuDezuruTimeline } from './clip-timeline.ts';
import { FRAME, type FrameSize } from './editor-records.ts';

export interface FilmedPart {
  readonly width: number;
  readonly height: number;
  readonly duration: number;
}

/**
 * Bounds for each side, in pixels.
 */
const [LEAST, MOST] = [144, 3840];
/**
 * Two ratios that differ by no more than 2 % count as the same shape.
 */
const NEAR = Math.log(1.02);
const USUAL_RATIOS = [1, 4 / 3, 3 / 4, 16 / 9, 9 / 16, 3 / 2, 2 / 3, 2, 1 / 2, 21 / 9, 9 / 21];

const unknown = () =>
  failure('CLIP_EXPORT_SIZE_UNKNOWN', {
    text: 'The clips have no common shape: say width and height of the film.',
  });

/**
 * On a logarithmic scale, so the order doesn't matter and 2:1 is as far from a square as 1:2.
 */
const distance = (one: number, other: number) => Math.abs(Math.log(one / other));
const total = (parts: readonly FilmedPart[]) => parts.reduce((sum, { duration }) => sum + duration, 0);

/** Of more than half of the film, or of its parts. */
export function dominantAspectRatio(parts: readonly FilmedPart[]): number {
  // Each part gathers all that are near its shape, and the group with the longest total wins; with
  // equal time, the one with more parts. Without parts nothing is a majority, and it throws.
  const ratioOf = ({ width, height }: FilmedPart) => width / height;
  const [winner = []] = parts
    .map((part) => parts.filter((each) => distance(ratioOf(each), ratioOf(part)) <= NEAR))
    .toSorted((one, other) => total(other) - total(one) || other.length - one.length);
  const isMost = total(winner) > total(parts) / 2 || winner.length > parts.length / 2;
  if (!isMost) throw unknown();
  // The mean of the group, weighted by duration and taken over logarithms, so wide and tall
  // deviations weigh alike.
  const logarithm = winner.reduce((sum, part) => sum + Math.log(ratioOf(part)) * part.duration, 0);
  const mean = Math.exp(logarithm / total(winner));
  // A mean close to a usual ratio becomes that ratio: 1920 by 1088 is about 1.765, within 2 % of
  // 16:9, and gives exactly 16:9.
  const [nearest] = USUAL_RATIOS.toSorted((one, other) => distance(one, mean) - distance(other, mean));
  return distance(nearest!, mean) <= NEAR ? nearest! : mean;
}

type SizeOf = (media: JsonObject) => FrameSize | undefined;

export function sizeOfAsset(asset: JsonObject): FrameSize | undefined {
  // The asset's own width and height win over those in its metadata. Unless both are positive
  // numbers, the size is unknown.
  const { width, height } = { ...objectOf(asset.metadata), ...pick(asset, ['width', 'height']) };
  const isKnown = isFiniteNumber(width) && isFiniteNumber(height) && width > 0 && height > 0;
  return isKnown ? { width, height } : undefined;
}

/** As the project knows its media. */
export const sizesIn =
  (assets: JsonObject = {}): SizeOf =>
  ({ assetId }) =>
    sizeOfAsset(objectOf(assets[String(assetId)]));

export function exportDimensions({ width, height }: JsonObject, state: DezuDezuruTimeline, sizeOf: SizeOf) {
  // Bounded first, then rounded to an even number: 1001 gives 1002.
  const side = (value: number) => 2 * Math.round(Math.min(MOST, Math.max(LEAST, value)) / 2);
  // With both sides given, the clips aren't looked at, so unknown media can't stop the export.
  if (isFiniteNumber(width) && isFiniteNumber(height)) return { width: side(width), height: side(height) };
  const saved = objectOf(objectOf(state.brevloProject).settings);
  const [across, down] = [finite(saved.width), finite(saved.height)];
  // The default size counts as not chosen, and the clips decide instead.
  const isChosen = across > 0 && down > 0 && !(across === FRAME.width && down === FRAME.height);
  const ratio = isChosen ? across / down : dominantAspectRatio(filmedParts(state, sizeOf));
  if (isFiniteNumber(width)) return { width: side(width), height: side(width / ratio) };
  if (isFiniteNumber(height)) return { width: side(height * ratio), height: side(height) };
  if (isChosen) return { width: side(across), height: side(down) };
  // The longer side gets 1920: a ratio of 9:16 gives 1080 by 1920.
  return ratio >= 1
    ? { width: FRAME.width, height: side(FRAME.width / ratio) }
    : { width: side(FRAME.width * ratio), height: FRAME.width };
}

/** The films of the first track that is seen. */
function filmedParts(
  { tracks, trackStates, mediaLibrary }: DezuDezuruTimeline,
  sizeOf: SizeOf,
): FilmedPart[] {
  const isSeen = (key: string) => /^v\d+$/i.test(key) && objectOf(objectOf(trackStates)[key]).hidden !== true;
  // Sorted by number, so "v10" comes after "v2". The first visible track with a clip that lasts is
  // the only one that counts.
  const clips = Object.keys(tracks)
    .filter(isSeen)
    .toSorted((one, other) => Number(one.slice(1)) - Number(other.slice(1)))
    .map((key) => tracks[key]!.filter(({ duration }) => finite(duration) > 0))
    .find(({ length }) => length > 0);
  // Images have no say in the shape. A clip whose medium isn't listed, or a video of unknown size,
  // ends in the error rather than in a guess.
  return (clips ?? []).flatMap(({ mediaId, duration }) => {
    const media = mediaLibrary.find(({ id }) => id === mediaId);
    if (!media) throw unknown();
    if (media.type !== 'video') return [];
    const size = sizeOf(media);
    if (!size) throw unknown();
    return [{ ...size, duration: finite(duration) }];
  });
}
