// Shows a composition that counts in frames, at the frame that belongs to a time.
import { Component, createElement, type ReactNode } from 'react';
import type { MotionGeometry } from '../../../config/contracts/motion/render-geometry.ts';
import { atFrame } from './library-frame.ts';

export interface LibraryPlayer {
  /** The content at the frame that was last sought. */
  render(content: ReactNode): ReactNode;
  seek(time: number): void;
}

export function createLibraryPlayer(
  { width, height, fps, duration }: MotionGeometry,
  onError: (error: unknown) => void,
): LibraryPlayer {
  const durationInFrames = Math.ceil(duration * fps);
  const config = { width, height, fps, durationInFrames };
  const style = { position: 'relative', width: '100%', height: '100%' } as const;
  let frame = 0;
  return {
    render: (content) =>
      createElement(
        'div',
        { style },
        createElement(Fallback, { onError }, atFrame({ frame, config }, content)),
      ),
    seek(time) {
      frame = Math.min(durationInFrames - 1, Math.max(0, Math.round(time * fps)));
    },
  };
}

interface FallbackProps {
  onError(error: unknown): void;
  children?: ReactNode;
}

interface FallbackState {
  /** What failed to be drawn. */
  broken?: ReactNode;
}

/** Nothing is drawn in place of a frame that fails; the next one is tried again. */
class Fallback extends Component<FallbackProps, FallbackState> {
  override state: FallbackState = {};
  static getDerivedStateFromError = (): FallbackState => ({ broken: null });
  override componentDidCatch(error: unknown): void {
    this.props.onError(error);
  }
  override render(): ReactNode {
    return 'broken' in this.state ? null : this.props.children;
  }
}
