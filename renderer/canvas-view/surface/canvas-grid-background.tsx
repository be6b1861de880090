/*
 * Paints dots or grid lines on a canvas sized to its parent, shifted and scaled by the viewport.
 * Changes of view, style and pattern all go through one redraw, which gathers them into a single
 * paint per animation frame. The paint takes the viewport from a ref, so panning does not set up
 * the style observer again.
 */
import { useLayoutEffect, useRef } from 'react';
import type { CanvasViewport } from '../../../config/contracts/canvas-document.ts';
import { createDotPatternPainter, gridLines } from '../../canvas-engine/raster/dot-pattern.ts';
import { observeElementStyle, type StyleObserver } from '../../canvas-engine/raster/element-style.ts';
import { canvasGridStep } from '../../model/viewport/canvas-grid.ts';

export interface CanvasGridBackgroundProps {
  viewport: CanvasViewport;
  pattern?: 'dots' | 'grid' | 'none';
}

const COLOUR = '--canvas-bg-dot';
const FALLBACK = 'rgba(0, 0, 0, 0.04)';
const RADIUS = 1;
const LINE = 0.7;

/** The pattern behind the nodes, for views without the canvas engine. */
export function CanvasGridBackground({ viewport, pattern = 'dots' }: CanvasGridBackgroundProps) {
  return pattern === 'none' ? null : <Grid viewport={viewport} pattern={pattern} />;
}

function Grid({ viewport, pattern }: Required<CanvasGridBackgroundProps>) {
  const canvas = useRef<HTMLCanvasElement>(null);
  // Until the first layout effect below has put the real redraw in, this one does nothing; that
  // effect must therefore stand before the one that calls redraw for a change of view.
  const state = useRef<{ redraw: () => void; viewport: CanvasViewport }>({ redraw: () => {}, viewport });
  state.current.viewport = viewport;

  useLayoutEffect(() => {
    const element = canvas.current!;
    const parent = element.parentElement;
    if (!parent) return;
    const paintDots = createDotPatternPainter();
    let pending = 0;
    const redraw = () => {
      if (pending === 0) {
        pending = requestAnimationFrame(() => {
          pending = 0;
          paintGrid(element, style, state.current.viewport, pattern, paintDots);
        });
      }
    };
    // redraw refers to style before it is assigned here; that works because the paint itself waits
    // for an animation frame.
    const style = observeElementStyle(parent, [COLOUR], redraw);
    state.current.redraw = redraw;
    redraw();
    return () => {
      cancelAnimationFrame(pending);
      style.disconnect();
    };
  }, [pattern]);
  const { x, y, zoom } = viewport;
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the view is drawn
  useLayoutEffect(() => state.current.redraw(), [x, y, zoom]);
  // biome-ignore lint/a11y/noAriaHiddenOnFocusable: nothing in it takes the focus
  return <canvas ref={canvas} className="canvas-grid-background" aria-hidden="true" />;
}

function paintGrid(
  canvas: HTMLCanvasElement,
  style: StyleObserver,
  { x, y, zoom }: CanvasViewport,
  pattern: 'dots' | 'grid' | 'none',
  paintDots: ReturnType<typeof createDotPatternPainter>,
): void {
  const snapshot = style.snapshot();
  const [width, height] = [Math.round(snapshot.width), Math.round(snapshot.height)];
  const context = canvas.getContext('2d');
  if (!context || width <= 0 || height <= 0) return;
  const dpr = devicePixelRatio || 1;
  const pixels = { width: Math.round(width * dpr), height: Math.round(height * dpr) };
  // Setting the size of a canvas wipes it and resets its context, so it is done only on a change.
  // A parent of 800 by 600 at a pixel ratio of 2 gets 1600 by 1200 pixels, shown at 800px by
  // 600px.
  if (canvas.width !== pixels.width || canvas.height !== pixels.height) {
    Object.assign(canvas, pixels);
    Object.assign(canvas.style, { width: `${width}px`, height: `${height}px` });
  }
  // The line pattern leaves the context scaled by the pixel ratio, while clearing counts in device
  // pixels. Clearing comes before the check of the zoom, so a zoom that is zero or not finite
  // leaves an empty canvas.
  context.setTransform(1, 0, 0, 1, 0, 0);
  context.clearRect(0, 0, pixels.width, pixels.height);
  if (!Number.isFinite(zoom) || zoom <= 0) return;
  // The step is in canvas units, the gap in CSS pixels: a step of 40 at zoom 0.5 would give a gap
  // of 20.
  const gap = canvasGridStep(zoom) * zoom;
  const color = snapshot.colors[COLOUR] || FALLBACK;
  if (pattern === 'dots') {
    paintDots(context, { width, height, dpr, gap, radius: RADIUS, x, y, color });
    return;
  }
  context.setTransform(dpr, 0, 0, dpr, 0, 0);
  context.fillStyle = color;
  for (const left of gridLines(x, gap, width)) context.fillRect(left, 0, LINE, height);
  for (const top of gridLines(y, gap, height)) context.fillRect(0, top, width, LINE);
}
