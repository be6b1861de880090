// Opens a composition in the page and draws any of its frames: the same time gives the same picture, in whatever order.
import { createElement } from 'react';
import {
  indexProControlState,
  type ProControlRequest,
  type ProControlStateEntry,
  type ProControlsResult,
} from '../../../config/contracts/motion/pro-controls.ts';
import type { MotionProDocument } from '../../../config/contracts/motion/pro-document.ts';
import type { MotionGeometry } from '../../../config/contracts/motion/render-geometry.ts';
import { answerControls } from '../controls/answer-controls.ts';
import { type ControlSession, ControlSessionContext } from '../controls/control-session.ts';
import type { CompositionDefinition } from '../instances/component-definition.ts';
import { Instance } from '../instances/instance.ts';
import { bindInstance } from '../instances/instance-binding.ts';
import { createLibraryPlayerHost } from '../library/library-player.ts';
import { createAnimatedImages } from '../media/animated-images.ts';
import { createFontRegistry } from '../media/font-registry.ts';
import { createTextureCapture } from '../textures/texture-capture.ts';
import { styleFrame } from './frame-style.ts';
import { type CompositionContext, type FrameTask, SceneContext } from './scene-context.ts';
import { createScenePictures } from './scene-pictures.ts';
import { createSceneTree } from './scene-tree.ts';

/**
 * Calls on one scene must follow each other. They share one React tree, and each call takes over
 * the reporting of errors from the one before, so an overlapping call would receive failures that
 * aren't its own.
 */
export interface CompositionScene {
  geometry: MotionGeometry;
  /** In seconds. Fails with the first error of the frame. */
  prepareFrame(time: number): Promise<void>;
  controls(request: ProControlRequest): Promise<ProControlsResult>;
}

export async function openComposition(
  definition: CompositionDefinition,
  root: HTMLElement,
  resolveSceneAsset: (path: string) => string,
  controlValues: readonly ProControlStateEntry[] = [],
  document?: MotionProDocument,
  usesLibrary = false,
): Promise<CompositionScene> {
  if (!definition?.component) throw new Error('动效实例缺少组件定义。');
  const { component } = definition;
  // The settings of a document win over those of the definition, for all four values together.
  const { width, height, fps, duration } = document?.settings ?? definition;
  const geometry = { width, height, fps, duration };
  styleFrame(root);
  const pictures = createScenePictures(resolveSceneAsset);
  const tree = createSceneTree(root);
  // Errors that the player reports go the same way as those of the tree, and so fail the call that
  // is running.
  const player = usesLibrary ? createLibraryPlayerHost(geometry, tree.fail) : undefined;
  // Lives as long as the scene and is handed to every draw. Components add to `tasks` when they
  // commit, and `drawFrame` reads it after that.
  const scene = {
    geometry,
    asset: pictures.address,
    fonts: createFontRegistry(),
    images: createAnimatedImages(),
    tasks: new Set<FrameTask>(),
  };
  const kept = { document, controlValues: indexProControlState(controlValues) };
  const rootOf = (held?: MotionProDocument) =>
    bindInstance(component, {}, 'root', undefined, held, held?.rootInstanceId);
  // Bound once and used again for each plain frame; only draws with a control session bind anew,
  // from the document they are given.
  const rootInstance = rootOf(document);

  async function draw(
    time: number,
    session?: ControlSession,
    state: Pick<CompositionContext, 'document' | 'controlValues'> = kept,
  ): Promise<void> {
    const value = session ? rootOf(state.document) : rootInstance;
    const instance = createElement(Instance, { value });
    // `state` is spread last, so a draw can replace the document and control values for itself
    // without touching `kept`.
    const at = { ...scene, ...state, time: player ? player.seek(time) : time };
    const content = createElement(SceneContext, { value: at }, instance);
    const shown = player ? player.render(content) : content;
    await tree.render(createElement(ControlSessionContext, { value: session }, shown));
  }

  let frames = 0;
  async function drawFrame(time: number): Promise<void> {
    await draw(time);
    // The order matters: the tree has to stand before its fonts are known, and the layout has to
    // be forced before the page's own fonts are awaited.
    await scene.fonts.ready();
    // Fonts of the project's own styles are asked for when the text is laid out.
    root.getBoundingClientRect();
    await Promise.all([pictures.ready(root), globalThis.document.fonts.ready]);
    // Comes before the capture, so that tasks don't meet an animation that is still running.
    holdStyles(root, time);
    // Counts draws, not film frames: drawing second 1 twice gives two numbers.
    frames += 1;
    const capture = createTextureCapture(root, scene.tasks, frames);
    const drawing = [...scene.tasks].map((task) => capture.run(task));
    try {
      await Promise.all(drawing);
    } finally {
      // Closed before the wait, also when a task has failed. `allSettled` doesn't reject, so the
      // first error is the one that gets out.
      capture.close();
      // What still draws would draw into the next frame.
      await Promise.allSettled(drawing);
    }
  }

  // Draws time 0 before the scene is handed out, so a component that can't render fails the
  // opening itself.
  await tree.guarded(() => draw(0));
  return {
    geometry,
    prepareFrame: (time) => tree.guarded(() => drawFrame(time)),
    controls: (request) =>
      tree.guarded(() => answerControls({ component, geometry, ...kept, draw }, request)),
  };
}

/** Animations of style sheets stand at the time of the frame, however long it takes to draw. */
function holdStyles(root: HTMLElement, time: number): void {
  for (const animation of root.getAnimations({ subtree: true })) {
    // A transition would run on by the clock; finishing it puts its end value in the picture at
    // once.
    if (animation instanceof CSSTransition) animation.finish();
    else {
      animation.pause();
      // Animations count in milliseconds: second 1.5 becomes 1500.
      animation.currentTime = time * 1000;
    }
  }
}
