// Lays the boxes and texts of a composition out, and makes a layer of each that is seen.

import type { DrawingKeyframe } from '../../drawing/drawing-scene.ts';
import type { DrawingEasing } from '../../drawing/drawingEasing.ts';
import { isFiniteNumber, isText, textOf } from '../../json-values.ts';
import { BASIC_TRANSFORM } from '../composition-runtime.ts';
import { type ComponentView, TRANSFORM_FIELDS, type TransformField } from './component-views.ts';
import type { ViewNode } from './element-view.ts';
import { beyondLayers } from './project-modules.ts';

interface Size {
  width: number;
  height: number;
}

/**
 * A node with its measured size, made bottom-up by `measured` and then read top-down by `flatten`.
 */
interface Box extends Size {
  node: ViewNode & Partial<ComponentView>;
  children: Box[];
  isRow: boolean;
  gap: number;
  /** Of the children along the way in which they stand. */
  sum: number;
}

/**
 * Width of a letter and height of a line as multiples of the font size; text is estimated from
 * these, not measured with a font.
 */
const LETTER_WIDTH = 1.16;
const LINE_HEIGHT = 1.22;
const FONT_SIZE = 40;
const MAX_NAME = 80;

/**
 * Missing or unreadable lengths count as 0, so NaN never enters the sums.
 */
const numberOf = (value: unknown): number => Number(value) || 0;

/** Sizes in percent are those of the whole composition. */
export function sceneLayers(root: ViewNode, scene: Size): object[] {
  const layers: object[] = [];

  // Children come first, because a box without a size of its own takes it from them: their sum
  // along the direction, gaps included, and the largest of them across it.
  function measured(node: ViewNode): Box {
    const { style, text } = node;
    const children = node.children.map(measured);
    const isRow = style.flexDirection !== 'column';
    const gap = numberOf(style.gap);
    const [along, across] = isRow ? (['width', 'height'] as const) : (['height', 'width'] as const);
    // `Math.max` keeps a box without children from getting a negative gap.
    const sum =
      children.reduce((total, child) => total + child[along], 0) + gap * Math.max(0, children.length - 1);
    const content = {
      [along]: sum,
      [across]: Math.max(0, ...children.map((child) => child[across])),
    } as unknown as Size;
    // A text has no children, so its own estimate replaces the zeros from above. It is at least
    // one font size wide and at most as wide as the scene.
    if (text) {
      const size = fontSize(node);
      content.width = Math.min(scene.width, Math.max(size, text.length * size * LETTER_WIDTH));
      content.height = Math.ceil(size * LINE_HEIGHT);
    }
    return {
      node,
      children,
      isRow,
      gap,
      sum,
      width: lengthOf(style.width, scene.width) ?? content.width,
      height: lengthOf(style.height, scene.height) ?? content.height,
    };
  }

  function flatten(box: Box, x: number, y: number, ancestors: readonly Box[]): void {
    const { node, width, height, children, isRow, gap, sum } = box;
    const { style, text, name } = node;
    const isPlaced = style.position === 'absolute';
    const left = isPlaced ? x + numberOf(style.left) : x;
    const top = isPlaced ? y + numberOf(style.top) : y;
    const line = [...ancestors, box];
    const fill = style.backgroundColor ?? style.background;
    const isSeen = text !== '' || (Boolean(fill) && ancestors.length > 0);
    // A box needs a fill and a parent to be seen, a text neither. The box is added before its
    // children, and ids count only the layers really made.
    if (isSeen && width > 0 && height > 0) {
      layers.push({
        id: `vmg-layer-${layers.length + 1}`,
        name: name.slice(0, MAX_NAME),
        type: text ? 'text' : style.borderRadius === '50%' ? 'ellipse' : 'rect',
        width,
        height,
        color: text ? (style.color ?? '#000000') : fill,
        keyframes: keyframesOf(line, left + width / 2, top + height / 2),
        ...(text && { text, fontSize: fontSize(node) }),
      });
    }
    const [main, cross] = isRow ? ([width, height] as const) : ([height, width] as const);
    // With a main length of 720 and a sum of 141, centring starts the first child at 289.5;
    // without it children start at 0.
    let offset = style.justifyContent === 'center' ? (main - sum) / 2 : 0;
    for (const child of children) {
      const [length, thickness] = isRow ? [child.width, child.height] : [child.height, child.width];
      const aside = style.alignItems === 'center' ? (cross - thickness) / 2 : 0;
      flatten(child, left + (isRow ? offset : aside), top + (isRow ? aside : offset), line);
      offset += length + gap;
    }
  }

  // The root takes the size of the scene whatever its style says, while its sum stays as measured
  // so that centring still works.
  flatten({ ...measured(root), ...scene }, 0, 0, []);
  return layers;
}

