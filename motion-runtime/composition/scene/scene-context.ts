// What every component of a composition reads: the time, the media, and who draws once the tree stands.
import { createContext, type RefObject, useContext, useLayoutEffect } from 'react';
import type { ProControlStateEntry } from '../../../config/contracts/motion/pro-controls.ts';
import type { MotionProDocument } from '../../../config/contracts/motion/pro-document.ts';
import type { MotionGeometry } from '../../../config/contracts/motion/render-geometry.ts';
import type { InstanceBinding } from '../instances/component-definition.ts';
import type { AnimatedImages } from '../media/animated-images.ts';
import type { FontRegistry } from '../media/font-registry.ts';
import type { FrameTexture, TextureOptions, TextureSource } from '../textures/frame-texture.ts';

export interface FrameTools {
  /** Aborted when the frame is over. */
  signal: AbortSignal;
  texture(source: TextureSource, options?: TextureOptions): Promise<FrameTexture>;
}

/** Something that is drawn by code, once for each frame, after the tree has committed. */
export interface FrameTask {
  owner: RefObject<Element | null>;
  /** The time of the component when it was last rendered. */
  time: number;
  draw(frame: FrameTools): void | Promise<void>;
}

export interface CompositionContext {
  /** In seconds; inside an instance it is that instance's own. */
  time: number;
  geometry: MotionGeometry;
  asset(path: string): string;
  binding?: InstanceBinding;
  /** What older packages keep of their controls, by `proControlKey`. */
  controlValues: ReadonlyMap<string, ProControlStateEntry>;
  document?: MotionProDocument;
  fonts: FontRegistry;
  images: AnimatedImages;
  tasks: Set<FrameTask>;
}

export const SceneContext = createContext<CompositionContext | undefined>(undefined);

export function useScene(): CompositionContext {
  const scene = useContext(SceneContext);
  if (!scene) throw new Error('动效组件需要处于Fabrio动效场景中。');
  return scene;
}

/** `draw` runs in each frame in which the component stands in the tree, with what it was last rendered with. */
export function useFrameTask(owner: RefObject<Element | null>, draw: FrameTask['draw']): void {
  const { tasks, time } = useScene();
  useLayoutEffect(() => {
    const task: FrameTask = { owner, time, draw };
    tasks.add(task);
    return () => {
      tasks.delete(task);
    };
  });
}
