import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateProDocument } from '../../config/contracts/motion/pro-document.ts';
import { openRuntimePage } from './test-runtime.ts';

const held = openRuntimePage();

test('the same time gives the same picture, in whatever order it is asked for', async () => {
  await held.page.evaluate(async () => {
    const { React, defineComponent, defineComposition, field, basicTransformParameters, ...sdk } =
      window.runtime;
    const { createElement: h } = React;
    const linear = (values: [number, number][]) => ({
      keyframes: values.map(([time, value]) => ({ time, value, easing: 'linear' })),
    });
    const card = defineComponent({
      id: 'card',
      parameters: {
        ...basicTransformParameters({
          animations: {
            x: linear([
              [0, 0],
              [1, 100],
            ]),
          },
        }),
        label: field.text({ default: 'card' }),
        color: field.color({ default: '#ff0000' }),
      },
      component: ({ label, color }) => h('div', { style: { width: 40, background: color } }, label),
    });
    const root = defineComponent({
      id: 'root',
      parameters: {
        cards: field.componentList({
          component: card,
          initialItems: [
            { label: 'one' },
            { props: { label: 'two', color: '#0000ff' }, start: 0.5, duration: 1 },
          ],
        }),
      },
      component: ({ cards }) => {
        const waves = (frame: Parameters<Parameters<typeof sdk.Canvas>[0]['draw']>[0]) => {
          const context = frame.context as CanvasRenderingContext2D;
          context.clearRect(0, 0, frame.width, frame.height);
          context.fillRect(frame.time * 40, 0, 10, 10);
        };
        return h(
          'div',
          null,
          cards.map((value: never, index: number) => h(sdk.Instance, { key: index, value })),
          h(sdk.Sequence, { start: 1 }, h(sdk.Graphic, { shape: 'star', width: 20, height: 20 })),
          h(sdk.Canvas, { width: 100, height: 10, draw: waves }),
        );
      },
    });
    const definition = defineComposition({ width: 200, height: 100, fps: 10, duration: 2, component: root });
    const scene = await sdk.openComposition(definition, window.newStage(), (path) => path);
    Object.assign(window, { scene });
  });
  const seen = new Map<number, Buffer[]>();
  for (const time of [1, 2, 0.5, 1, 0, 2, 0.5]) {
    const text = await held.page.evaluate(async (time) => {
      await (
        window as unknown as { scene: { prepareFrame(time: number): Promise<void> } }
      ).scene.prepareFrame(time);
      const cards = [...document.querySelectorAll<HTMLElement>('#stage div[style*=translate]')];
      return cards.map((card) => `${card.textContent} ${card.style.transform.split(' ')[0]}`).join(', ');
    }, time);
    const expected: Record<number, string> = {
      0: 'one translate(0px,',
      0.5: 'one translate(50px,, two translate(0px,',
      1: 'one translate(100px,, two translate(50px,',
      2: 'one translate(100px,',
    };
    assert.equal(text, expected[time]);
    const picture = Buffer.from(
      await held.page.screenshot({ clip: { x: 0, y: 0, width: 200, height: 100 } }),
    );
    seen.set(time, [...(seen.get(time) ?? []), picture]);
  }
  for (const [time, pictures] of seen) {
    assert.ok(
      pictures.every((picture) => picture.equals(pictures[0]!)),
      `at ${time} s`,
    );
  }
  assert.equal(new Set([...seen.values()].map(([picture]) => picture!.toString('base64'))).size, 4);
});

