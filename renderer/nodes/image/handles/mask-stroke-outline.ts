/*
 * Builds the outline of a brush stroke in the plane of a quadrilateral. Each point of the stroke
 * becomes a twelve-sided circle and each step between two different points a band as wide as the
 * brush. They are laid out in a unit square first, then every vertex is projected on its own, so
 * the brush is foreshortened along with the surface.
 */
import type { MaskStroke } from '../../../../config/contracts/media/image-processing/strokes.ts';
import type { TrackingQuad } from '../../../../config/contracts/media/video-tracking-recipe.ts';

type Place = readonly [x: number, y: number];

const SIDES = 12;

/** The outline of a stroke that is drawn inside a quadrilateral, as an SVG path in units of 0 to 100. */
export function maskStrokeOutlinePath(quad: TrackingQuad, { size, points }: MaskStroke): string {
  const onto = squareOnto(quad);
  // Size / 12 is the diameter in percent; dividing by 200 halves it and makes it a share: 24 gives
  // 0.01.
  const radius = size / 12 / 200;
  const centers = points.map(({ x, y }): Place => [x / 100, y / 100]);
  const polygons = centers.flatMap((center, index) => [
    round(center, radius),
    ...band(centers[index - 1], center, radius),
  ]);
  return polygons
    .map(
      (polygon) =>
        `${polygon.map((place, index) => `${index ? 'L' : 'M'}${written(onto(place))}`).join('')}Z`,
    )
    .join(' ');
}

const round = ([x, y]: Place, radius: number): Place[] =>
  Array.from({ length: SIDES }, (_, side) => {
    const angle = (side * 2 * Math.PI) / SIDES;
    return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
  });

function band(from: Place | undefined, to: Place, radius: number): Place[][] {
  if (!from) return [];
  const [across, down] = [to[0] - from[0], to[1] - from[1]];
  const length = Math.hypot(across, down);
  // Repeated points have no direction, and dividing by their distance would give NaN; the circle
  // alone covers them.
  if (length === 0) return [];
  // The step turned by a quarter and cut to the radius, which leads from the centre line to either
  // side of the band.
  const [vx, vy] = [(-down / length) * radius, (across / length) * radius];
  return [
    [
      [from[0] - vx, from[1] - vy],
      [to[0] - vx, to[1] - vy],
      [to[0] + vx, to[1] + vy],
      [from[0] + vx, from[1] + vy],
    ],
  ];
}

const written = ([x, y]: Place): string => `${x * 100},${y * 100}`;

/** The projective mapping that takes the corners of the unit square to those of the quadrilateral. */
function squareOnto([[x0, y0], [x1, y1], [x2, y2], [x3, y3]]: TrackingQuad): (place: Place) => Place {
  // Both sums are 0 for a parallelogram; then g and h are 0 too, w stays 1 and the mapping has no
  // perspective.
  const [sumX, sumY] = [x0 - x1 + x2 - x3, y0 - y1 + y2 - y3];
  const [dx1, dx2, dy1, dy2] = [x1 - x2, x3 - x2, y1 - y2, y3 - y2];
  const area = dx1 * dy2 - dx2 * dy1;
  const g = (sumX * dy2 - dx2 * sumY) / area;
  const h = (dx1 * sumY - sumX * dy1) / area;
  return ([u, v]) => {
    const w = g * u + h * v + 1;
    return [
      ((x1 - x0 + g * x1) * u + (x3 - x0 + h * x3) * v + x0) / w,
      ((y1 - y0 + g * y1) * u + (y3 - y0 + h * y3) * v + y0) / w,
    ];
  };
}
