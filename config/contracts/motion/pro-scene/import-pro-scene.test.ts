/*
 * Runs the whole import on small projects held in memory and checks the scene or the refusal that
 * comes out. `importScene` encodes the sources and any extra members as bytes, as an archive would
 * hold them, and `drawing` wraps a single view in a minimal composition. The first test follows a
 * layout with its keyframes, the second the values stored beside the scripts, and the third the
 * wording of refusals.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { messageFor } from '../../messages/message-for.ts';
import { controlStatePath } from '../pro-controls.ts';
import { documentPath } from '../pro-document.ts';
import { importMotionProScene } from './import-pro-scene.ts';

const SDK = `import {
  basicSizeParameters, basicTransformParameters, defineComponent, defineComposition, field, Instance, Layer,
} from '@zolvar/sdk';`;
const SIZE = 'width: 1280, height: 720, fps: 30, duration: 3';

/**
 * `more` is spread last and adds members by path. Strings go in as they are and anything else as
 * JSON, which suits the control state and the document.
 */
function importScene(source: string, more: Record<string, unknown> = {}) {
  const members = { 'work/src/main.tsx': `${SDK}\n${source}`, ...more };
  const files = Object.entries(members).map(([path, content]) => {
    const text = typeof content === 'string' ? content : JSON.stringify(content);
    return [path, new TextEncoder().encode(text)] as const;
  });
  return importMotionProScene(new Map(files), 'work/src/main.tsx');
}
/** A composition whose root draws this. */
const drawing = (view: string, parameters = '') =>
  `export default defineComposition({ ${SIZE}, component: defineComponent({
    id: 'root', parameters: { ${parameters} }, component: ${view},
  }) });`;

/**
 * Imports are kept for each module, so this one needs its own SDK import. It is exported under
 * another name than it is declared with, which makes the lookup pass through the export to the
 * binding.
 */
const CARD = `
  import { basicSizeParameters, basicTransformParameters, defineComponent, field } from '@zolvar/sdk';
  const Card = defineComponent({
    id: 'card',
    parameters: {
      title: field.text({ default: 'Title' }),
      ...basicTransformParameters({ animations: { opacity: { keyframes: [
        { time: 1.5, value: 0, easing: 'step' }, { time: 2, value: 1 },
      ] } } }),
    },
    component: ({ title }) => <span style={{ color: '#112233', fontSize: 25 }}>{title}</span>,
  });
  export { Card as Title };`;
const COMPOSITION = `
  import { Title } from './card';
  const Root = defineComponent({
    id: 'root',
    parameters: {
      card: field.component({ component: Title, initialProps: { title: 'Hello' } }),
      items: field.componentList({ component: Title }),
      ...basicTransformParameters({ animations: { x: { keyframes: [
        { time: 1, value: 0 }, { time: 2, value: 100, easing: 'ease-in-out' },
      ] } } }),
    },
    component({ card, items }) {
      const box = { width: '50%', height: 100, backgroundColor: '#ff0000', borderRadius: '50%' };
      return (
        <Layer style={{ backgroundColor: '#00ff00', flexDirection: 'column', gap: 10, alignItems: 'center' }}>
          <div style={box} />
          <Instance value={card} />
          {items.map((item) => <Instance value={item} />)}
        </Layer>
      );
    },
  });
  export default defineComposition({ ${SIZE}, component: Root });`;

test('boxes and texts become layers, which move with all that they lie in', () => {
  // The layers are taken out so that the rest can be compared as a whole. The green of the root
  // shows up as the background, because a root box without text makes no layer of its own.
  const { layers, ...scene } = importScene(COMPOSITION, { 'work/src/card.tsx': CARD });
  assert.deepEqual(scene, {
    version: 1,
    width: 1280,
    height: 720,
    fps: 30,
    duration: 3,
    background: '#00ff00',
  });
  const [circle, title] = layers;
  // The width is 50% of the composition's 1280, and the border radius of 50% makes the box an
  // ellipse.
  assert.partialDeepStrictEqual(circle, {
    id: 'vmg-layer-1',
    type: 'ellipse',
    width: 640,
    height: 100,
    color: '#ff0000',
  });
  // Five letters at size 25 give 5 × 25 × 1.16 = 145 in width, and 25 × 1.22 = 30.5 is rounded up
  // to 31.
  assert.partialDeepStrictEqual(title, {
    type: 'text',
    text: 'Hello',
    width: 145,
    height: 31,
    color: '#112233',
  });
  const poses = title!.keyframes.map(({ time, x, y, opacity, easing }) => [time, x, y, opacity, easing]);
  // The text starts below the box and the gap, at 100 + 10, so its centre is at 110 + 15.5 =
  // 125.5. The x track belongs to the root and the opacity track to the card, yet their times are
  // merged. At 1.5 the root is halfway from 0 to 100, hence 640 + 50. At 2 the root's easing is
  // found before the card's.
  assert.deepEqual(poses, [
    [0, 640, 125.5, 0, 'linear'],
    [1, 640, 125.5, 0, 'linear'],
    [1.5, 690, 125.5, 0, 'hold'],
    [2, 740, 125.5, 1, 'smooth'],
  ]);
});

