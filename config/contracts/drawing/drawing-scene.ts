// A drawing: a short vector animation whose layers are moved by keyframes. The order of the fields is that of the stored
// form: two scenes are compared by their text.
import { isObject } from '../json-values.ts';
import type { DrawingEasing } from './drawingEasing.ts';

export const DRAWING_CUE_KINDS = Object.freeze([
  'scrape',
  'spark',
  'jump',
  'land',
  'burst',
  'chime',
] as const);
export type DrawingCueKind = (typeof DRAWING_CUE_KINDS)[number];

export interface DrawingScene {
  version: 1;
  width: number;
  height: number;
  fps: number;
  /** Seconds. */
  duration: number;
  background: string;
  /** The first is at the bottom. */
  layers: DrawingLayer[];
  paper?: 'warm-grain';
  cues?: DrawingCue[];
  sounds?: DrawingSound[];
}

export type DrawingLayer = DrawingShapeLayer | DrawingTextLayer | DrawingImageLayer | DrawingPathLayer;

interface LayerBase {
  id: string;
  name: string;
}

interface LayerBox {
  /** The box in pixels of the layer, before the scale of a keyframe. */
  width: number;
  height: number;
  color: string;
  keyframes: DrawingKeyframe[];
}

export interface DrawingShapeLayer extends LayerBase, LayerBox {
  type: 'rect' | 'ellipse';
}

export interface DrawingTextLayer extends LayerBase, LayerBox {
  type: 'text';
  text: string;
  fontSize: number;
}

export interface DrawingImageLayer extends LayerBase, LayerBox {
  type: 'image';
  assetId: string;
}

export interface DrawingPathLayer extends LayerBase, LayerBox {
  type: 'path';
  /** From the top left corner of the box. */
  points: [x: number, y: number][];
  strokeWidth: number;
  fill?: true;
}

/** Where a layer stands. `x` and `y` are the middle of its box in the scene. */
export interface DrawingPose {
  x: number;
  y: number;
  /** Degrees, clockwise. */
  rotation: number;
  scale: number;
  opacity: number;
}

export interface DrawingKeyframe extends DrawingPose {
  /** Seconds. */
  time: number;
  /** Shapes the way to the next keyframe. */
  easing: DrawingEasing;
}

export interface DrawingCue {
  kind: DrawingCueKind;
  /** Seconds. */
  time: number;
  gain: number;
}

/** A sound of the project, heard from its beginning until it or the drawing ends. */
export interface DrawingSound {
  assetId: string;
  /** Seconds. */
  time: number;
  gain: number;
}

export const DRAWING_SCENE_LIMITS = Object.freeze({
  sceneWidth: [64, 1920],
  sceneHeight: [64, 1080],
  fps: [1, 60],
  duration: [0.1, 60],
  layerWidth: [1, 1920],
  layerHeight: [1, 1080],
  strokeWidth: [1, 80],
  minPoints: 2,
  maxKeyframes: 120,
  maxName: 80,
  maxCues: 128,
  maxSounds: 16,
  idPattern: '^[\\w-]{1,80}$',
  colorPattern: '^#[0-9a-fA-F]{6}$',
} as const);

/** The kind of node that holds a drawing. Every installation has it, so it is never stored. */
export const DRAWING_ANIMATION_PRESET = {
  id: 'builtin-drawing-animation',
  name: '绘图动画',
  description: '手绘分镜与关键帧动画，可编辑真实笔画',
  instruction:
    '用 canvas.edit 创建或更新 drawingScene 的真实笔画；手绘分镜无需媒体生成。仅用户要求导出动画时使用 video.edit actionId video.draw-animation。',
  inputTypes: ['frame' as const],
  outputTypes: ['asset' as const],
  formats: ['json', 'mp4'],
  previewKind: 'video' as const,
  enabled: true,
  createdAt: 0,
  updatedAt: 0,
};

export const isDrawingAnimationNode = (node: { type?: string; data?: unknown } | null | undefined): boolean =>
  node?.type === 'file' && isObject(node.data) && node.data.customNodeTypeId === DRAWING_ANIMATION_PRESET.id;

/** What a node shows that has no drawing yet. */
export const defaultDrawingScene = (): DrawingScene => ({
  version: 1,
  width: 960,
  height: 540,
  fps: 24,
  duration: 3,
  background: '#f3eee6',
  layers: [],
});
