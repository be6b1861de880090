// Canvases on which a project draws with code, once for each frame.
import {
  type ComponentPropsWithoutRef,
  createElement,
  type ReactElement,
  type Ref,
  type RefObject,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react';
import type { MotionGeometry } from '../../../config/contracts/motion/render-geometry.ts';
import { frameAt } from '../scene/frame-number.ts';
import { type FrameTools, useFrameTask, useScene } from '../scene/scene-context.ts';
import { isBitmap } from '../textures/bitmap-source.ts';
import type { TextureOptions, TextureSource } from '../textures/frame-texture.ts';
import { type GpuEffectGraph, releaseGpuState, runGpuEffectGraph } from './gpu-effect-graph.ts';

/**
 * Both sizes are required numbers here, as they set the pixels of the canvas and are handed on to
 * the drawing code.
 */
type CanvasProps = Omit<ComponentPropsWithoutRef<'canvas'>, 'width' | 'height'> & {
  width: number;
  height: number;
  ref?: Ref<HTMLCanvasElement>;
};

export interface CanvasFrame extends FrameTools, Omit<MotionGeometry, 'width' | 'height'> {
  /** In seconds. */
  time: number;
  frame: number;
  width: number;
  height: number;
  element: HTMLCanvasElement;
  output: HTMLCanvasElement;
  pixelWidth: number;
  pixelHeight: number;
  /**
   * Sizes are already pixels of the canvas, so drawing code has nothing to scale for the density
   * of the screen.
   */
  pixelRatio: 1;
  context: CanvasRenderingContext2D | WebGL2RenderingContext;
}

export function Canvas(
  props: CanvasProps & { mode?: 'webgl2' | '2d'; draw(frame: CanvasFrame): void | Promise<void> },
): ReactElement {
  const { width, height, mode, draw, ref, ...others } = props;
  const { time, geometry } = useScene();
  const canvas = useRef<HTMLCanvasElement>(null);
  // The component needs a ref of its own to draw, so the caller's ref is given the same element
  // this way.
  useImperativeHandle(ref, () => canvas.current!, []);
  useFrameTask(canvas, (tools) => {
    const element = canvas.current;
    if (!element) return undefined;
    // What draw returns is passed on, so a promise reaches the frame task instead of being
    // dropped.
    return draw({
      ...tools,
      fps: geometry.fps,
      duration: geometry.duration,
      time,
      frame: frameAt(time, geometry.fps),
      width,
      height,
      element,
      output: element,
      pixelWidth: element.width,
      pixelHeight: element.height,
      pixelRatio: 1,
      context: contextOf(element, mode),
    });
  });
  return createElement('canvas', { ...others, width, height, ref: canvas });
}

/**
 * A canvas keeps the kind of context it was first asked for and answers null for another, so a
 * change of mode on a mounted canvas ends in the error below. Without a mode it is
 * two-dimensional.
 */
function contextOf(canvas: HTMLCanvasElement, mode: string | undefined) {
  const context =
    mode === 'webgl2'
      ? canvas.getContext('webgl2', { preserveDrawingBuffer: true })
      : canvas.getContext('2d');
  if (context) return context;
  throw new Error(mode === 'webgl2' ? '无法创建 WebGL 2 动效画布。' : '无法创建二维动效画布。');
}

type GpuSource = TextureSource | RefObject<TextureSource>;

export function GpuCanvas(
  props: CanvasProps & {
    graph: GpuEffectGraph;
    inputs?: Readonly<Record<string, GpuSource>>;
    textureOptions?: Readonly<Record<string, TextureOptions>>;
  },
): ReactElement {
  const { width, height, graph, inputs = {}, textureOptions = {}, ref, ...others } = props;
  const canvas = useRef<HTMLCanvasElement>(null);
  useImperativeHandle(ref, () => canvas.current!, []);
  useLayoutEffect(() => {
    // Held for the cleanup, since the ref may already be empty when the component goes.
    const element = canvas.current!;
    return () => releaseGpuState(element);
  }, []);
  useFrameTask(canvas, async ({ texture }) => {
    if (!canvas.current) return;
    // Inputs are looked up when the graph asks for them by name, so a ref is read during the frame
    // task and not while rendering.
    await runGpuEffectGraph(canvas.current, graph, async (name) => {
      const given = Object.hasOwn(inputs, name) ? inputs[name] : undefined;
      // A ref is told from a plain source by its current property. One that is still empty counts
      // as a missing input and throws.
      const source = given && 'current' in given ? given.current : given;
      if (!source) throw new Error(`GPU 通道缺少输入 ${name}`);
      const usual: TextureOptions = isBitmap(source) ? { source: 'bitmap' } : {};
      // Options given for a name replace the usual ones as a whole. For a bitmap they must
      // therefore say source: 'bitmap' themselves if that is wanted.
      const options = Object.hasOwn(textureOptions, name) ? textureOptions[name] : usual;
      return (await texture(source as TextureSource, options)).source;
    });
  });
  return createElement('canvas', { ...others, width, height, ref: canvas });
}
