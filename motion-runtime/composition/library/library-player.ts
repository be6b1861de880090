// Shows a composition that counts in frames, at the frame that belongs to a time.
import { Component, createElement, type ReactNode } from 'react';
import type { MotionGeometry } from '../../../config/contracts/motion/render-geometry.ts';
import { FRAME } from '../scene/frame-style.ts';
import { atFrame } from './library-frame.ts';

export interface LibraryPlayerHost {
  /** The content at the frame that was last sought. */
  render(content: ReactNode): ReactNode;
  /** Goes to the nearest frame there is, and answers its time. */
  seek(time: number): number;
}

export function createLibraryPlayerHost(
  { width, height, fps, duration }: MotionGeometry,
  onError: (error: unknown) => void,
): LibraryPlayerHost {
  const durationInFrames = Math.ceil(duration * fps);
  const config = { width, height, fps, durationInFrames };
  const style = { position: 'relative', width: '100%', height: '100%' } as const;
  let frame = 0;
  let failures = 0;
  function fail(error: unknown): void {
    failures += 1;
    onError(error);
  }
  return {
    render(content) {
      // One that failed draws nothing any more: the next frame gets another.
      const props = { key: failures, onError: fail };
      return createElement(
        'div',
        { style, [FRAME]: '' },
        createElement(Fallback, props, atFrame({ frame, config }, content)),
      );
    },
    seek(time) {
      frame = Math.min(durationInFrames - 1, Math.max(0, Math.round(time * fps)));
      return frame / fps;
    },
  };
}

interface FallbackProps {
  onError(error: unknown): void;
  children?: ReactNode;
}

/** Nothing is drawn in place of a frame that fails. */
class Fallback extends Component<FallbackProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };
  static getDerivedStateFromError = () => ({ hasFailed: true });
  override componentDidCatch(error: unknown): void {
    this.props.onError(error);
  }
  override render(): ReactNode {
    return this.state.hasFailed ? null : this.props.children;
  }
}
