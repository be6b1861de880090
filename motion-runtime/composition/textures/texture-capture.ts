// The drawing of one frame: what is drawn by code runs once, and whoever reads another's pixels waits for them.
import type { FrameTask, FrameTools } from '../scene/scene-context.ts';
import { type BitmapSource, bitmapSize, isBitmap } from './bitmap-source.ts';
import type { FrameTexture, TextureOptions, TextureSource } from './frame-texture.ts';
import { rasterizeElement } from './rasterize-element.ts';
import type { AssetCache } from './scene-asset-data.ts';
import { createTextureCanvas } from './texture-canvas.ts';

export interface TextureCapture {
  run(task: FrameTask): Promise<void>;
  close(): void;
}

const OUTSIDE = '纹理来源必须在同一个Fabrio动效场景中。';

/**
 * All state here belongs to one frame: the draws begun, who waits for whom, the canvases handed
 * out and the assets read. The tasks are copied, so one that is added later is not waited for.
 */
export function createTextureCapture(
  root: Element,
  tasks: Iterable<FrameTask>,
  version: number,
): TextureCapture {
  const frame = new AbortController();
  const { signal } = frame;
  const all = [...tasks];
  const draws = new Map<FrameTask, Promise<void>>();
  const waits = new Map<FrameTask, Set<FrameTask>>();
  const canvases: HTMLCanvasElement[] = [];
  const assets: AssetCache = new Map();

  // The first call begins the draw, and later ones get the same promise, whether it is pending,
  // done or failed.
  function run(task: FrameTask): Promise<void> {
    const begun = draws.get(task);
    if (begun) return begun;
    const tools: FrameTools = { signal, texture: (source, options) => texture(task, source, options) };
    // Starting in a later step means that the draw is already noted in draws when its code runs,
    // and that an error thrown at once becomes a rejection.
    const drawn = Promise.resolve().then(() => task.draw(tools));
    // Whoever runs or reads it hears of its failure.
    drawn.catch(() => {});
    draws.set(task, drawn);
    return drawn;
  }

  // Follows the waits from task to task. It comes to an end because drawnBefore refuses a wait
  // that would close a circle before noting it.
  function hasWaited(task: FrameTask, target: FrameTask): boolean {
    return task === target || [...(waits.get(task) ?? [])].some((next) => hasWaited(next, target));
  }

  async function drawnBefore(reader: FrameTask, source: Element, excluded: readonly Element[]) {
    // A source inside an excluded element will not be seen, so nothing has to be drawn for it.
    if (excluded.some((element) => element.contains(source))) return;
    for (const task of all) {
      const owner = task.owner.current;
      // Both directions count: a canvas within the source is part of its picture, and a source
      // within an owner may be changed by that owner's draw.
      if (!owner || !(owner.contains(source) || source.contains(owner))) continue;
      if (excluded.some((element) => element.contains(owner))) continue;
      // If the first task waits for the second and the second then reads the first, both would
      // wait forever. A task that reads itself is caught by the same check.
      if (hasWaited(task, reader)) throw new Error('动效纹理不能读取自身，也不能循环引用画布。');
      // Noted before the wait begins, so that the other task's own reads can see it.
      waits.set(reader, (waits.get(reader) ?? new Set()).add(task));
      await run(task);
    }
  }

  async function texture(reader: FrameTask, source: TextureSource, options: TextureOptions = {}) {
    signal.throwIfAborted();
    // Only elements have to be in the scene; an ImageBitmap or OffscreenCanvas has no place in a
    // page.
    if (!source || (source instanceof Element && !root.contains(source))) throw new Error(OUTSIDE);
    const isBitmapCapture = options.source === 'bitmap' || !(source instanceof Element);
    const excluded = isBitmapCapture ? [] : (options.exclude ?? []).filter((element) => element !== null);
    if (excluded.some((element) => !root.contains(element))) {
      throw new Error('纹理排除元素必须在同一个Fabrio动效场景中。');
    }
    if (source instanceof Element) await drawnBefore(reader, source, excluded);
    // Checked again after each wait, because close may have emptied the canvases in the meantime.
    signal.throwIfAborted();
    const made = isBitmapCapture
      ? await bitmapTexture(source)
      : await elementTexture(source, options, excluded);
    signal.throwIfAborted();
    return { ...made, version, time: reader.time } satisfies FrameTexture;
  }

  // Takes all of the source at one pixel for one, whatever region or ratio the options name.
  async function bitmapTexture(source: Element | BitmapSource) {
    if (!isBitmap(source)) throw new Error('位图纹理需要图片、视频或 Canvas。');
    if (source instanceof HTMLImageElement && !source.complete) await source.decode();
    const size = bitmapSize(source);
    const { canvas, context, region } = area(size, { x: 0, y: 0, ...size }, 1);
    context.drawImage(source, 0, 0);
    return described(canvas, region, 1);
  }

  async function elementTexture(source: Element, options: TextureOptions, excluded: readonly Element[]) {
    const size = elementSize(source, options);
    const ratio = options.pixelRatio ?? 1;
    const { canvas, context, region } = area(size, options.region ?? { x: 0, y: 0, ...size }, ratio);
    await rasterizeElement(source, { size, region, ratio, excluded, assets, signal }, context);
    return described(canvas, region, ratio);
  }

  function area(size: Size, region: Region, ratio: number) {
    const numbers = [region.x, region.y, region.width, region.height, size.width, size.height, ratio];
    // The first two numbers, x and y, may be zero or negative; the sizes and the ratio must be
    // above zero.
    const areFitting = numbers.every(Number.isFinite) && numbers.slice(2).every((number) => number > 0);
    if (!areFitting) throw new Error('动效纹理的区域或采样比例无效。');
    // A region of 100.4 by 50 at ratio 2 gives 201 by 100 pixels. A side that rounds to 0 is
    // refused by createTextureCanvas.
    const made = createTextureCanvas(Math.round(region.width * ratio), Math.round(region.height * ratio));
    canvases.push(made.canvas);
    return { ...made, region };
  }

  return {
    run,
    // Aborts first, so that draws still under way stop at their next check. After that the
    // textures of the frame have no pixels; only snapshots taken before remain.
    close() {
      frame.abort();
      for (const canvas of canvases) canvas.width = 0;
      canvases.length = 0;
      assets.clear();
    },
  };
}

interface Size {
  width: number;
  height: number;
}
type Region = Size & { x: number; y: number };

/**
 * A given width or height goes before the measured one. HTML elements answer with their layout
 * size, which transforms do not change; a root SVG has no such size, so its computed style is
 * read. If that holds no number, the result is NaN, which area refuses.
 */
function elementSize(source: Element, { width, height }: TextureOptions): Size {
  if (source instanceof HTMLElement) {
    return { width: width ?? source.offsetWidth, height: height ?? source.offsetHeight };
  }
  if (!(source instanceof SVGSVGElement) || source.ownerSVGElement) {
    throw new Error('DOM 纹理需要 HTML 元素或根 SVG。');
  }
  const style = getComputedStyle(source);
  return {
    width: width ?? Number.parseFloat(style.width),
    height: height ?? Number.parseFloat(style.height),
  };
}

const described = (canvas: HTMLCanvasElement, { x, y, width, height }: Region, pixelRatio: number) => ({
  source: canvas,
  width,
  height,
  pixelWidth: canvas.width,
  pixelHeight: canvas.height,
  pixelRatio,
  colorSpace: 'srgb' as const,
  origin: { x, y },
  lifetime: 'frame' as const,
  // Copies the pixels, so it has to be called before close empties the canvas.
  snapshot: () => createImageBitmap(canvas),
});
