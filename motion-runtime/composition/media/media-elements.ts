// Films and pictures of a composition. Each shows what belongs to the frame that is drawn, never what happens to play.
import {
  type ComponentPropsWithoutRef,
  createElement,
  type ReactElement,
  type Ref,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react';
import { useFrameTask, useScene } from '../scene/scene-context.ts';
import type { MediaTiming } from './media-timing.ts';
import type { SceneAsset } from './scene-assets.ts';
import { useAsset } from './use-asset.ts';
import { seekVideoFrame } from './video-frames.ts';

/**
 * The address comes from the asset and the loop from the timing, so the element's own attributes
 * of those names are left out.
 */
type MediaProps<Name extends 'img' | 'video', Element> = Omit<
  ComponentPropsWithoutRef<Name>,
  'src' | 'loop'
> &
  MediaTiming & { asset: SceneAsset; ref?: Ref<Element> };

/**
 * The timing is taken out of the props and never reaches the element: the film doesn't play or
 * loop by itself but is moved to its moment in the frame task.
 */
export function Video(props: MediaProps<'video', HTMLVideoElement>): ReactElement {
  const { asset, startFrom, playbackRate, holdAt, loop, ref, ...others } = props;
  const { time } = useScene();
  const video = useRef<HTMLVideoElement>(null);
  // The component needs a ref of its own for seeking, so the caller's is handed the same element
  // this way.
  useImperativeHandle(ref, () => video.current!, []);
  useFrameTask(video, async ({ signal }) => {
    if (video.current)
      await seekVideoFrame(video.current, time, { startFrom, playbackRate, holdAt, loop }, signal);
  });
  const fixed = { src: useAsset(asset), muted: true, playsInline: true, preload: 'auto', ref: video };
  // The fixed props come last, so a caller can't unmute the film or replace its address.
  return createElement('video', { ...others, ...fixed });
}

export function Image(props: MediaProps<'img', HTMLImageElement>): ReactElement {
  const { asset, startFrom, playbackRate, holdAt, loop, ref, alt = '', ...others } = props;
  const { time, images } = useScene();
  const image = useRef<HTMLImageElement>(null);
  // The frame that stands in the element and the object address made for it; empty while the asset
  // itself is shown.
  const shown = useRef<{ index: number; address: string }>(undefined);
  const source = useAsset(asset);
  useImperativeHandle(ref, () => image.current!, []);
  useLayoutEffect(() => {
    // React sets an address only when it changes, and a frame may have taken its place.
    if (image.current && source) image.current.src = source;
    // Runs when the source changes or the picture goes away. Forgetting the index matters too: the
    // same index of another picture would otherwise count as already shown.
    return () => {
      if (shown.current) URL.revokeObjectURL(shown.current.address);
      shown.current = undefined;
    };
  }, [source]);
  useFrameTask(image, async ({ signal }) => {
    const element = image.current;
    if (!element || !source) return;
    const timing = { startFrom, playbackRate, holdAt, loop };
    const frame = await images.frame(source, time, timing, signal);
    // A still picture keeps the address that the effect gave it, and just has to be decoded.
    if (!frame) return decoded(element);
    if (frame.index === shown.current?.index) return;
    const before = shown.current?.address;
    shown.current = { index: frame.index, address: URL.createObjectURL(frame.blob) };
    element.src = shown.current.address;
    await decoded(element);
    // The address before is given up after the new frame is decoded, so the element isn't left
    // with one that no longer leads anywhere.
    if (before) URL.revokeObjectURL(before);
  });
  // No address is passed here, since the effect and the frame task set it on the element
  // themselves.
  return createElement('img', { ...others, alt, ref: image });
}

/** A picture that is still on its way would be missing in the frame. */
const decoded = (image: HTMLImageElement): Promise<void> =>
  image.decode().catch(() => {
    throw new Error('动图素材无法读取。');
  });
