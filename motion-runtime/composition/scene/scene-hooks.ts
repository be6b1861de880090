import type { MotionGeometry } from '../../../config/contracts/motion/render-geometry.ts';
import { frameAt } from './frame-number.ts';
import { useScene } from './scene-context.ts';

/** In seconds; in a component it is the component's own. */
export const useTime = (): number => useScene().time;

export function useFrame(): number {
  const { time, geometry } = useScene();
  return frameAt(time, geometry.fps);
}

export const useCompositionSettings = (): MotionGeometry => useScene().geometry;
