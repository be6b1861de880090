// Canvases by key; the ones that were needed longest ago go first.
export interface RasterCache {
  /**
   * `create` runs when the key is unknown, and its canvas then belongs to the cache.
   */
  get(key: string, create: () => HTMLCanvasElement): HTMLCanvasElement;
}

export function createRasterCache(capacity = 240, maxBytes = 48 * 2 ** 20): RasterCache {
  const entries = new Map<string, { canvas: HTMLCanvasElement; cost: number }>();
  let total = 0;
  return Object.freeze({
    get(key: string, create: () => HTMLCanvasElement) {
      const known = entries.get(key);
      if (known) {
        // Deleting and setting again moves the entry to the end of the Map, whose insertion order
        // decides what is evicted first.
        entries.delete(key);
        entries.set(key, known);
        return known.canvas;
      }
      const canvas = create();
      const cost = canvas.width * canvas.height * 4 + 2 * key.length;
      // A canvas too costly to keep is handed out uncached, before anything is evicted for it.
      if (capacity < 1 || cost > maxBytes) return canvas;
      for (const [oldKey, old] of entries) {
        if (entries.size < capacity && total + cost <= maxBytes) break;
        entries.delete(oldKey);
        total -= old.cost;
        // Zero size gives up the pixels at once, so a caller must not hold on to a canvas it got
        // earlier.
        old.canvas.width = 0;
        old.canvas.height = 0;
      }
      entries.set(key, { canvas, cost });
      total += cost;
      return canvas;
    },
  });
}
