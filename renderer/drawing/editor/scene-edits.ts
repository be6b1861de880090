// The edits of a drawing, each from one scene to the next.
import type { Point } from '../../../config/contracts/canvas-document.ts';
import {
  type DrawingKeyframe,
  type DrawingLayer,
  type DrawingPose,
  type DrawingScene,
  drawingFrame,
} from '../../../config/contracts/drawingAnimation.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';

export type SceneEdit = (scene: DrawingScene) => DrawingScene;
export type AddedLayerType = 'rect' | 'ellipse' | 'text' | 'image';
/** What people change of a layer besides its keyframes. */
export type LayerPatch = Partial<Record<'name' | 'color' | 'text' | 'assetId', string>> &
  Partial<Record<'width' | 'height' | 'fontSize' | 'strokeWidth', number>> & { fill?: boolean };

export interface Stroke {
  id: string;
  points: Point[];
}
/** How a stroke is drawn. */
export type Pen = Pick<Extract<DrawingLayer, { type: 'path' }>, 'color' | 'strokeWidth'>;

export const FIRST_PEN: Pen = { color: '#146bd1', strokeWidth: 5 };

/** Two times closer than this are one. */
const SAME_TIME = 0.0001;
/** A stroke takes its next point this many pixels on. */
const STROKE_STEP = 2;

const isAt = (time: number) => (keyframe: DrawingKeyframe) => Math.abs(keyframe.time - time) <= SAME_TIME;

export const keyframeAt = (layer: DrawingLayer, time: number): DrawingKeyframe | undefined =>
  layer.keyframes.find(isAt(time));

const newId = (kind: 'layer' | 'path'): string => `${kind}_${randomUUID().replaceAll('-', '')}`;

const withLayer = (scene: DrawingScene, id: string, change: (layer: DrawingLayer) => DrawingLayer) => ({
  ...scene,
  layers: scene.layers.map((layer) => (layer.id === id ? change(layer) : layer)),
});

/** Changes a layer from this moment on: it stays as it was in every other respect. */
export function withValuesAt(
  scene: DrawingScene,
  layerId: string,
  time: number,
  values: Partial<DrawingPose & Pick<DrawingKeyframe, 'easing'>>,
): DrawingScene {
  const shown = drawingFrame(scene, time).find(({ id }) => id === layerId);
  if (!shown) return scene;
  const { x, y, rotation, scale, opacity } = shown;
  return withLayer(scene, layerId, (layer) => {
    const there = keyframeAt(layer, time) ?? { time, easing: 'linear' as const };
    const { easing } = there;
    const keyframe = { time: there.time, x, y, rotation, scale, opacity, easing, ...values };
    const others = layer.keyframes.filter((each) => each !== there);
    return { ...layer, keyframes: [...others, keyframe].sort((a, b) => a.time - b.time) };
  });
}

/** The first keyframe stays: a drawing begins somewhere. */
export const withoutKeyframe = (scene: DrawingScene, layerId: string, time: number): DrawingScene =>
  withLayer(scene, layerId, (layer) => ({
    ...layer,
    keyframes: layer.keyframes.filter((keyframe) => keyframe.time === 0 || !isAt(time)(keyframe)),
  }));

export const withLayerPatch = (scene: DrawingScene, layerId: string, patch: LayerPatch): DrawingScene =>
  withLayer(scene, layerId, (layer) => {
    const next = { ...layer, ...patch } as DrawingLayer;
    if (layer.type !== 'path' || next.type !== 'path') return next;
    // The points of a stroke live in its box and keep their place in it.
    const points = layer.points.map(([x, y]): [number, number] => [
      (x * next.width) / layer.width,
      (y * next.height) / layer.height,
    ]);
    return { ...next, points: points.map(([x, y]) => [Math.min(x, next.width), Math.min(y, next.height)]) };
  });

export const withoutLayer = (scene: DrawingScene, layerId: string): DrawingScene => ({
  ...scene,
  layers: scene.layers.filter(({ id }) => id !== layerId),
});

/** One place up or down among the layers. */
export function withLayerMoved(scene: DrawingScene, layerId: string, by: 1 | -1): DrawingScene {
  const from = scene.layers.findIndex(({ id }) => id === layerId);
  const other = scene.layers[from + by];
  if (from < 0 || !other) return scene;
  return { ...scene, layers: scene.layers.with(from, other).with(from + by, scene.layers[from]!) };
}

/** What would come after the end goes. Layers that still move then are cut where they are at that moment. */
export function withDuration(scene: DrawingScene, duration: number): DrawingScene {
  const isWithin = ({ time }: { time: number }) => time <= duration;
  const end = drawingFrame(scene, duration);
  const layers = scene.layers.map((layer, index) => {
    if (layer.keyframes.every(isWithin)) return layer;
    const keyframes = layer.keyframes.filter(isWithin);
    const last = keyframes.at(-1)!;
    const { x, y, rotation, scale, opacity } = end[index]!;
    const cut: DrawingKeyframe = { time: duration, x, y, rotation, scale, opacity, easing: 'linear' };
    return { ...layer, keyframes: last.time < duration ? [...keyframes, cut] : keyframes };
  });
  return {
    ...scene,
    duration,
    layers,
    ...(scene.cues && { cues: scene.cues.filter(isWithin) }),
    ...(scene.sounds && { sounds: scene.sounds.filter(isWithin) }),
  };
}

const restingIn = ({ width, height }: DrawingScene): DrawingKeyframe[] => [
  { time: 0, x: width / 2, y: height / 2, rotation: 0, scale: 1, opacity: 1, easing: 'linear' },
];

export function newLayer(
  scene: DrawingScene,
  type: AddedLayerType,
  name: string,
  text: string,
  assetId = '',
): DrawingLayer {
  const isText = type === 'text';
  const box = {
    id: newId('layer'),
    name,
    width: isText ? 420 : 200,
    height: isText ? 100 : 160,
    color: isText ? '#222222' : '#146bd1',
    keyframes: restingIn(scene),
  };
  if (type === 'text') return { ...box, type, text, fontSize: 48 };
  return type === 'image' ? { ...box, type, assetId } : { ...box, type };
}

export const withNewLayer = (scene: DrawingScene, layer: DrawingLayer): DrawingScene => ({
  ...scene,
  layers: [...scene.layers, layer],
});

export const beginStroke = (point: Point): Stroke => ({ id: newId('path'), points: [point] });

export function continueStroke(stroke: Stroke, point: Point): Stroke {
  const last = stroke.points.at(-1)!;
  const isNear = Math.hypot(point.x - last.x, point.y - last.y) <= STROKE_STEP;
  return isNear ? stroke : { ...stroke, points: [...stroke.points, point] };
}

/** A stroke of one point draws nothing. Its box is the whole scene, so that its points are those of the scene. */
export function withStroke(
  scene: DrawingScene,
  { id, points }: Stroke,
  name: string,
  pen: Pen,
): DrawingScene {
  if (points.length < 2) return scene;
  const { width, height } = scene;
  const inside = points.map(({ x, y }): [number, number] => [
    Math.min(Math.max(x, 0), width),
    Math.min(Math.max(y, 0), height),
  ]);
  const keyframes = restingIn(scene);
  return withNewLayer(scene, { id, name, type: 'path', width, height, ...pen, keyframes, points: inside });
}
