// The place on the graphics card in which models and panoramas are drawn.
import { NeutralToneMapping, WebGLRenderer } from 'three';
import { pause } from '../../persistence/pause.ts';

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

const LOOK_MS = 20;

/**
 * Without a graphics card the light of the studio takes seconds. Reading a picture would wait for it, and the whole page with
 * it; this leaves the page to its other work meanwhile.
 */
export async function untilDrawn(renderer: WebGLRenderer): Promise<void> {
  const gl = renderer.getContext() as WebGL2RenderingContext;
  const drawn = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0);
  gl.flush();
  while (drawn && !gl.isContextLost() && gl.clientWaitSync(drawn, 0, 0) === gl.TIMEOUT_EXPIRED) {
    await pause(LOOK_MS);
  }
  gl.deleteSync(drawn);
}

/** A page has only few contexts, and gets one back only when it is dropped. */
export function disposeRenderer(renderer: WebGLRenderer): void {
  renderer.dispose();
  renderer.forceContextLoss();
  renderer.domElement.remove();
}