test('what was changed by controls or in the document is what becomes a layer', () => {
  const card = { 'work/src/card.tsx': CARD };
  const entry = { instance: 'root/card', definition: 'card', parameter: 'title' };
  // A text layer is named after its text, so the name of the last layer shows which title won.
  const titleIn = (more: object) => importScene(COMPOSITION, { ...card, ...more }).layers.at(-1)!.name;
  assert.equal(titleIn({ [controlStatePath]: [{ ...entry, value: 'Changed' }] }), 'Changed');

  // `more` comes last and can replace any of these, even `componentId`, which the mismatch case
  // below relies on.
  const instance = (componentId: string, more: object = {}) => ({
    componentId,
    values: {},
    tracks: {},
    timing: { start: 0 },
    ...more,
  });
  const document = (more: object) => ({
    [documentPath]: {
      version: 1,
      rootInstanceId: 'r',
      compositionId: 'c',
      revision: 1,
      settings: { width: 640, height: 360, fps: 10, duration: 2 },
      instances: {
        r: instance('root', { values: { card: { $instance: 'i' } } }),
        i: instance('card', { values: { title: 'Stored' }, ...more }),
      },
    },
  });
  assert.equal(titleIn(document({})), 'Stored');
  // Each pair holds the extra members and a pattern for the message that they must lead to.
  const refused: [object, RegExp][] = [
    [
      { [controlStatePath]: [{ ...entry, keys: [{ time: 0, value: 'a' }] }] },
      /控件为参数 title 添加的关键帧/,
    ],
    [document({ timing: { start: 0.5 } }), /实例的时间或可见性/],
    [document({ visible: false }), /实例的时间或可见性/],
    [
      document({ tracks: { title: { keyframes: [{ id: 'k', time: 0, value: 'a' }] } } }),
      /参数 title 的关键帧/,
    ],
    [document({ componentId: 'other' }), /不匹配的组件实例/],
  ];
  for (const [more, expected] of refused) {
    assert.throws(
      () => titleIn(more),
      (error) => expected.test(messageFor(error, 'zh')),
      String(expected),
    );
  }
});

test('what can’t be told from the text of a script is named', () => {
  // Each pair holds a script and the detail that its refusal must name. The first is refused for
  // having no layers at all: its only box is the root, whose fill goes to the background.
  const cases: [string, string][] = [
    [drawing("() => <div style={{ backgroundColor: '#ffffff' }} />"), '未识别到可编辑图层'],
    [drawing('() => <p>{`a`}</p>'), 'TemplateLiteral'],
    [`const RED = '#ff0000'; ${drawing('() => <p style={{ color: RED }}>a</p>')}`, 'RED'],
    [`import { Chart } from 'charts'; ${drawing('() => <Chart />')}`, '组件 Chart'],
    [drawing('() => <p>{[1].map((item) => item)}</p>'), '动态子图层'],
    [drawing('() => <p>{true}</p>'), '动态子图层'],
    [drawing('() => <div>a<b>c</b></div>'), '元素 b'],
    [drawing('() => <div>a<p>c</p></div>'), '混合文本容器'],
    [drawing('() => { console.log(1); return <p>a</p>; }'), '组件执行逻辑 ExpressionStatement'],
    [
      drawing('() => <p>a</p>', 'items: field.componentList({ initialItems: [{}] })'),
      '带自定义条目的组件列表 items',
    ],
    [
      `const Self = defineComponent({ id: 'a', parameters: { me: field.component({ component: Self }) },
        component: ({ me }) => <Instance value={me} /> });
      export default defineComposition({ ${SIZE}, component: Self });`,
      '循环图层',
    ],
    ['const a = b; const b = a; export default a;', '循环组件 a'],
    ['export default () => {};', 'defineComposition'],
  ];
  // The message is compared in full, so a change of wording around the detail fails these cases as
  // well.
  for (const [source, detail] of cases) {
    assert.throws(
      () => importScene(source),
      (error) =>
        messageFor(error, 'zh') ===
        `此 Pro 工程含有暂不能转为图层的内容 ${detail}。可以在脚本面板预览和导出。`,
      detail,
    );
  }
  // A colour name is an ordinary string to `constantValue`, so it does not count as unreadable and
  // is refused with a different error.
  assert.throws(() => importScene(drawing("() => <p style={{ color: 'red' }}>a</p>")), /drawing|颜色/i);
});
