// Films that lie on the main track, each in its box.
import { join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { IgnoredEffect } from '../../../config/contracts/media/desktop-media.ts';
import { numberWithin, plain } from '../../../local-backend/media/recipes/filter-text.ts';
import { evenSide } from '../../../local-backend/media/timeline/export-timeline.ts';
import type { MediaTools } from '../media-tools.ts';
import { FAST_START, H264, HEIGHT, WIDTH } from './film-form.ts';
import { colorsOf } from './main-track.ts';
import { finite, inputOf, readCut, type SourceCut } from './source-cut.ts';
import { effectsOf } from './video-effects.ts';

/**
 * One overlay with its values brought into range: startTime in seconds of the film, box in pixels
 * of the frame.
 */
interface Layer extends SourceCut {
  readonly filters: readonly string[];
  readonly ignored: readonly IgnoredEffect[];
  readonly startTime: number;
  readonly box: { readonly x: number; readonly y: number; readonly width: number; readonly height: number };
  readonly opacity: number;
}

const MOST = 20;
const SMALLEST_SIDE = 64;
/**
 * From this opacity on, the filter that thins out the alpha channel is left out.
 */
const OPAQUE = 0.999;

/**
 * Answers the film to go on with, which is the given one when there are no overlays, and the
 * effects that couldn't be applied.
 */
export async function compositeOverlays(
  film: string,
  given: unknown,
  tools: MediaTools,
  folder: string,
): Promise<{ film: string; ignored: readonly IgnoredEffect[] }> {
  const overlays = listOf(given);
  if (overlays.length === 0) return { film, ignored: [] };
  if (overlays.length > MOST) throw failure('timeline_overlays_limit');
  const layers: Layer[] = [];
  for (const [index, overlay] of overlays.entries())
    layers.push(await normalizeLayerClip(overlay, index, tools));
  // Promise.all keeps the order, so colors[index] belongs to layers[index].
  const colors = await Promise.all(layers.map(({ path }) => colorsOf(path, tools)));
  const filters = layers.flatMap((layer, index) => {
    // Each layer is laid on the result of the one before, so later entries cover earlier ones.
    const below = index === 0 ? '[0:v]' : `[composite${index - 1}]`;
    const { x, y } = layer.box;
    // Input 0 is the film, hence index + 1 for the layer. When a layer ends, eof_action=pass with
    // repeatlast=0 shows the film below again instead of holding the last frame.
    return [
      `[${index + 1}:v]${[...colors[index]!, ...layerFilters(layer)].join(',')}[overlay${index}]`,
      `${below}[overlay${index}]overlay=${x}:${y}:eof_action=pass:repeatlast=0[composite${index}]`,
    ];
  });
  const output = join(folder, 'timeline-overlays.mp4');
  // The last composite is the finished picture. Sound comes from the film alone, so that of an
  // overlay isn't heard; the question mark allows a film without any.
  await tools.transcode([
    ...['-i', film, ...layers.flatMap(inputOf), '-filter_complex', filters.join(';')],
    ...['-map', `[composite${layers.length - 1}]`, '-map', '0:a:0?'],
    ...[...H264, '-c:a', 'copy', ...FAST_START, output],
  ]);
  return { film: output, ignored: layers.flatMap(({ ignored }) => ignored) };
}

async function normalizeLayerClip(given: unknown, index: number, tools: MediaTools): Promise<Layer> {
  const clip = objectOf(given);
  const number = index + 1;
  const invalidLength = () => failure('timeline_overlay_length_invalid', { index: number });
  const cut = await readCut(clip, clip.videoUrl, tools, invalidLength);
  const { width: across, height: down, x, y, opacity } = objectOf(clip.layerTransform);
  // A side of 0 counts as not given and takes the whole frame. The sides are settled before the
  // position, whose limits depend on them.
  const width = evenSide(numberWithin(finite(across) || WIDTH, SMALLEST_SIDE, WIDTH));
  const height = evenSide(numberWithin(finite(down) || HEIGHT, SMALLEST_SIDE, HEIGHT));
  // The limits of x and y keep the whole box in the frame: at a width of 640, x can be 1280 at
  // most.
  return {
    ...cut,
    ...effectsOf(clip, textOf(clip.title) || `覆盖片段 ${number}`),
    startTime: Math.max(0, finite(clip.startTime)),
    box: {
      width,
      height,
      x: Math.round(numberWithin(finite(x), 0, WIDTH - width)),
      y: Math.round(numberWithin(finite(y), 0, HEIGHT - height)),
    },
    opacity: numberWithin(finite(opacity, 1), 0, 1),
  };
}

/** The picture stands on the bottom edge of its box. */
function layerFilters({ filters, reverse, speed, startTime, box, opacity }: Layer): string[] {
  const size = `${box.width}:${box.height}`;
  // The time stamps are divided by the speed first and then moved to the start: at speed 2 and a
  // start of 3 s, a frame from second 4 appears at 5. The bars that pad adds are transparent, so
  // the film shows through beside a picture of another shape.
  return [
    ...filters,
    ...(reverse ? ['reverse'] : []),
    `setpts=PTS/${plain(speed)}+${plain(startTime)}/TB`,
    `scale=${size}:force_original_aspect_ratio=decrease`,
    `pad=${size}:(ow-iw)/2:(oh-ih):color=black@0`,
    // As the film below has them.
    'scale=out_color_matrix=bt709:out_range=tv,format=yuva420p',
    ...(opacity < OPAQUE ? [`colorchannelmixer=aa=${opacity.toFixed(3)}`] : []),
  ];
}
