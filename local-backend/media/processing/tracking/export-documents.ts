// What was followed through a video, in the words of other compositing programs. The text is theirs to the byte.
import type { TrackedTarget, VideoTrackingTrace } from './tracking-trace.ts';

export interface TrackingDocument {
  readonly text: string;
  readonly extension: string;
  readonly mimeType: string;
  readonly suffix: string;
  readonly targetId?: string;
}

export const CORNER_PIN_FORMATS = ['ae-corner-pin-zh', 'ae-corner-pin-en', 'ae-corner-pin'] as const;
export type CornerPinFormat = (typeof CORNER_PIN_FORMATS)[number];

interface Wording {
  readonly version: string;
  readonly effect: string;
  /** In the order of the blocks. */
  readonly corners: readonly string[];
  /** Opacity comes first, lines end as on Windows, and each row has a tab more. */
  readonly isLayered: boolean;
}

const numbered = (names: readonly string[]) => names.map((name, index) => `${name} #${index + 2}`);

const WORDINGS: Readonly<Record<CornerPinFormat, Wording>> = {
  'ae-corner-pin': {
    version: '6.0',
    effect: 'ADBE Corner Pin',
    isLayered: false,
    corners: [1, 2, 3, 4].map((block) => `ADBE Corner Pin-000${block}`),
  },
  'ae-corner-pin-en': {
    version: '9.0',
    effect: 'Corner Pin',
    isLayered: true,
    corners: numbered(['Upper Left', 'Upper Right', 'Lower Left', 'Lower Right']),
  },
  'ae-corner-pin-zh': {
    version: '9.0',
    effect: '边角定位',
    isLayered: true,
    corners: numbered(['左上', '右上', '左下', '右下']),
  },
};

/** The blocks go row by row; quads go round. */
const BLOCK_CORNERS = [0, 1, 3, 2] as const;
const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
};

export function trackingExportDocuments(
  trace: VideoTrackingTrace,
  sourcePath: string,
  aeFormat: string = 'ae-corner-pin',
): Record<string, TrackingDocument[]> {
  const format = CORNER_PIN_FORMATS.find((known) => known === aeFormat) ?? 'ae-corner-pin';
  const cornerPins = trace.recipe.targets.map(({ id }, index) => ({
    text: cornerPinText(trace, id, WORDINGS[format]),
    extension: '.txt',
    mimeType: 'text/plain',
    suffix: `tracking-${format === 'ae-corner-pin' ? 'ae' : format}-${index + 1}`,
    targetId: id,
  }));
  const shapes = {
    text: shapesText(trace, sourcePath),
    extension: '.sfx',
    mimeType: 'application/xml',
    suffix: 'tracking-mocha-selections',
  };
  return { [format]: cornerPins, 'mocha-sfx': [shapes] };
}

/** At most eight places after the point, and none that says nothing. */
export function exportedNumber(value: number): string {
  const rounded = Math.round(value * 1e8) / 1e8;
  return String(Object.is(rounded, -0) ? 0 : rounded);
}

const placesOf = ({ frames }: VideoTrackingTrace, id: string): TrackedTarget[] =>
  frames.map(({ targets }) => targets.find((target) => target.id === id)!);

function cornerPinText(trace: VideoTrackingTrace, id: string, wording: Wording): string {
  const { version, effect, corners, isLayered } = wording;
  const [width, height] = trace.sourceSize;
  const places = placesOf(trace, id);
  const header = [
    `Adobe After Effects ${version} Keyframe Data`,
    '',
    `\tUnits Per Second\t${exportedNumber(trace.fps)}`,
    `\tSource Width\t${width}`,
    `\tSource Height\t${height}`,
    '\tSource Pixel Aspect Ratio\t1',
    '\tComp Pixel Aspect Ratio\t1',
  ];
  const blocks = corners.flatMap((corner, block) => [
    '',
    `Effects\t${effect} #1\t${corner}`,
    '\tFrame\tX pixels\tY pixels',
    ...places.map(({ quad }, frame) => {
      const [x, y] = quad[BLOCK_CORNERS[block]!]!;
      return `\t${frame}\t${exportedNumber(x * width)}\t${exportedNumber(y * height)}`;
    }),
  ]);
  const shown = places.map(({ state }, frame) => `\t${frame}\t${/^(hidden|lost)$/.test(state) ? 0 : 100}`);
  const opacity = ['\tFrame\tpercent', ...shown];
  const end = ['', 'End of Keyframe Data', ''];
  if (!isLayered) return [...header, ...blocks, '', 'Opacity', ...opacity, ...end].join('\n');
  return [...header, 'Layer', 'Transform\tOpacity', ...opacity, ...blocks, ...end]
    .map((line) => (/^\t(Frame|\d)/.test(line) ? `${line}\t` : line))
    .join('\r\n');
}

function shapesText(trace: VideoTrackingTrace, sourcePath: string): string {
  const { fps, frames, recipe, sourceSize } = trace;
  const [width, height] = sourceSize;
  const property = (id: string, content: string) => `<Property id="${id}">${content}</Property>`;
  const value = (content: string | number) => `<Value>${content}</Value>`;
  const point = ([x, y]: readonly [number, number]) => {
    const across = exportedNumber((x * width - width / 2) / height);
    return `<Point weight="1.0">(${across}, ${exportedNumber(0.5 - y)})</Point>`;
  };
  const objects = recipe.targets.map(({ id, label }) => {
    const keys = placesOf(trace, id).map(
      ({ quad }, frame) =>
        `<Key frame="${frame}"><Path closed="True">${quad.map(point).join('')}</Path></Key>`,
    );
    const properties = property('outlineColor', value('(1.0, 0.0, 0.0)')) + property('path', keys.join(''));
    const shape = `<Object type="Shape" shape_type="Xspline" label="${escaped(label)}">`;
    return `${shape}<Properties>${properties}</Properties></Object>`;
  });
  const roto = `<Node type="RotoNode"><Properties>${property('objects', objects.join(''))}</Properties></Node>`;
  const session = [
    property('size', value(`(${width}, ${height})`)),
    property('pixelAspect', value('1.0')),
    property('duration', value(frames.length)),
    property('frameRate', value(exportedNumber(fps))),
    property('nodes', roto),
  ].join('');
  const source = `<Source type="FileSource" label="Fabrio"><Path>${escaped(sourcePath)}</Path></Source>`;
  return (
    '<!DOCTYPE Silhouette><Project>' +
    `<Item type="SessionItem"><Session><Properties>${session}</Properties></Session></Item>` +
    `<Item type="SourceItem">${source}</Item></Project>`
  );
}

const escaped = (text: string): string => text.replace(/[&<>"']/g, (char) => ENTITIES[char]!);
