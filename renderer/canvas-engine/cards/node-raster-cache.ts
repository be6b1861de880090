// One picture of each drawn card, kept while it may be needed again.
import type { Size } from '../../../config/contracts/canvas-document.ts';
import { equalJson } from '../../../config/contracts/json-values.ts';
import type { SceneCard } from '../scene/canvas-scene.ts';
import { paintCardOverview } from './card-overview.ts';
import type { CardTheme } from './card-theme.ts';

/**
 * Keeps one canvas for a card id, together with the inputs it was painted from, and hands it out
 * again while those inputs still match. A read tests the stored entry against the request; a paint
 * does the same with the exact scale and otherwise draws a new canvas in place of the old. The
 * pixel count rises when a canvas is stored and falls when one is dropped. Age decides what a
 * release removes, except for the ids last given as protected.
 */
export type CardPicture = (CanvasImageSource & Size) | null;

export interface RasterRequest {
  card: SceneCard;
  /** Raster pixels for each canvas unit. */
  scale: number;
  theme: CardTheme;
  image: CardPicture;
  missing: boolean;
}

export interface NodeRasterCache {
  protect(ids: ReadonlySet<string>): void;
  /** With near scales a picture between half and twice the wanted one will do. */
  read(request: RasterRequest, allowNear: boolean): HTMLCanvasElement | undefined;
  /** What the card looked like before: better than none while its new picture isn't painted. */
  readLast(nodeId: string): HTMLCanvasElement | undefined;
  paint(request: RasterRequest): HTMLCanvasElement | undefined;
  stats(): { entries: number; pixels: number };
  releaseExpired(): void;
  dispose(): void;
}

interface Entry {
  data: Record<string, unknown>;
  title: string;
  kind: string;
  width: number;
  height: number;
  scale: number;
  theme: CardTheme;
  image: CardPicture;
  missing: boolean;
  raster: HTMLCanvasElement;
  touched: number;
}

const MAX_SIDE = 2048;
const RETENTION_MS = 20_000;

export function createNodeRasterCache(
  page: Document,
  now: () => number = () => performance.now(),
): NodeRasterCache {
  const entries = new Map<string, Entry>();
  let protectedIds: ReadonlySet<string> = new Set();
  let pixels = 0;

  // The count has to be reduced before the canvas is set to zero size, or nothing would be
  // subtracted. Whoever still holds this canvas finds it blank afterwards.
  function drop(id: string, entry: Entry): void {
    entries.delete(id);
    pixels -= entry.raster.width * entry.raster.height;
    // Gives the memory back at once.
    entry.raster.width = 0;
    entry.raster.height = 0;
  }

  // Theme and image are compared by identity, the data by content. The data comes last, so the
  // deep comparison runs only when all else is equal.
  function fitting(request: RasterRequest, allowNear: boolean): Entry | undefined {
    const { card, theme, image, missing } = request;
    const entry = entries.get(card.node.id);
    const scale = rasterScale(request);
    const isSame =
      entry !== undefined &&
      entry.title === card.title &&
      entry.kind === card.node.type &&
      entry.width === card.width &&
      entry.height === card.height &&
      entry.theme === theme &&
      entry.image === image &&
      entry.missing === missing &&
      equalJson(entry.data, card.node.data);
    if (!isSame) return undefined;
    // A canvas that comes anew from the store holds the same in new objects: they are compared once.
    entry.data = card.node.data;
    // For a wanted scale of 1, a picture painted at 0.5 up to 2 is near enough, one at 0.4 is not.
    const isNear = allowNear && entry.scale >= scale / 2 && entry.scale <= scale * 2;
    return entry.scale === scale || isNear ? entry : undefined;
  }

  return Object.freeze<NodeRasterCache>({
    protect(ids) {
      // A card that leaves the protected set starts its retention now. Otherwise one that was long
      // in view without being read could go at the next release.
      for (const id of protectedIds) {
        const entry = ids.has(id) ? undefined : entries.get(id);
        if (entry) entry.touched = now();
      }
      protectedIds = ids;
    },
    read(request, allowNear) {
      const entry = fitting(request, allowNear);
      if (entry) entry.touched = now();
      return entry?.raster;
    },
    readLast: (nodeId) => entries.get(nodeId)?.raster,
    paint(request) {
      const { card, theme, image, missing } = request;
      const known = fitting(request, false);
      if (known) return known.raster;
      const { width, height, title, node } = card;
      const scale = rasterScale(request);
      const raster = page.createElement('canvas');
      // At least one pixel each way, since drawing from a canvas without width or height throws.
      raster.width = Math.max(1, Math.ceil(width * scale));
      raster.height = Math.max(1, Math.ceil(height * scale));
      const context = raster.getContext('2d');
      if (!context) return undefined;
      context.scale(scale, scale);
      paintCardOverview(context, card, theme, image, missing, scale);
      // The old picture goes only once the new one is painted, so without a context it stays
      // available to readLast.
      const old = entries.get(node.id);
      if (old) drop(node.id, old);
      pixels += raster.width * raster.height;
      entries.set(node.id, {
        data: node.data,
        title,
        kind: node.type,
        width,
        height,
        scale,
        theme,
        image,
        missing,
        raster,
        touched: now(),
      });
      return raster;
    },
    stats: () => ({ entries: entries.size, pixels }),
    releaseExpired() {
      const oldest = now() - RETENTION_MS;
      for (const [id, entry] of entries) if (!protectedIds.has(id) && entry.touched < oldest) drop(id, entry);
    },
    dispose() {
      for (const [id, entry] of entries) drop(id, entry);
    },
  });
}

/**
 * Caps the longer side: a card of 4096 by 1000 at scale 1 gets 2048 / 4096 = 0.5 and so 2048 by
 * 500 pixels. Entries store this capped scale, so zooming in beyond the cap still finds the same
 * picture.
 */
const rasterScale = ({ card, scale }: RasterRequest): number =>
  Math.min(scale, MAX_SIDE / Math.max(card.width, card.height));
