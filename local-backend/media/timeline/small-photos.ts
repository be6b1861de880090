// Photos are many times as large as a film, and ffmpeg holds the first picture of every input until the film has begun: a long
// film of photos would fill the memory. They are made as small as they are shown ahead of it, one after the other.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { assetIdOf, type ClipTimelineItem, clipVideoPlacement, pathOfAsset } from './export-timeline.ts';

export interface SmallPhotos {
  readonly assetPaths: ReadonlyMap<string, string>;
  /** What ffmpeg is given for each. */
  readonly runs: readonly (readonly string[])[];
}

interface Film {
  readonly state: Readonly<JsonObject>;
  readonly width: number;
  readonly height: number;
}

export function smallPhotos(
  photos: readonly ClipTimelineItem[],
  { state, width, height }: Film,
  assetPaths: ReadonlyMap<string, string>,
  placed: () => string,
): SmallPhotos {
  const small = new Map(assetPaths);
  const runs = [...Map.groupBy(photos, assetIdOf)].map(([assetId, items]) => {
    const boxes = items.map((item) => clipVideoPlacement(item, state, width, height));
    const across = Math.max(...boxes.map((box) => box.width));
    const down = Math.max(...boxes.map((box) => box.height));
    const isWhole = boxes.every(({ fitMode }) => fitMode !== 'cover' && fitMode !== 'stretch');
    const scale = `min(1,${isWhole ? 'min' : 'max'}(${across}/iw,${down}/ih))`;
    const [w, h] = ['iw', 'ih'].map((side) => `'max(1,round(${side}*${scale}))'`);
    const output = placed();
    small.set(assetId, output);
    const picture = ['-vf', `scale=w=${w}:h=${h}`, '-frames:v', '1', '-compression_level', '1'];
    return [
      '-hide_banner',
      '-y',
      '-threads',
      '1',
      '-i',
      pathOfAsset(assetPaths, assetId),
      ...picture,
      output,
    ];
  });
  return { assetPaths: small, runs };
}
