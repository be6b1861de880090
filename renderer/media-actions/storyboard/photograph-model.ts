// Draws a 3D model out of sight, for its pictures only.
import { MathUtils, Vector3 } from 'three';
import type { Size } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  createRenderer,
  disposeRenderer,
  GraphicsLostError,
  untilDrawn,
} from '../../media/models/model-renderer.ts';
import {
  applyModelCamera,
  applyStudioEnvironment,
  createModelScene,
  disposeModelTree,
  frameModelCamera,
} from '../../media/models/model-scene.ts';
import { renderModelStoryboardSheet, renderModelView } from '../../media/models/model-sheet.ts';
import { modelFormatOf, parseModelBytes } from '../../media/models/parse-model.ts';
import type { ModelCamera } from '../../media/resources/model-view.ts';
import { pause } from '../../persistence/pause.ts';
import type { StoryboardPlan } from './storyboard-plan.ts';

/** How the model stands before the cameras. */
export interface ModelStand {
  readonly modelRotationDegrees: readonly number[];
  /**
   * Read only for a storyboard sheet. At 0 the camera stands on the positive z side of the model,
   * at 90 on the positive x side.
   */
  readonly frontHeadingDegrees: number;
  /**
   * When set, one view is drawn in place of the storyboard sheet.
   */
  readonly referenceMode?: 'current-view';
  /**
   * Read only together with referenceMode. Without it the camera stays where the framing put it.
   */
  readonly currentCamera?: ModelCamera;
}

export interface PhotographRequest {
  bytes: ArrayBuffer;
  name: string;
  mimeType: string;
  plan: StoryboardPlan;
  /**
   * The stand decides between sheet and single view. The plan is used for the sheet only.
   */
  view: ModelStand;
  /** Of the picture in pixels. */
  dimensions: Size;
}

/** After a reset of the graphics driver the browser needs a moment to draw again. */
const PAUSES_MS = [300, 1000, 3000];

/**
 * Makes up to four tries: one before each of the three pauses and a last one after them, whose
 * error goes to the caller whatever it is.
 */
export async function photographModel(request: PhotographRequest): Promise<HTMLCanvasElement> {
  for (const milliseconds of PAUSES_MS) {
    try {
      return await photograph(request);
    } catch (error) {
      // Only a lost context is worth another try. Other errors, such as an unsupported format,
      // would come back the same and so leave at once.
      if (!(error instanceof GraphicsLostError)) throw error;
      console.warn('[3d] the place to draw in was lost; the picture is taken again', error);
    }
    await pause(milliseconds);
  }
  return photograph(request);
}

/**
 * Each try parses the bytes again and builds its own scene and renderer, so nothing tied to a lost
 * context is carried into the next one.
 */
async function photograph(request: PhotographRequest): Promise<HTMLCanvasElement> {
  const { bytes, name, mimeType, plan, view, dimensions } = request;
  const format = modelFormatOf(bytes, name, mimeType);
  if (!format) throw failure('model_format_unsupported');
  const model = await parseModelBytes(bytes, format);
  const { scene, camera, center, radius, bounds } = createModelScene(model, view.modelRotationDegrees);
  const renderer = createRenderer();
  /** What is drawn after a loss is an empty picture, or an error of any kind. */
  const requireGraphics = (cause?: unknown) => {
    if (renderer.getContext().isContextLost()) throw new GraphicsLostError({ cause });
  };
  // Does nothing until the environment exists, so that the cleanup can call it even when setting
  // up the environment threw.
  let disposeEnvironment = () => {};
  try {
    disposeEnvironment = applyStudioEnvironment(scene, renderer);
    await untilDrawn(renderer);
    const picture = draw();
    // WebGL calls don't throw on a lost context, so a blank canvas could pass for a picture
    // without this check.
    requireGraphics();
    return picture;
  } catch (error) {
    // Once the context is lost, whatever was thrown becomes the cause of a GraphicsLostError,
    // which photographModel answers with another try. Otherwise the error goes on unchanged.
    requireGraphics(error);
    throw error;
  } finally {
    // Runs after success as well as failure. The renderer goes last because the environment was
    // set up with it.
    disposeModelTree(scene);
    disposeEnvironment();
    disposeRenderer(renderer);
  }

  function draw(): HTMLCanvasElement {
    camera.aspect = dimensions.width / dimensions.height;
    frameModelCamera(camera, center, radius);
    if (!view.referenceMode) {
      // The camera stands level with the center at three radii from it: heading 0 gives the
      // direction (0, 0, 1) and 90 gives (1, 0, 0).
      const heading = MathUtils.degToRad(view.frontHeadingDegrees);
      camera.position
        .copy(center)
        .add(new Vector3(Math.sin(heading), 0, Math.cos(heading)).multiplyScalar(radius * 3));
      return renderModelStoryboardSheet({ renderer, scene, camera, target: center, bounds, preset: plan });
    }
    const saved = view.currentCamera;
    if (saved) {
      applyModelCamera(camera, saved);
      // What could be seen at the sides of a wider window stays in the picture.
      const widening = Math.max(1, saved.aspect / camera.aspect);
      // The field of view in three.js is vertical, and what fits in the picture grows with the
      // tangent of half of it, not with the angle. A saved 90° at aspect 2, drawn at aspect 1,
      // gives tan 45° × 2 = 2, so about 126.9°.
      const half = Math.atan(Math.tan(MathUtils.degToRad(saved.fov / 2)) * widening);
      camera.fov = MathUtils.radToDeg(half * 2);
    }
    return renderModelView(renderer, scene, camera, dimensions);
  }
}