test('what the project keeps of a component holds over its source, and older controls over both', async () => {
  const texts = await held.page.evaluate(async () => {
    const { React, defineComponent, field, Instance, openComposition } = window.runtime;
    const { createElement: h } = React;
    const title = defineComponent({
      id: 'title',
      parameters: {
        text: field.text({ default: 'source' }),
        size: field.number({ default: 1, defaultAnimation: { keyframes: [{ time: 0, value: 5 }] } }),
      },
      computed: [
        { parameter: 'later', evaluate: (_values, { time, sampleNumber }) => sampleNumber('size', time + 1) },
      ],
      component: ({ text, size, later, extra }) => h('i', null, [text, size, later, extra].join(' ')),
    });
    const root = defineComponent({
      id: 'root',
      parameters: { title: field.component({ component: title, initialProps: { extra: '+' } }) },
      component: ({ title: value }) => h(Instance, { value }),
    });
    const definition = { width: 1, height: 1, fps: 1, duration: 1, component: root };
    const keyframes = [
      { id: 'a', time: 0, value: 10 },
      { id: 'b', time: 10, value: 20 },
    ];
    const instance = (componentId: string, more: object) => ({
      componentId,
      values: {},
      tracks: {},
      timing: { start: 0 },
      ...more,
    });
    const document = (remap?: object) => ({
      version: 2 as const,
      revision: 1,
      compositionId: 'root',
      rootInstanceId: 'r',
      settings: { width: 200, height: 100, fps: 10, duration: 20 },
      instances: {
        r: instance('root', { values: { title: { $instance: 't' } } }),
        t: instance('title', { values: { text: 'kept' }, tracks: { size: { keyframes } }, ...remap }),
      },
    });
    const half = {
      timeRemap: {
        keyframes: [
          { id: 'a', time: 0, value: 0 },
          { id: 'b', time: 10, value: 5 },
        ],
      },
    };
    const older = [{ instance: 'root/title', definition: 'title', parameter: 'text', value: 'older' }];
    const shown = async (...[controls, kept]: [typeof older, ReturnType<typeof document>?]) => {
      const stage = window.newStage();
      const scene = await openComposition(definition, stage, (path) => path, controls, kept);
      await scene.prepareFrame(4);
      return `${scene.geometry.duration} ${stage.textContent}`;
    };
    return [
      await shown([]),
      await shown([], document()),
      await shown([], document(half)),
      await shown(older, document()),
      await shown([], document({ componentId: 'other' })).catch((error) => error.message),
    ];
  });
  assert.deepEqual(texts, [
    '1 source 5 5 +',
    '20 kept 14 15 +',
    '20 kept 12 13 +',
    '20 older 14 15 +',
    'Pro 工程的实例与源码组件不匹配 t',
  ]);
});

test('older controls move into the document, and the picture stays', async () => {
  const { before, after, document } = await held.page.evaluate(async () => {
    const { React, defineComponent, field, Instance, openComposition } = window.runtime;
    const { createElement: h } = React;
    const note = { $asset: 'work/note.png', kind: 'image' };
    const title = defineComponent({
      id: 'title',
      parameters: {
        text: field.text({ default: 'source' }),
        // What importing a file gives.
        image: field.image({ default: Object.assign(new String('blob:gone'), note) }),
        size: field.number({
          defaultAnimation: {
            keyframes: [
              { time: 0, value: 0 },
              { time: 1, value: 10, easing: 'hold' },
              { time: 4, value: 40 },
            ],
          },
        }),
      },
      component: ({ text, size, image, mark }) =>
        h('i', null, [text, size, image.$asset, mark, '; '].join(' ')),
    });
    const root = defineComponent({
      id: 'root',
      parameters: {
        titles: field.componentList({
          component: title,
          timing: { duration: 3 },
          initialItems: [{ mark: '!' }, { props: { text: 'second' }, start: 1, offset: 2 }],
        }),
      },
      component: ({ titles }) => titles.map((value: never, key: number) => h(Instance, { key, value })),
    });
    const definition = { width: 200, height: 100, fps: 10, duration: 5, component: root };
    const entry = (place: number, parameter: string) => ({
      instance: `root/titles/${place}`,
      definition: 'title',
      parameter,
    });
    const older = [
      { ...entry(0, 'text'), value: 'older' },
      {
        ...entry(1, 'size'),
        keys: [
          { time: 4, value: 80 },
          { time: 5, value: 0 },
        ],
      },
    ];
    async function film(...kept: [typeof older, Parameters<typeof openComposition>[4]?]) {
      const stage = window.newStage();
      const scene = await openComposition(definition, stage, (path) => path, ...kept);
      const frames: (string | null)[] = [];
      for (const time of [0, 0.5, 1, 2, 2.5, 3.5]) {
        await scene.prepareFrame(time);
        frames.push(stage.textContent);
      }
      return { scene, frames };
    }
    const { scene, frames } = await film(older);
    const { document } = await scene.controls({ type: 'migrate' });
    return { before: frames, after: (await film([], document)).frames, document };
  });
  assert.deepEqual(after, before);
  assert.match(before[3]!, /^older 10 work\/note\.png !.*second 10 /);
  assert.equal(validateProDocument(document), document);
});

