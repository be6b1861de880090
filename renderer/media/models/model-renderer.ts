// The place on the graphics card in which models and panoramas are drawn.
import { NeutralToneMapping, WebGLRenderer } from 'three';

const MAX_PIXEL_RATIO = 2;
/** The studio is bright; colours stay what they are. */
const EXPOSURE = 0.8;

/** There is no place to draw in, or it went away while something was drawn: perhaps for a moment only. */
export class GraphicsLostError extends Error {
  constructor(options?: ErrorOptions) {
    super('当前设备无法显示 3D 画面。', options);
  }
}

export function createRenderer(maxPixelRatio = MAX_PIXEL_RATIO): WebGLRenderer {
  const renderer = newRenderer();
  renderer.setPixelRatio(Math.min(window.devicePixelRatio || 1, maxPixelRatio));
  renderer.toneMapping = NeutralToneMapping;
  renderer.toneMappingExposure = EXPOSURE;
  return renderer;
}

function newRenderer(): WebGLRenderer {
  try {
    return new WebGLRenderer({ antialias: true, preserveDrawingBuffer: true });
  } catch (cause) {
    throw new GraphicsLostError({ cause });
  }
}

/** A page has only few contexts, and gets one back only when it is dropped. */
export function disposeRenderer(renderer: WebGLRenderer): void {
  renderer.dispose();
  renderer.forceContextLoss();
  renderer.domElement.remove();
}
