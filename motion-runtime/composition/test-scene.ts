// For tests: a scene without a project, whose frames are drawn by the same rules.
import { createElement, type ReactNode, useRef } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { createAnimatedImages } from './media/animated-images.ts';
import { createFontRegistry } from './media/font-registry.ts';
import { type CompositionContext, type FrameTask, SceneContext } from './scene/scene-context.ts';
import { createTextureCapture } from './textures/texture-capture.ts';

export * from './effects/drawing-canvases.ts';
export * from './effects/effect-stack.ts';
export * from './media/fonts.ts';
export * from './media/media-elements.ts';
export { createElement, useRef };

/**
 * Draws `View` at any time asked for, with fixed settings of 200 by 100 at 10 frames a second.
 * Fonts and pictures are not awaited here, so a test that needs them has to see to that itself.
 */
export function openTestScene(View: () => ReactNode, assets: Record<string, string> = {}) {
  const element = document.body.appendChild(document.createElement('div'));
  const root = createRoot(element);
  const tasks = new Set<FrameTask>();
  const scene: Omit<CompositionContext, 'time'> = {
    geometry: { width: 200, height: 100, fps: 10, duration: 2 },
    // A path that isn't in `assets` gives undefined, in spite of the type.
    asset: (path) => assets[path]!,
    controlValues: new Map(),
    fonts: createFontRegistry(),
    images: createAnimatedImages(),
    tasks,
  };
  return {
    element,
    async frame(time: number): Promise<void> {
      const value = { ...scene, time };
      // Flushed at once, so that layout effects have put their tasks into `tasks` before the lines
      // below read it.
      flushSync(() => root.render(createElement(SceneContext.Provider, { value }, createElement(View))));
      const capture = createTextureCapture(element, tasks, time);
      try {
        await Promise.all([...tasks].map(capture.run));
      } finally {
        // Runs after a failed task too, so the capture doesn't outlast its frame.
        capture.close();
      }
    },
    close() {
      root.unmount();
      element.remove();
    },
  };
}
