// Where and when a part of the picture stands, in frames.
import {
  Children,
  createElement,
  Fragment,
  type HTMLAttributes,
  isValidElement,
  type ReactElement,
  type ReactNode,
  type Ref,
} from 'react';
import { atFrame, useLibraryFrame } from './library-frame.ts';

export type AbsoluteFillProps = HTMLAttributes<HTMLDivElement> & { ref?: Ref<HTMLDivElement> };

/** Covers the whole frame; what is in it stands in a column. */
export function AbsoluteFill({ style, ...more }: AbsoluteFillProps): ReactNode {
  const whole = {
    position: 'absolute',
    inset: 0,
    width: '100%',
    height: '100%',
    display: 'flex',
    flexDirection: 'column',
  } as const;
  return createElement('div', { ...more, style: { ...whole, ...style } });
}

export interface SequenceProps extends AbsoluteFillProps {
  /** The frame at which it begins; its children count from there. */
  from?: number;
  durationInFrames?: number;
  /** "none" adds no element around the children. */
  layout?: 'absolute-fill' | 'none';
  name?: string;
}

export function Sequence(props: SequenceProps): ReactNode {
  const { from = 0, durationInFrames = Number.POSITIVE_INFINITY, layout, name: _, children, ...more } = props;
  const { frame, config } = useLibraryFrame();
  const own = frame - from;
  if (own < 0 || own >= durationInFrames) return null;
  const left = Math.max(0, config.durationInFrames - from);
  const held = { frame: own, config: { ...config, durationInFrames: Math.min(durationInFrames, left) } };
  return atFrame(held, layout === 'none' ? children : createElement(AbsoluteFill, more, children));
}

export interface SeriesSequenceProps extends Omit<SequenceProps, 'from'> {
  durationInFrames: number;
  /** Frames by which it and all after it begin later. */
  offset?: number;
}

const SeriesSequence = ({ offset: _, ...props }: SeriesSequenceProps): ReactNode =>
  createElement(Sequence, props);

/** Its sequences follow one another. */
function SeriesContainer({ children }: { children?: ReactNode }): ReactNode {
  let from = 0;
  return sequencesIn(children).map((sequence) => {
    const { durationInFrames, offset = 0 } = sequence.props;
    if (sequence.type !== SeriesSequence || !(durationInFrames > 0)) {
      throw new Error('连续序列只能包含带有时长的 Series.Sequence。');
    }
    const begins = from + offset;
    from = begins + durationInFrames;
    return createElement(Sequence, { ...sequence.props, from: begins, key: sequence.key });
  });
}

const sequencesIn = (children: ReactNode): ReactElement<SeriesSequenceProps>[] =>
  Children.toArray(children).flatMap((child) => {
    if (!isValidElement<SeriesSequenceProps>(child)) return [];
    return child.type === Fragment ? sequencesIn(child.props.children) : [child];
  });

export const Series = Object.assign(SeriesContainer, { Sequence: SeriesSequence });

export interface FreezeProps {
  frame: number;
  /** Otherwise always; or told for each frame. */
  active?: boolean | ((frame: number) => boolean);
  children?: ReactNode;
}

/** What is in it stands still. */
export function Freeze({ frame, active = true, children }: FreezeProps): ReactNode {
  const held = useLibraryFrame();
  const isHeld = typeof active === 'function' ? active(held.frame) : active;
  return atFrame(isHeld ? { ...held, frame } : held, children);
}
