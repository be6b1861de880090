/*
 * Opens a composition with one cube in a real page, asks for frames out of order and reads the
 * pixels back from the canvas. The cube's place and colour depend on the time alone, so asking for
 * 0 twice must give the same picture. A counter in useFrame shows that the 3D scene advances once
 * for each prepared frame.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openRuntimePage } from '../test-runtime.ts';
import type * as ThreeRuntime from './test-three-runtime.ts';

const held = openRuntimePage({ entry: 'motion-runtime/composition/three/test-three-runtime.ts' });

test('a cube stands as the frame has it, also backwards, and never turns by itself', async () => {
  const frames = await held.page.evaluate(async () => {
    const { React, bindFabrioThreeCanvas, openComposition, useTime, fiber, three } =
      window.runtime as typeof ThreeRuntime;
    const h = React.createElement as (...given: unknown[]) => React.ReactElement;
    const ThreeCanvas = bindFabrioThreeCanvas(fiber as never, three);
    let turns = 0;
    const cube = () => {
      const time = useTime();
      fiber.useFrame(() => {
        turns += 1;
      });
      return h(
        'mesh',
        { position: [time - 1, 0, 0] },
        h('boxGeometry', { args: [1, 1, 1] }),
        h('meshBasicMaterial', { color: time < 1 ? '#ff0000' : '#0000ff' }),
      );
    };
    const canvas = { current: null as HTMLCanvasElement | null };
    // At zoom 20 one unit is 20 pixels, and the middle lies at 50. The cube at time - 1 is
    // therefore centred on pixel 30, 50 or 70 at the times 0, 1 and 2.
    const camera = { position: [0, 0, 5], zoom: 20 };
    const component = () =>
      h(
        ThreeCanvas,
        { ref: canvas, width: 100, height: 60, orthographic: true, camera, flat: true },
        h(cube),
      );
    const definition = { width: 200, height: 100, fps: 10, duration: 2, component };
    const scene = await openComposition(definition, window.newStage(), (path) => path);
    const seen: string[] = [];
    for (const time of [0, 2, 1, 0]) {
      await scene.prepareFrame(time);
      // Gives a loop that runs by itself the time to show up in turns.
      await new Promise((resolve) => setTimeout(resolve, 50));
      const pen = new OffscreenCanvas(100, 60).getContext('2d')!;
      pen.drawImage(canvas.current!, 0, 0);
      const colours = [30, 50, 70].map((x) => {
        const [red = 0, , blue = 0] = pen.getImageData(x, 30, 1, 1).data;
        return red > 200 ? 'red' : blue > 200 ? 'blue' : '-';
      });
      seen.push(`${time}: ${colours.join(' ')}`);
    }
    return { seen, turns };
  });
  assert.deepEqual(frames, {
    seen: ['0: red - -', '2: - - blue', '1: - blue -', '0: red - -'],
    turns: 4,
  });
});