test('a frame that fails says why and where, and the next one is drawn', async () => {
  const said = await held.page.evaluate(async () => {
    const { React, defineComponent, openComposition, useNumberSampler, useTime } = window.runtime;
    const { createElement: h } = React;
    const answers: string[] = [];
    const views: (() => React.ReactNode)[] = [
      () => h('b', null, (useTime() > 1 ? (undefined as never) : { text: 'fine' }).text),
      () => {
        useNumberSampler('speed');
        return null;
      },
      () => {
        throw new Error('No data for this year');
      },
    ];
    for (const usesLibrary of [false, true]) {
      for (const component of views) {
        const definition = {
          width: 200,
          height: 100,
          fps: 10,
          duration: 2,
          component: defineComponent({ id: 'chart', component }),
        };
        const stage = window.newStage();
        const frames = async () => {
          const scene = await openComposition(definition, stage, (path) => path, [], undefined, usesLibrary);
          const broken = await scene.prepareFrame(1.5).catch((error) => error.message);
          await scene.prepareFrame(0.5);
          return `${broken} | ${stage.textContent}`;
        };
        answers.push(await frames().catch((error) => error.message));
      }
    }
    return answers;
  });
  const expected = [
    "Cannot read properties of undefined (reading 'text')（组件 chart） | fine",
    '动效实例没有对应的数值参数 speed',
    'No data for this year',
  ];
  assert.deepEqual(said, [...expected, ...expected]);
});

test('the background of a composition fills the frame, and its middle is that of the frame', async () => {
  const places = await held.page.evaluate(async () => {
    const { React, openComposition } = window.runtime;
    const { createElement: h } = React;
    const middle = { display: 'flex', alignItems: 'center', margin: 10, padding: 5 };
    const own = { height: 30 };
    const found: string[] = [];
    for (const [style, usesLibrary] of [
      [middle, false],
      [middle, true],
      [own, false],
    ] as const) {
      const component = () => h('div', { style }, h('p', { style: { margin: 0, height: 20 } }));
      const stage = window.newStage();
      const definition = { width: 200, height: 100, fps: 10, duration: 2, component };
      const scene = await openComposition(definition, stage, (path) => path, [], undefined, usesLibrary);
      await scene.prepareFrame(0);
      const text = stage.querySelector('p')!;
      const boxes = [text.parentElement!, text].map((element) => element.getBoundingClientRect());
      found.push(boxes.map(({ top, height }) => `${top}+${height}`).join(' '));
    }
    return found;
  });
  assert.deepEqual(places, ['10+80 40+20', '10+80 40+20', '0+30 0+20']);
});

test('a component moves by its parameters, however its view is written', async () => {
  const places = await held.page.evaluate(async () => {
    const { React, defineComponent, openComposition, basicTransformParameters, basicTransformValue } =
      window.runtime;
    const { createElement: h, memo } = React;
    const at = (value: number) => ({
      keyframes: [
        { time: 0, value: 0 },
        { time: 1, value },
      ],
    });
    const parameters = basicTransformParameters({ animations: { x: at(20) } });
    const box = { width: 40, height: 10 };
    const plate = ({ style }: { style?: object }) => h('p', { style: { margin: 0, ...box, ...style } });
    const placed = ({ x }: { x: number }) => h('p', { style: { margin: 0, marginLeft: x, ...box } });
    const views: Record<string, (props: { x?: number }) => React.ReactNode> = {
      inline: () => h('span', { style: box }, 'text'),
      memo: memo(() => h('div', { style: box })) as never,
      'spread over its element': (props) => h('div', { ...props, style: box } as object),
      'spread with its own movement': (props) =>
        h('div', { style: { ...box, ...basicTransformValue({ ...props }) } }),
      helper: () => h(plate),
      'absolute helper': () => h(plate, { style: { position: 'absolute', width: '20%' } }),
      'handed on': (props) => h(placed, props as never),
      text: () => 'text',
    };
    const found: Record<string, string> = {};
    for (const [name, component] of Object.entries(views)) {
      const moving = defineComponent({ id: 'card', parameters, component });
      const stage = window.newStage();
      const definition = { width: 200, height: 100, fps: 10, duration: 2, component: moving };
      const scene = await openComposition(definition, stage, (path) => path);
      const lefts: number[] = [];
      for (const time of [1, 0, 0.5]) {
        await scene.prepareFrame(time);
        const drawn = [...stage.querySelectorAll<HTMLElement>('*')].filter(
          (element) => element.getClientRects().length > 0 && element.childElementCount === 0,
        );
        const { left, width } = drawn[0]!.getBoundingClientRect();
        lefts.push(left);
        if (width === 0) lefts.push(Number.NaN);
      }
      found[name] = lefts.join(' ');
    }
    return found;
  });
  for (const [name, lefts] of Object.entries(places)) assert.equal(lefts, '20 0 10', name);
});

