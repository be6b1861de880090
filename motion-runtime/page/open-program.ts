// Loads the modules and media of a program into the page, and makes its scene.
import { COMPOSITION_LIBRARY, suppliedModule } from '../../config/contracts/motion/composition-runtime.ts';
import type { MotionGeometry } from '../../config/contracts/motion/render-geometry.ts';
import type { MotionAsset, MotionOpenPayload } from '../../config/contracts/motion/script-page.ts';

/**
 * What prepareFrame returns is awaited by the page before it counts animation frames, so a scene
 * may work asynchronously.
 */
export interface ScriptScene {
  prepareFrame(time: number): unknown;
  geometry?: MotionGeometry;
  controls?(request: unknown): unknown;
}

interface CompositionRuntime {
  openComposition(
    composition: unknown,
    root: HTMLElement,
    resolveSceneAsset: (path: string) => string,
    controlValues: unknown,
    proDocument: unknown,
    usesLibrary: boolean,
  ): Promise<ScriptScene>;
}

/** A film is at the wanted frame when it is this near, in seconds. */
const NEAR = 0.0001;

/**
 * Both elements are looked up once, as this module loads, so they have to be in the document by
 * then.
 */
const stage = document.getElementById('stage')!;
const root = document.getElementById('scene')!;

export async function openProgram(payload: MotionOpenPayload, nonce: string): Promise<ScriptScene> {
  const { assets = {}, modules, compositionRuntime, controlValues, proDocument } = payload;
  // One object shared with the resize listener. It is changed in place further down, so later
  // resizes fit the geometry of the composition and not the size first given.
  const size = { width: payload.width, height: payload.height };
  window.addEventListener('resize', () => fit(size));
  fit(size);
  const addressOf = assetAddresses(assets);
  // Defined before the program is imported, so its modules can ask for media while they are being
  // evaluated.
  Object.defineProperty(window, '__fboMotionAsset', { value: addressOf });

  // With modules, the entry is a name that the import map resolves; without them, the single
  // source gets a blob address of its own.
  const entry = await import(
    /* @vite-ignore */ modules ? mapped(modules, payload.entry!, nonce) : scriptAddress(payload.source ?? '')
  );
  if (compositionRuntime) {
    const runtime: CompositionRuntime = await import(/* @vite-ignore */ compositionRuntime);
    // Brings paths to the form that starts with work/: './a.png' and 'a.png' both become
    // 'work/a.png'.
    const resolveSceneAsset = (path: string) =>
      addressOf(path.startsWith('work/') ? path : `work/${path.replace(/^\.\//, '')}`);
    const scene = await runtime.openComposition(
      entry.default,
      root,
      resolveSceneAsset,
      controlValues,
      proDocument,
      Object.hasOwn(modules ?? {}, suppliedModule(COMPOSITION_LIBRARY)),
    );
    // Without a geometry this changes nothing, and the size from the payload stays.
    Object.assign(size, scene.geometry);
    fit(size);
    return drawable(scene);
  }
  if (typeof entry.default !== 'function') throw new Error('入口需要 export default 函数。');
  return drawable(await entry.default({ root, ...size, pixelRatio: 1, media: { video } }));
}

/**
 * Rejects a program at opening when its scene can't draw, before any frame is asked for.
 */
function drawable(scene: ScriptScene | undefined): ScriptScene {
  if (typeof scene?.prepareFrame !== 'function') throw new Error('入口需要返回 prepareFrame(time)。');
  return scene;
}

/** All of it is seen, in the middle at the top. */
function fit({ width, height }: { width: number; height: number }): void {
  // The smaller ratio decides, so neither side is cut off: 1920 by 1080 in a window of 960 by 1080
  // is scaled by 0.5.
  const scale = Math.min(innerWidth / width, innerHeight / height);
  Object.assign(stage.style, {
    width: `${width}px`,
    height: `${height}px`,
    transform: `translateX(-50%) scale(${scale})`,
  });
}

const scriptAddress = (text: string): string =>
  URL.createObjectURL(new Blob([text], { type: 'text/javascript' }));

/** The names by which modules import each other have to be known before the first of them is loaded. */
function mapped(modules: Readonly<Record<string, string>>, entry: string, nonce: string): string {
  const imports = Object.fromEntries(Object.entries(modules).map(([id, text]) => [id, scriptAddress(text)]));
  const map = document.createElement('script');
  map.type = 'importmap';
  map.nonce = nonce;
  map.textContent = JSON.stringify({ imports });
  // The map must be in the document before import() resolves the entry. It carries the nonce so
  // that a content policy which asks for one lets it through.
  document.head.append(map);
  return entry;
}

function assetAddresses(assets: Readonly<Record<string, MotionAsset>>): (path: string) => string {
  // Keeps one blob address per path. It is made on first use, so media that nobody asks for is
  // never decoded, and repeated calls get the same address.
  const addresses = new Map<string, string>();
  return (path) => {
    // Looks at own keys, so a path such as 'constructor' counts as missing.
    const asset = Object.hasOwn(assets, path) ? assets[path] : undefined;
    if (!asset) throw new Error('工程素材不存在。');
    const address = addresses.get(path) ?? URL.createObjectURL(contentOf(asset));
    addresses.set(path, address);
    return address;
  };
}

function contentOf({ mime, base64 = '', file }: MotionAsset): Blob {
  // A file lent by the window is found by its index, and the slice over its full length gives it
  // the asset's type. Otherwise the content is decoded from base64.
  const lent = file === undefined ? undefined : (window as { lentFiles?: File[] }).lentFiles?.[file];
  return lent ? lent.slice(0, lent.size, mime) : new Blob([Uint8Array.fromBase64(base64)], { type: mime });
}

/** A film of the project that stands still at whatever time is asked for. */
async function video(source: string) {
  const element = document.createElement('video');
  Object.assign(element, { muted: true, playsInline: true, preload: 'auto', src: source });
  const ready = (event: 'loadeddata' | 'seeked') =>
    new Promise<void>((resolve, reject) => {
      element.addEventListener(event, () => resolve(), { once: true });
      element.addEventListener('error', () => reject(new Error('工程视频素材无法解码。')), { once: true });
    });
  await ready('loadeddata');
  return {
    element,
    async prepareFrame(time: number): Promise<void> {
      // Kept a millisecond short of the end: 12 in a film of 10 seconds becomes 9.999, and a
      // negative time becomes 0.
      const target = Math.min(Math.max(0, time), element.duration - 0.001);
      if (Math.abs(element.currentTime - target) < NEAR) return;
      // Listening starts before the seek does, so its end can't be missed. When the film is
      // already near enough, nothing is awaited.
      const sought = ready('seeked');
      element.currentTime = target;
      await sought;
    },
  };
}
