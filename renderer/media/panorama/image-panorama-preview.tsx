/*
 * Shows a panorama through a viewer that exists outside of React's state. A hidden image loads the
 * source; once it is decoded, the viewer is made from it and reports back when it has drawn or
 * failed. Dragging goes straight to the viewer without rendering the component, while zoom takes
 * the way through state or the caller and reaches the viewer by an effect. A new source, label or
 * image ref disposes of the viewer and begins again.
 */
import {
  type PointerEvent,
  type ReactEventHandler,
  type RefObject,
  type SyntheticEvent,
  useEffect,
  useRef,
  useState,
} from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { type PanoramaView, panoramaDragView, panoramaWheelZoom } from './panorama-view.ts';
import { createPanoramaViewer, type PanoramaViewer } from './panorama-viewer.ts';
import './image-panorama-preview.css';

export interface ImagePanoramaPreviewProps {
  source: string;
  label: string;
  /** Receives the picture itself, which isn't seen. */
  imageRef: RefObject<HTMLImageElement | null>;
  onImageLoad?: ReactEventHandler<HTMLImageElement>;
  /** Held by the caller when it passes both. */
  zoom?: number;
  onZoomChange?: (zoom: number) => void;
}

const HINTS = {
  loading: '正在打开全景…',
  ready: '拖拽环视 · 滚轮缩放 · Esc 退出',
  error: '全景预览无法打开，请退出后重试',
} as const;

/** A picture of all directions, seen from where it was taken. */
export default function ImagePanoramaPreview(props: ImagePanoramaPreviewProps) {
  const { source, label, imageRef, onImageLoad, onZoomChange } = props;
  const t = useTranslate();
  const viewport = useRef<HTMLDivElement>(null);
  const viewer = useRef<PanoramaViewer>(null);
  // Where the pointer went down and the view at that moment; null while nobody drags.
  const drag = useRef<{ x: number; y: number; view: PanoramaView }>(null);
  const [state, setState] = useState<keyof typeof HINTS>('loading');
  const [ownZoom, setOwnZoom] = useState(1);
  const zoom = props.zoom ?? ownZoom;
  // Renewed with each rendering, so that the wheel listener, which is attached only once, and the
  // late decoding find the current zoom and setter.
  const newest = useRef({ zoom, setZoom: onZoomChange ?? setOwnZoom });
  newest.current = { zoom, setZoom: onZoomChange ?? setOwnZoom };

  // biome-ignore lint/correctness/useExhaustiveDependencies: another picture begins anew
  useEffect(() => {
    // Set once this run is cleaned up or has failed. A picture that is decoded after that makes no
    // viewer, and a late failure doesn't overwrite the state of the next picture.
    let isOver = false;
    const close = () => {
      isOver = true;
      viewer.current?.dispose();
      viewer.current = null;
    };
    const fail = () => {
      if (isOver) return;
      close();
      setState('error');
    };
    drag.current = null;
    setState('loading');
    const picture = imageRef.current!;
    picture
      .decode()
      .then(() => {
        if (isOver) return;
        // The zoom comes from the ref because it may have changed during decoding, when the effect
        // below had no viewer to tell.
        viewer.current = createPanoramaViewer({
          picture,
          viewport: viewport.current!,
          label,
          zoom: newest.current.zoom,
          onDrawn: () => setState('ready'),
          onFailure: fail,
        });
      })
      .catch(fail);
    // Runs before the next picture and when the component goes, also while the decoding is still
    // under way.
    return close;
  }, [source, label, imageRef]);
  useEffect(() => viewer.current?.setZoom(zoom), [zoom]);

  useEffect(() => {
    const element = viewport.current!;
    // React's own listener could not keep the page from scrolling.
    const onWheel = (event: WheelEvent) => {
      event.preventDefault();
      event.stopPropagation();
      // Only asks for a new zoom. The viewer follows after the rendering, so a caller that holds
      // the zoom may also decline it.
      newest.current.setZoom(panoramaWheelZoom(newest.current.zoom, event.deltaY));
    };
    element.addEventListener('wheel', onWheel, { passive: false });
    return () => element.removeEventListener('wheel', onWheel);
  }, []);

  const onPointerDown = (event: PointerEvent<HTMLDivElement>) => {
    if (event.button !== 0 || !viewer.current) return;
    event.stopPropagation();
    // Moves keep arriving here when the pointer leaves the element during a drag.
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { x: event.clientX, y: event.clientY, view: viewer.current.view() };
  };
  const onPointerMove = (event: PointerEvent<HTMLDivElement>) => {
    const start = drag.current;
    if (!start) return;
    event.stopPropagation();
    const { height } = event.currentTarget.getBoundingClientRect();
    // Always reckoned from the start of the drag, not from the last move, so small errors don't
    // add up, and going back to the starting point brings back the first view.
    viewer.current?.look(
      panoramaDragView(start.view, event.clientX - start.x, event.clientY - start.y, height),
    );
  };
  const onPointerEnd = (event: SyntheticEvent) => {
    event.stopPropagation();
    drag.current = null;
  };
  return (
    <div
      ref={viewport}
      className="panorama nodrag nowheel"
      role="img"
      aria-label={t('{name} 360° 预览，可拖拽环视', { name: label })}
      data-action-ui-id="canvas.panorama.preview"
      data-preview-state={state}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={onPointerEnd}
      onPointerCancel={onPointerEnd}
      onMouseDown={(event) => event.stopPropagation()}
    >
      <img ref={imageRef} src={source} alt="" hidden onLoad={onImageLoad} />
      <p role={state === 'error' ? 'alert' : undefined}>{t(HINTS[state])}</p>
    </div>
  );
}