test('where one scene ends the next one begins, at every frame', async () => {
  const seen = await held.page.evaluate(async () => {
    const { React, Sequence, Instance, defineComponent, field, openComposition } = window.runtime;
    const { createElement: h } = React;
    const LENGTH = 0.2;
    const starts = Array.from({ length: 10 }, (_, index) => 0.1 + index * LENGTH);
    const scene = defineComponent({ id: 'scene', component: () => h('b') });
    const component = defineComponent({
      id: 'film',
      parameters: {
        scenes: field.componentList({
          component: scene,
          initialItems: starts.map((start) => ({ props: {}, start, duration: LENGTH })),
        }),
      },
      component: ({ scenes }: { scenes: never[] }) => [
        ...starts.map((start) => h(Sequence, { key: start, start, duration: LENGTH }, h('i'))),
        ...scenes.map((value, index) => h(Instance, { key: index, value })),
      ],
    });
    const stage = window.newStage();
    const opened = await openComposition(
      { width: 200, height: 100, fps: 30, duration: 3, component },
      stage,
      String,
    );
    const counts: string[] = [];
    for (let frame = 3; frame < 63; frame += 1) {
      await opened.prepareFrame(frame / 30);
      counts.push(`${stage.querySelectorAll('i').length} ${stage.querySelectorAll('b').length}`);
    }
    return [...new Set(counts)];
  });
  assert.deepEqual(seen, ['1 1']);
});

test('a frame and a grain of effects stay where they belong while they change', async () => {
  const seen = await held.page.evaluate(async () => {
    const { React, EffectStack, openComposition, useTime } = window.runtime;
    const PICTURE = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';
    const component = () => {
      const width = 4 + useTime();
      const effects = [{ type: 'frame', params: { source: 'a.gif', width } }, { type: 'grain' }];
      return React.createElement(EffectStack, { effects, width: 50, height: 50 });
    };
    const stage = window.newStage();
    const definition = { width: 200, height: 100, fps: 10, duration: 2, component };
    const scene = await openComposition(definition, stage, () => PICTURE);
    for (const time of [0, 1]) await scene.prepareFrame(time);
    const framed = [...stage.querySelectorAll<HTMLElement>('div')].find(
      ({ style }) => style.borderStyle === 'solid',
    )!;
    const { borderImageSource, borderTopWidth } = getComputedStyle(framed);
    const region = stage.querySelector('filter')!;
    return {
      picture: borderImageSource.slice(0, 9),
      width: borderTopWidth,
      grain: ['x', 'y', 'width', 'height'].map((name) => region.getAttribute(name)).join(' '),
    };
  });
  assert.deepEqual(seen, { picture: 'url("data', width: '5px', grain: '0 0 1 1' });
});

test('what style sheets move stands at the time of the frame', async () => {
  const seen = await held.page.evaluate(async () => {
    const { React, openComposition, useTime } = window.runtime;
    const { createElement: h } = React;
    const component = () => {
      const fades = { transition: 'opacity 1s linear', opacity: useTime() };
      return h(
        'div',
        null,
        h('style', null, '@keyframes grow { from { width: 0 } to { width: 100px } }'),
        h('p', { style: { animation: 'grow 1s linear infinite' } }),
        h('p', { style: fades }),
      );
    };
    const stage = window.newStage();
    const definition = { width: 200, height: 100, fps: 10, duration: 2, component };
    const scene = await openComposition(definition, stage, (path) => path);
    const frames: string[] = [];
    for (const time of [0, 0.5, 0.25, 0.5]) {
      await scene.prepareFrame(time);
      await new Promise((resolve) => setTimeout(resolve, 30));
      const [grown, faded] = [...stage.querySelectorAll('p')].map((element) => getComputedStyle(element));
      frames.push(`${grown!.width} ${faded!.opacity}`);
    }
    return frames;
  });
  assert.deepEqual(seen, ['0px 0', '50px 0.5', '25px 0.25', '50px 0.5']);
});

