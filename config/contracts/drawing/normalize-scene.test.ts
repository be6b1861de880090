/*
 * Pins down the stored form of a scene, the wording of its faults and the editing of single
 * layers. Small builders put one change at a time into the default scene, so that each case
 * differs from a valid drawing only where it means to. Refusals are compared by code and full
 * message, so a changed sentence fails here too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyDrawingLayerEdits, defaultDrawingScene, normalizeDrawingScene } from '../drawingAnimation.ts';

const keyframe = { time: 0, x: 10, y: 20 };
const rect = { id: 'box', name: 'Box', type: 'rect', width: 40, height: 30, keyframes: [keyframe] };
/**
 * Takes the name of the box along with its size, which is why the line is also called 'Box' in the
 * expected result.
 */
const stroke = {
  ...rect,
  id: 'line',
  type: 'path',
  points: [
    [0, 0],
    [40, 30],
  ],
};
/**
 * The spread is shallow: `layers` given here replace the default ones entirely.
 */
const scene = (changes: object) => ({ ...defaultDrawingScene(), ...changes });
const withLayer = (changes: object) => scene({ layers: [{ ...rect, ...changes }] });
const withStroke = (changes: object) => scene({ layers: [{ ...stroke, ...changes }] });

/**
 * `assert.throws` compares each property of this object with the error, and the message must match
 * to the letter.
 */
const refused = (code: string, text: string) => ({ code, message: `绘图动画：${text}` });
const invalid = (text: string) => refused('DRAWING_SCENE_INVALID', text);

test('a scene is stored in one form, whatever came with it', () => {
  // Holds one of each thing that normalising tidies: an unknown field, an empty cue list, a text
  // on a box, keyframes out of order, a null rotation, a false fill and points with a third
  // number.
  const raw = scene({
    background: '#AbCdEf',
    cues: [],
    editorZoom: 3,
    layers: [
      {
        text: 'none of a box',
        ...rect,
        keyframes: [
          { ...keyframe, time: 0.5, easing: 'hold' },
          { ...keyframe, rotation: null },
        ],
      },
      {
        ...stroke,
        fill: false,
        points: [
          [0, 0, 7],
          [5, 6, 7],
        ],
      },
    ],
  });
  // Taken before the call, to show at the end that sorting and dropping happen on copies.
  const before = JSON.stringify(raw);
  const normalised = normalizeDrawingScene(raw);
  // What a keyframe with only time, x and y becomes once the defaults are filled in.
  const still = { time: 0, x: 10, y: 20, rotation: 0, scale: 1, opacity: 1, easing: 'linear' };
  const box = { width: 40, height: 30, color: '#146bd1' };
  const expected = {
    version: 1,
    width: 960,
    height: 540,
    fps: 24,
    duration: 3,
    background: '#AbCdEf',
    layers: [
      {
        id: 'box',
        name: 'Box',
        type: 'rect',
        ...box,
        keyframes: [still, { ...still, time: 0.5, easing: 'hold' }],
      },
      {
        id: 'line',
        name: 'Box',
        type: 'path',
        ...box,
        keyframes: [still],
        points: [
          [0, 0],
          [5, 6],
        ],
        strokeWidth: 4,
      },
    ],
  };
  // Compared as JSON because `deepEqual` would not notice fields in another order.
  assert.equal(JSON.stringify(normalised), JSON.stringify(expected), 'also the order of the fields');
  // Normalising twice must give what normalising once gives, since edits pass a stored scene
  // through it again.
  assert.equal(JSON.stringify(normalizeDrawingScene(normalised)), JSON.stringify(normalised));
  assert.equal(JSON.stringify(raw), before);
});

/**
 * Some rows look alike but fail at different checks: the number 23.976 is within the range but not
 * whole, while the text '24' is no number at all. 'constructor' makes sure that a name every
 * object inherits is not taken for an easing. The cue at 4 lies beyond the default length of 3.
 * The last row has two faults and expects the layer's, because the background is read later.
 */
