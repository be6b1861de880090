/*
 * Paints a reduced picture of a node's text or table onto a canvas, and gives screen readers the
 * same content as a label. An effect asks the shared queue for a paint when the node, the zoom or
 * the theme changes. The paint builds a key from everything that shapes the picture and stops when
 * that key is already shown. Without a zoom from the context, pictures come from a shared cache;
 * with one, each canvas is drawn directly.
 */
import { useContext, useEffect, useRef } from 'react';
import { nodeBoxSize } from '../../../config/canvas-model/geometry/node-geometry.ts';
import type { ReadableContent } from '../../../config/canvas-model/kinds/node-kind.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { listOf } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { previewContent, previewPlace } from '../../canvas-engine/cards/card-overview.ts';
import { overviewRatio } from '../../canvas-engine/raster/overview-ratio.ts';
import { createPaintQueue } from '../../canvas-engine/raster/paint-queue.ts';
import { createRasterCache } from '../../canvas-engine/raster/raster-cache.ts';
import { contextPainter } from '../../canvas-engine/raster/shape-painter.ts';
import {
  OVERVIEW_COLOURS,
  type ThemeWatch,
  watchThemeFor,
} from '../../canvas-engine/raster/theme-watcher.ts';
import { layoutTextPreview } from '../../canvas-engine/text/text-preview-layout.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { OverviewZoomContext } from './overview-zoom-context.ts';

/**
 * Queue and cache belong to the module, so all overviews share them.
 */
const paintQueue = createPaintQueue();
const rasters = createRasterCache();
const MAX_SPOKEN = 2000;

/** The content of a text or table node as a picture that fills its card. */
export function NodeOverview({ node }: { node: CanvasNode }) {
  const t = useTranslate();
  const canvas = useRef<HTMLCanvasElement>(null);
  const zoom = useContext(OverviewZoomContext);
  // The key of the last paint. It is a ref because a paint must not render the component again.
  const painted = useRef('');

  useEffect(() => {
    const element = canvas.current!;
    // request can be passed before it is declared because function declarations are hoisted. It
    // runs again whenever the watch calls it.
    const theme = watchThemeFor(element, node.type, request);
    function request(): void {
      element.setAttribute('aria-busy', 'true');
      paintQueue.request(element, () => {
        painted.current = paintOverview(element, node, zoom, theme, painted.current);
        element.removeAttribute('aria-busy');
      });
    }
    // A card under the pointer has its waiting paint moved forward.
    const first = () => paintQueue.prioritize(element);
    element.addEventListener('pointerenter', first);
    request();
    // A queued paint must not outlive its effect: it would draw the old node or zoom with a
    // disconnected theme.
    return () => {
      element.removeEventListener('pointerenter', first);
      paintQueue.cancel(element);
      theme.disconnect();
    };
  }, [node, zoom]);

  const title = dataOf(node).title || t(isTable(previewContent(node)) ? '表格' : '文本');
  return (
    <canvas
      ref={canvas}
      className="node-overview"
      role="img"
      aria-label={t('{title}内容预览：{content}', {
        title,
        content: spokenContent(node).slice(0, MAX_SPOKEN),
      })}
      data-canvas-node-overview={node.id}
    />
  );
}

const isTable = (content: ReadableContent | undefined): boolean =>
  content !== undefined && 'columns' in content;

function spokenContent(node: CanvasNode): string {
  const content = previewContent(node);
  if (!content) return '';
  if ('text' in content) return content.text;
  // The columns are read as the first row: columns A and B with a row 1 and 2 give "A，B", then
  // "1，2" on the next line.
  return [content.columns, ...content.rows].map((row) => listOf(row).join('，')).join('\n');
}

/** Answers the key of what is now shown; nothing is drawn when that is the same. */
function paintOverview(
  canvas: HTMLCanvasElement,
  node: CanvasNode,
  zoom: number | undefined,
  theme: ThemeWatch,
  painted: string,
): string {
  const content = previewContent(node);
  // Without content the old key stays, and so does what the canvas shows.
  if (!content) return painted;
  const { colors, fontFamily } = theme.snapshot();
  const size = nodeBoxSize(node);
  const place = previewPlace({ width: Math.max(1, size.width), height: Math.max(36, size.height) });
  const { width, height } = place;
  const ratio = overviewRatio(size, devicePixelRatio || 1, zoom, isTable(content));
  // An empty colour falls back as well as a missing one.
  const read = ([name, fallback]: readonly [string, string]) => colors[name] || fallback;
  const colours = {
    background: read(OVERVIEW_COLOURS.background),
    foreground: read(OVERVIEW_COLOURS.foreground),
    heading: read(OVERVIEW_COLOURS.heading),
    border: read(OVERVIEW_COLOURS.border),
  };
  const font = `11px ${fontFamily}`;
  // Whatever newly affects the drawing has to go in here too, or a change to it would neither
  // repaint the canvas nor miss the cache.
  const inputs = JSON.stringify([width, height, content, ratio, font, theme.fontRevision(), colours]);
  const isOnEngine = zoom !== undefined;
  const key = isOnEngine ? `native:${inputs}` : inputs;
  if (key === painted) return painted;

  const draw = (target: HTMLCanvasElement) => {
    // Setting the size clears a canvas and resets its transform, so the scale below never adds up
    // over repaints. Rounding up keeps the last partial pixel: 100.3 wide at ratio 1.5 gives 151.
    target.width = Math.ceil(width * ratio);
    target.height = Math.ceil(height * ratio);
    const context = target.getContext('2d');
    if (!context) return target;
    context.scale(ratio, ratio);
    layoutTextPreview(contextPainter(context), content, width, height, font, colours);
    return target;
  };
  if (isOnEngine) {
    draw(canvas);
    return key;
  }
  // Nodes with equal keys share one raster, drawn on a canvas of its own and then copied pixel for
  // pixel.
  const raster = rasters.get(key, () => draw(canvas.ownerDocument.createElement('canvas')));
  canvas.width = raster.width;
  canvas.height = raster.height;
  canvas.getContext('2d')?.drawImage(raster, 0, 0);
  return key;
}
