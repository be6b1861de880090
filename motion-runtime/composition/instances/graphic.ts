// Simple shapes, drawn as large as they are wanted.
import { createElement, type ReactNode, type SVGAttributes } from 'react';
import { pathData } from '../paths/path-data.ts';

/** In a box of 100 by 100. */
const SHAPES: Readonly<Record<string, string>> = {
  rectangle: 'M 0 0 L 100 0 L 100 100 L 0 100 Z',
  ellipse: 'M 0 50 A 50 50 0 0 1 100 50 A 50 50 0 0 1 0 50 Z',
  triangle: 'M 50 0 L 100 100 L 0 100 Z',
  diamond: 'M 50 0 L 100 50 L 50 100 L 0 50 Z',
  hexagon: 'M 25 0 L 75 0 L 100 50 L 75 100 L 25 100 L 0 50 Z',
  star: star(5),
  arrow: 'M 0 35 L 60 35 L 60 10 L 100 50 L 60 90 L 60 65 L 0 65 Z',
  line: 'M 0 50 L 100 50',
};
const LABELS: Readonly<Record<string, string>> = {
  rectangle: '矩形',
  ellipse: '椭圆',
  triangle: '三角形',
  diamond: '菱形',
  hexagon: '六边形',
  star: '星形',
  arrow: '箭头',
  line: '直线',
};

function star(tips: number): string {
  const points = Array.from({ length: tips * 2 }, (_, index) => {
    const angle = (index * Math.PI) / tips;
    const far = index % 2 === 0 ? 50 : 20;
    return { x: 50 + far * Math.sin(angle), y: 50 - far * Math.cos(angle) };
  });
  return pathData(points, { closed: true });
}

/** What a list of graphics can offer to add. */
export const basicGraphicPresets = Object.freeze(
  Object.fromEntries(
    Object.keys(SHAPES).map((shape) => [shape, { label: LABELS[shape]!, values: { shape } }]),
  ),
);

export type GraphicProps = SVGAttributes<SVGSVGElement> & {
  /** One of the presets, or a path of one's own in a box of 100 by 100. */
  shape?: string;
  width?: number;
  height?: number;
};

export function Graphic(props: GraphicProps): ReactNode {
  const { shape = 'rectangle', width = 100, height = 100, fill, stroke, strokeWidth, style, ...more } = props;
  const d = Object.hasOwn(SHAPES, shape) ? SHAPES[shape] : shape;
  const outline = shape === 'line' ? 'currentColor' : 'none';
  const path = createElement('path', {
    d,
    fill: fill ?? 'currentColor',
    stroke: stroke ?? outline,
    strokeWidth,
    // The same all around, however the box is stretched.
    vectorEffect: 'non-scaling-stroke',
  });
  const box = { display: 'block', overflow: 'visible', ...style };
  const frame = { ...more, width, height, viewBox: '0 0 100 100', preserveAspectRatio: 'none', style: box };
  return createElement('svg', frame, path);
}
