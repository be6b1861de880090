// A drawing whose maker says which of its layers others may change: texts, and one shape.
import { isObject, listOf } from '../json-values.ts';
import type { DrawingLayer, DrawingScene } from './drawing-scene.ts';
import { normalizeDrawingScene } from './normalize-scene.ts';

export interface MotionParameterFile {
  version: 1;
  scene: DrawingScene;
  textLayerIds: string[];
  componentLayerId: string;
}

export type LayerPatch = Partial<Record<'text' | 'color' | 'width' | 'height' | 'fontSize', string | number>>;

/**
 * A faulty scene throws its own failure before the declarations are looked at, since they can only
 * be checked against known layers.
 */
export function readMotionParameterFile(value: unknown): MotionParameterFile {
  if (!isObject(value)) throw new Error('motion_parameter_file_invalid');
  const scene = normalizeDrawingScene(value.scene);
  const { version, textLayerIds, componentLayerId } = value;
  // An id that no layer has gives undefined, which fails both checks below.
  const typeOf = (wanted: unknown) => scene.layers.find(({ id }) => id === wanted)?.type;
  const component = typeOf(componentLayerId);
  // An empty list of text layers passes, but a component must be named, and it must be a rect or
  // an ellipse.
  const isValid =
    version === 1 &&
    Array.isArray(textLayerIds) &&
    textLayerIds.every((id) => typeOf(id) === 'text') &&
    (component === 'rect' || component === 'ellipse');
  if (!isValid) throw new Error('motion_layers_undeclared');
  return {
    version: 1,
    scene,
    textLayerIds: listOf(textLayerIds) as string[],
    componentLayerId: componentLayerId as string,
  };
}

/**
 * An unknown id changes nothing and raises no fault. Normalising drops fields that the layer's
 * type does not have, such as `text` on a rect, and refuses values out of range.
 */
export const updateMotionSceneLayer = (
  scene: DrawingScene,
  layerId: string,
  patch: LayerPatch,
): DrawingScene =>
  normalizeDrawingScene({
    ...scene,
    layers: scene.layers.map((layer) => (layer.id === layerId ? { ...layer, ...patch } : layer)),
  });

export function updateExistingMotionSceneLayer(
  scene: DrawingScene,
  layerId: string,
  patch: LayerPatch,
): DrawingScene {
  // Callers who must know that the layer still exists come through here, as the plain update would
  // pass over it silently.
  if (!scene.layers.some(({ id }) => id === layerId)) throw new Error('motion_layer_gone');
  return updateMotionSceneLayer(scene, layerId, patch);
}

/** Everything happens at the same share of the whole as before. */
export function rescaleMotionSceneDuration(scene: DrawingScene, duration: number): DrawingScene {
  // Rounding could put a time just past the new end, which normalising would refuse; `Math.min`
  // holds it there.
  const moved = <Timed extends { time: number }>(timed: Timed): Timed => ({
    ...timed,
    time: Math.min(duration, timed.time * (duration / scene.duration)),
  });
  const layers = scene.layers.map(
    (layer) => ({ ...layer, keyframes: layer.keyframes.map(moved) }) as DrawingLayer,
  );
  return normalizeDrawingScene({
    ...scene,
    duration,
    layers,
    ...(scene.cues && { cues: scene.cues.map(moved) }),
  });
}
