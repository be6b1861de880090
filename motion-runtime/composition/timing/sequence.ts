// Children that share a part of the time, and set off one after another within it.
import { Children, createContext, createElement, type ReactNode, useContext } from 'react';
import { isWithin, timeSince } from '../scene/frame-number.ts';
import { SceneContext, useScene } from '../scene/scene-context.ts';
import { type SequenceTiming, sequenceItemProgress } from './sequence-timing.ts';

export interface SequenceProps extends SequenceTiming {
  /** In seconds. */
  start?: number;
  /** Otherwise until the composition ends. */
  duration?: number;
  children?: ReactNode;
}

const ItemProgress = createContext<number | undefined>(undefined);

/** Shows its children in their time only; they count from its start. */
export function Sequence({ start = 0, duration, stagger, easing, children }: SequenceProps): ReactNode {
  const scene = useScene();
  const time = timeSince(start, scene.time);
  if (!isWithin(time, duration)) return null;
  const length = duration ?? scene.geometry.duration - start;
  const items = Children.toArray(children);
  const progress = length > 0 ? time / length : 1;
  const drawn = items.map((item, index) => {
    const value = sequenceItemProgress(progress, index, items.length, { stagger, easing });
    return createElement(ItemProgress, { key: index, value }, item);
  });
  return createElement(SceneContext, { value: { ...scene, time } }, drawn);
}

/** From 0 to 1: how far this child of a `Sequence` has come. */
export function useSequenceProgress(): number {
  const progress = useContext(ItemProgress);
  if (progress === undefined) throw new Error('序列进度需要处于 Sequence 中。');
  return progress;
}