function fontSize({ style }: ViewNode): number {
  const size = style.fontSize ?? FONT_SIZE;
  // A size such as '25px' is refused, not guessed, because the text estimate multiplies by it.
  if (!isFiniteNumber(size)) throw beyondLayers(`fontSize ${textOf(size)}`);
  return size;
}

function lengthOf(value: unknown, whole: number): number | undefined {
  if (isFiniteNumber(value)) return value;
  // Other texts, 'auto' or '10px' for instance, give undefined, and the box then falls back to the
  // size of its content.
  const percent = isText(value) ? /^(\d+(?:\.\d+)?)%$/.exec(value) : null;
  return percent ? (Number(percent[1]) / 100) * whole : undefined;
}

/** A layer moves with all that it lies in. */
function keyframesOf(line: readonly Box[], x: number, y: number): DrawingKeyframe[] {
  const tracks = line.flatMap(({ node }) =>
    TRANSFORM_FIELDS.map((field) => node.animation?.get(field) ?? []),
  );
  // Zero is always in, so a layer without movement still gets one keyframe. The set drops times
  // shared by several tracks.
  const times = new Set([0, ...tracks.flat().map(({ time }) => time)]);
  return [...times]
    .sort((one, other) => one - other)
    .map((time) => {
      // Shifts and rotations add up along the line, while scale and opacity multiply: two boxes at
      // opacity 0.5 give 0.25.
      const all = (field: TransformField) => line.map(({ node }) => transformAt(node, field, time));
      const sum = (field: TransformField) => all(field).reduce((total, value) => total + value, 0);
      const product = (field: TransformField) => all(field).reduce((total, value) => total * value, 1);
      return {
        time,
        x: x + sum('x'),
        y: y + sum('y'),
        rotation: sum('rotation'),
        scale: product('scale'),
        opacity: product('opacity'),
        easing: drawingEasing(tracks.flat().find((keyframe) => keyframe.time === time)?.easing),
      };
    });
}

function transformAt({ motion, animation }: Box['node'], field: TransformField, time: number): number {
  const track = animation?.get(field) ?? [];
  // As in the composition: before its first keyframe a track stands where that one has it.
  const value = track[0]?.value ?? motion?.[field] ?? BASIC_TRANSFORM[field];
  // Starts at time 0 with the value of the first keyframe, so the stretch before that keyframe
  // stays level. Without a track this is the fixed value throughout.
  let before = { time: 0, value, easing: undefined as unknown };
  for (const { time: at, value, easing } of track) {
    // The first later keyframe ends the search, so a track must be in order of time. From 0 at 1
    // to 100 at 2, the time 1.5 gives a ratio of 0.5 and the value 50; a hold keeps 0.
    if (at > time) {
      const ratio = drawingEasing(before.easing) === 'hold' ? 0 : (time - before.time) / (at - before.time);
      return before.value + (value - before.value) * ratio;
    }
    before = { time: at, value, easing };
  }
  // Past the last keyframe its value stays.
  return before.value;
}

function drawingEasing(easing: unknown): DrawingEasing {
  if (easing === undefined || easing === null || easing === 'linear') return 'linear';
  // Any other easing, 'ease-in-out' or an unknown one, becomes 'smooth'.
  return easing === 'hold' || easing === 'step' ? 'hold' : 'smooth';
}