const FAULTS: [raw: unknown, expected: { code: string; message: string }][] = [
  [
    null,
    refused(
      'DRAWING_SCENE_REQUIRED',
      '缺少手绘方案。请读取当前手绘节点，省略 settings 复用已保存方案，或在 settings.scene 中提供完整方案。',
    ),
  ],
  [[], invalid('方案须为完整对象，不能仅提供版本号。')],
  [
    scene({ version: '1' }),
    refused(
      'DRAWING_SCENE_VERSION_UNSUPPORTED',
      '不支持该方案版本；当前仅支持 version:1。请读取并修正当前方案，不要在 settings 根级猜填版本。',
    ),
  ],
  [scene({ width: 1921 }), invalid('宽度超出范围。')],
  [scene({ width: 101 }), invalid('画幅尺寸须为偶数。')],
  [scene({ fps: 23.976 }), invalid('帧数无效。')],
  [scene({ fps: '24' }), invalid('帧率超出范围。')],
  [scene({ layers: [rect, rect] }), invalid('图层标识重复或无效。')],
  [
    withLayer({ keyframes: [keyframe, keyframe] }),
    invalid('关键帧须从零开始、时间唯一，并使用受支持的缓动。'),
  ],
  [
    withLayer({ keyframes: [{ ...keyframe, time: 0.1 }] }),
    invalid('关键帧须从零开始、时间唯一，并使用受支持的缓动。'),
  ],
  [
    withLayer({ keyframes: [{ ...keyframe, easing: 'constructor' }] }),
    invalid('关键帧须从零开始、时间唯一，并使用受支持的缓动。'),
  ],
  [withLayer({ keyframes: [null] }), invalid('关键帧时间超出范围。')],
  [withLayer({ color: '#FFF' }), invalid('颜色须为六位十六进制。')],
  [withLayer({ type: 'text', text: 'two\nlines' }), invalid('文字须为 500 字以内的单行文本。')],
  [withLayer({ type: 'image' }), invalid('请选择项目图片。')],
  [
    withStroke({ points: undefined }),
    invalid('layers[0] (id="line").points：手绘线条至少需要 2 个点，实际值=undefined。'),
  ],
  [
    withStroke({ points: [[0, 0], null] }),
    invalid('layers[0] (id="line").points[1] 点格式无效：实际值=null，应提供 [x,y] 图层局部坐标。'),
  ],
  [
    scene({
      layers: [
        rect,
        {
          ...stroke,
          points: [
            [0, 0],
            [1, 30.5],
          ],
        },
      ],
    }),
    invalid(
      '线条纵坐标超出范围：layers[1] (id="line").points[1][1] (y, layer.height=30)，实际值=30.5，允许有限数值范围=[0, 30]（图层局部坐标）。',
    ),
  ],
  [withStroke({ fill: true }), invalid('填充路径至少需要三个点。')],
  [scene({ paper: null }), invalid('不支持该纸面材质。')],
  [scene({ cues: [{ kind: 'chime', time: 4, gain: 1 }] }), invalid('音效时间超出范围。')],
  [scene({ background: 'red', layers: [{}] }), invalid('图层标识重复或无效。')],
];

test('the first fault is named', () => {
  for (const [raw, expected] of FAULTS) assert.throws(() => normalizeDrawingScene(raw), expected);
});

test('an agent changes single layers, all of them or none', () => {
  const drawn = scene({ paper: 'warm-grain', layers: [rect, stroke] });
  const edited = applyDrawingLayerEdits(drawn, [
    { op: 'add', layer: { ...rect, id: 'top' } },
    { op: 'update', layerId: 'box', patch: { color: '#000000' } },
    { op: 'remove', layerId: 'line' },
  ]);
  // The changed box keeps its place, the line is gone and the added layer comes last; it shows the
  // default colour because `rect` has none.
  assert.deepEqual(
    edited.layers.map(({ id, color }) => [id, color]),
    [
      ['box', '#000000'],
      ['top', '#146bd1'],
    ],
  );
  assert.equal(edited.paper, 'warm-grain');

  // The last row passes the edit's own checks and is refused only when the result is normalised:
  // the box became a text layer without a text.
  const refusals: [edits: unknown, text: string][] = [
    [[], '图层修改须为非空数组。'],
    [[{ op: 'move' }], '图层修改须使用 add、update 或 remove。'],
    [[{ op: 'add', layer: rect }], '图层 box 已存在，请使用 update。'],
    [[{ op: 'remove', layerId: 'gone' }], '图层 gone 已变化，请重新读取。'],
    [[{ op: 'update', layerId: 'box', patch: { id: 'box' } }], '图层更新须提供字段对象，并保留图层 ID。'],
    [
      [
        { op: 'update', layerId: 'box', patch: {} },
        { op: 'remove', layerId: 'box' },
      ],
      '同一图层只能修改一次，且须提供有效 ID。',
    ],
    [[{ op: 'update', layerId: 'box', patch: { type: 'text' } }], '文字须为 500 字以内的单行文本。'],
  ];
  // `drawn` serves every row, each of which expects to find it as it was.
  for (const [edits, text] of refusals) {
    assert.throws(() => applyDrawingLayerEdits(drawn, edits), invalid(text));
  }
});
