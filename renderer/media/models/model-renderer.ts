// The place on the graphics card in which models and panoramas are drawn.
import { NeutralToneMapping, WebGLRenderer } from 'three';

const MAX_PIXEL_RATIO = 2;
/** The studio is bright; colours stay what they are. */
const EXPOSURE = 0.8;

export function createRenderer(maxPixelRatio = MAX_PIXEL_RATIO): WebGLRenderer {
  const renderer = new WebGLRenderer({ antialias: true, preserveDrawingBuffer: true });
  renderer.setPixelRatio(Math.min(window.devicePixelRatio || 1, maxPixelRatio));
  renderer.toneMapping = NeutralToneMapping;
  renderer.toneMappingExposure = EXPOSURE;
  return renderer;
}

/** A page has only few contexts, and gets one back only when it is dropped. */
export function disposeRenderer(renderer: WebGLRenderer): void {
  renderer.dispose();
  renderer.forceContextLoss();
  renderer.domElement.remove();
}