test('a composition that counts in frames is shown at the frame that belongs to the time', async () => {
  const shown = await held.page.evaluate(async () => {
    const { React, openComposition, FabrioRemotion } = window.runtime;
    const { createElement: h } = React;
    const { useCurrentFrame, useVideoConfig, Sequence, Series, Freeze, AbsoluteFill, interpolate } =
      FabrioRemotion;
    const frame = ({ name }: { name: string }) =>
      `${name}${useCurrentFrame()}/${useVideoConfig().durationInFrames} `;
    const component = () =>
      h(
        AbsoluteFill,
        null,
        h(frame, { name: 'all' }),
        h(Sequence, { from: 5, durationInFrames: 10 }, h(frame, { name: 'part' })),
        h(Freeze, { frame: 3 }, h(frame, { name: 'still' })),
        h(
          Series,
          null,
          h(Series.Sequence, { durationInFrames: 8 }, h(frame, { name: 'first' })),
          h(Series.Sequence, { durationInFrames: 20, offset: -2 }, h(frame, { name: 'second' })),
        ),
        interpolate(useCurrentFrame(), [0, 10, 20], [0, 100, 50], { extrapolateRight: 'clamp' }),
      );
    const stage = window.newStage();
    const definition = { width: 200, height: 100, fps: 10, duration: 2.55, component };
    const scene = await openComposition(definition, stage, (path) => path, [], undefined, true);
    const texts: (string | null)[] = [];
    for (const time of [0.74, -1, 2.55]) {
      await scene.prepareFrame(time);
      texts.push(stage.textContent);
    }
    return texts;
  });
  assert.deepEqual(shown, [
    'all7/26 part2/10 still3/26 first7/8 second1/20 70',
    'all0/26 still3/26 first0/8 0',
    'all25/26 still3/26 second19/20 50',
  ]);
});

test('paths are measured, trimmed and written', async () => {
  const found = await held.page.evaluate(() => {
    const { createPathSampler, pathData, trimPath, bindPathEndpoints } = window.runtime;
    const corner = [
      { x: 0, y: 0 },
      { x: 10, y: 0 },
      { x: 10, y: 10 },
    ];
    const sampler = createPathSampler(pathData(corner));
    const at = (fraction: number) => {
      const { x, y, rotation } = sampler.sample(fraction);
      return [x, y, rotation].map(Math.round).join(' ');
    };
    const gap = createPathSampler(trimPath('M 0 0 L 10 0 M 50 0 L 50 10', 0.25, 0.75));
    let refused = '';
    try {
      pathData([...corner, ...corner].slice(1), { kind: 'cubic' });
    } catch (error) {
      refused = (error as Error).message;
    }
    return {
      closed: pathData(corner, { closed: true }),
      bound: pathData(bindPathEndpoints(corner, { end: { x: 3, y: 4 } })),
      cubic: pathData([...corner, { x: 0, y: 9 }], { kind: 'cubic' }),
      empty: [pathData([], { closed: true }), createPathSampler('').sample(1).x],
      refused,
      places: [-1, 0.49, 0.51, 1, Number.NaN].map(at),
      gap: [gap.length, gap.sample(0).x, gap.sample(1).x, gap.sample(0.499).rotation].map(Math.round),
    };
  });
  assert.deepEqual(found, {
    closed: 'M 0 0 L 10 0 L 10 10 Z',
    bound: 'M 0 0 L 10 0 L 3 4',
    cubic: 'M 0 0 C 10 0 10 10 0 9',
    empty: ['', 0],
    refused: '三次曲线每段需要两个控制点和一个终点。',
    places: ['0 0 0', '10 0 0', '10 0 90', '10 10 90', '0 0 0'],
    gap: [10, 5, 50, 0],
  });
});
