// One small example of each name that the scripts of a composition can import. Stored projects rely on what they do.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type * as Runtime from './runtime.ts';
import { openRuntimePage } from './test-runtime.ts';

/**
 * The page arrives in a before hook, so `held.page` is undefined while this module loads and may
 * be read only inside a test. Both tests share that one page, and with it the stage that each
 * `newStage` call replaces.
 */
const held = openRuntimePage();

/** What an example gives, and what it has to give. */
type Examples = Record<Exclude<keyof typeof Runtime, 'openComposition'>, readonly [unknown, unknown]>;

// Each example is worked out in the browser as a pair of what came and what is wanted, and the
// pairs are compared here in Node. The mapped type `Examples` makes a name without an example a
// type error, and the count at the end notices a change in the names at run time.
test('each name does what stored projects rely on', async () => {
  // The callback travels to the page as source text, so it can use nothing from this module but
  // types. What it returns is serialised on the way back, which is why functions are reported by
  // `typeof` and not handed over.
  const { examples, names } = await held.page.evaluate(async () => {
    const sdk = window.runtime;
    // The cast drops React's prop types, so that examples can pass loose objects to any component.
    const h = sdk.React.createElement as (...given: unknown[]) => React.ReactElement;
    // Every asset path in these scenes resolves to this one data URL, so nothing is fetched. The
    // `Video` example gets it as well, and is expected to fail.
    const PICTURE = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';

    /** What stands on the stage at one second. */
    async function shown(component: Parameters<typeof sdk.openComposition>[0]['component']): Promise<string> {
      // A new stage throws out the one before it, so two calls must not overlap: the second would
      // take the first scene out of the page before its markup is read. The examples await each
      // call in turn.
      const stage = window.newStage();
      // This `size` hides the outer one and adds the timing. At 10 frames a second, second 1 is
      // frame 10, which is what the `useFrame` and `Canvas` examples expect.
      const size = { width: 200, height: 100, fps: 10, duration: 2 };
      const scene = await sdk.openComposition({ ...size, component }, stage, () => PICTURE);
      // Second 1 is halfway through the two seconds, so values that move over the whole length
      // stand in the middle.
      await scene.prepareFrame(1);
      // Only the inside of the stage is read; the frame attribute that opening a composition sets
      // on the stage itself stays out of the wanted markup.
      return stage.innerHTML;
    }
    // `read` is called as the body of a component, so it may use hooks. `String` joins arrays with
    // commas, as in '200,100,10,2'.
    const text = (read: () => unknown) => shown(() => String(read()));
    // Runs evenly from 0 to 40 in two seconds: 20 at second 1, and 10 at 0.5, which the
    // `useNumberSampler` example asks for.
    const growing = {
      keyframes: [
        { time: 0, value: 0 },
        { time: 2, value: 40 },
      ],
    };
    const title = sdk.defineComponent({
      id: 'title',
      parameters: sdk.defineParameters({ size: sdk.field.number({ defaultAnimation: growing }) }),
      // `name` is not a declared parameter, so `Object.keys(title.parameters)` gives `size` alone.
      // It falls back to 'title' unless a child of a container hands one in.
      component: ({ size, name = 'title' }) => h('b', null, `${name} ${size}`),
    });
    // The two children show both forms a default child can take: bare props, or `props` beside a
    // `start`. The second starts at 1, so at second 1 its own time is 0 and it reads 'two 0',
    // while the first reads 'one 20'.
    const row = sdk.defineContainerComponent({
      id: 'row',
      children: { component: title, default: [{ name: 'one' }, { props: { name: 'two' }, start: 1 }] },
      component: ({ children }) => h('p', null, children),
    });
    // The order of the keys counts, since the example compares them as a list: the five transform
    // parameters come first and `title` last.
    const titled = { ...sdk.basicTransformParameters(), title: sdk.field.component({ component: title }) };
    // The geometry examples start from these numbers. The point at fraction 1, 1 is 50 + 100 = 150
    // and 20 + 40 = 60; the anchor at 0.5 moves x to 50 + 50 = 100; halving the width to 50 with
    // the aspect locked halves the height to 20.
    const box = sdk.geometryValue({ x: 50, y: 20, width: 100, height: 40 });
    // What percentages are taken of: a width of 100 in 200 is 50 percent.
    const size = { width: 200, height: 100 };
    // Ten units long and level, so that half of it is x 5 with no rotation, and the part from 0.5
    // to 0.8 has length 3.
    const line = 'M 0 0 L 10 0';
    // Plays at half speed, so second 1 gives 0.5. `as const` keeps this a tuple of two, which lets
    // it be spread into `evaluateTimeRemapSegment`. The last argument there is a time and not a
    // share of the segment: 0.5 of 2 seconds gives 0.25.
    const remap = [
      { time: 0, value: 0 },
      { time: 2, value: 1 },
    ] as const;
    // Passes its parameters on as attributes, so the markup shows that they arrived. A second
    // argument to `framed` ends up as its `intensity`.
    const framed = sdk.createEffect('framed', ({ children, params }) => h('u', params, children));
    // The wanted markup fixes the order: the first effect stands innermost, and the blur that
    // follows wraps it.
    const effects = [framed({ title: 'a' }), { type: 'blur', params: { radius: 2 } }];
    // Used as a component; the trailing space keeps the three results apart. With a stagger of 1
    // over 1.5 seconds, '1 1 0 ' means that at second 1 two items are done and the third has yet
    // to move.
    const item = () => `${sdk.useSequenceProgress()} `;
    const font = sdk.defineFont({ family: 'Title', faces: [] });
    const classes: string[] = [];
    // Takes the place of the real binding and notes the names given to `extend`. Only `Mesh` is
    // wanted in `classes`: the plain function `add` must not be registered.
    const binding = { extend: (known: object) => classes.push(...Object.keys(known)) } as never;
    const picture = new OffscreenCanvas(1, 1);
    // Called for its effect alone: the canvas gets a 2d context, though nothing is drawn on it.
    picture.getContext('2d');
    // Without passes the output is the input itself, so 'picture' has to match the key under
    // `inputs`.
    const graph = { passes: [], output: { input: 'picture' } };
    // Markup can't show pixels, so the drawing leaves its frame number in an attribute:
    // `title="10"` proves that it ran, and for which frame.
    const draw = ({ element, frame }: { element: Element; frame: number }) =>
      element.setAttribute('title', `${frame}`);
    // Only a start is bound in the `bindPathEndpoints` example, so the last point has to come back
    // as it was.
    const points = [
      { x: 1, y: 2 },
      { x: 3, y: 4 },
    ];
    // Times up to the end at 2 stay as they are. Then 2.25 is 0.25 past it and runs back to 1.75,
    // and 3.5 has turned again at 1 and stands at 1.5. With `end` at 0, before the start, it is no
    // loop.
    const pingPong = { start: 1, end: 2, mode: 'ping-pong' };

    const examples: Examples = {
      defineComposition: [sdk.defineComposition({ ...size, fps: 10, duration: 2, component: title }).fps, 10],
      defineComponent: [await shown(title), '<b>title 20</b>'],
      defineParameters: [Object.keys(title.parameters), ['size']],
      field: [sdk.field.select({ options: [{ value: 1 }] }), { kind: 'select', options: [{ value: 1 }] }],
      defineContainerComponent: [await shown(row), '<p><b>one 20</b><b>two 0</b></p>'],
      Instance: [
        await shown({ parameters: titled, component: ({ title: value }) => h(sdk.Instance, { value }) }),
        '<b>title 20</b>',
      ],
      useInstance: [await text(() => sdk.useInstance().path), 'root'],
      useNumberSampler: [await shown({ ...title, component: () => sdk.useNumberSampler('size')(0.5) }), '10'],
      useTime: [await text(sdk.useTime), '1'],
      useFrame: [await text(sdk.useFrame), '10'],
      useCompositionSettings: [await text(() => Object.values(sdk.useCompositionSettings())), '200,100,10,2'],
      basicTransformParameters: [Object.keys(titled), ['x', 'y', 'rotation', 'scale', 'opacity', 'title']],
      basicTransformValue: [
        sdk.basicTransformValue({ x: 4, scale: 2 }),
        { transform: 'translate(4px, 0px) rotate(0deg) scale(2)', opacity: 1 },
      ],
      basicSizeParameters: [Object.keys(sdk.basicSizeParameters()), ['width', 'height']],
      basicSizeValue: [sdk.basicSizeValue({ width: 30 }), { width: 30, height: 100 }],
      Layer: [await shown(() => h(sdk.Layer, { title: 'a' }, 'text')), '<div title="a">text</div>'],
      Graphic: [
        (await shown(() => h(sdk.Graphic, { shape: 'triangle', fill: 'red' }))).match(
          /<path.*?fill="\w+"/,
        )?.[0],
        '<path d="M 50 0 L 100 100 L 0 100 Z" fill="red"',
      ],
      basicGraphicPresets: [sdk.basicGraphicPresets.star, { label: '星形', values: { shape: 'star' } }],
      Sequence: [
        await shown(() =>
          h(
            sdk.Sequence,
            { start: 0.5 },
            h(() => sdk.useTime()),
          ),
        ),
        '0.5',
      ],
      useSequenceProgress: [
        await shown(() => h(sdk.Sequence, { duration: 1.5, stagger: 1 }, h(item), h(item), h(item))),
        '1 1 0 ',
      ],
      sequenceItemProgress: [sdk.sequenceItemProgress(0.5, 1, 3, { stagger: 0.5 }), 0.5],
      validateSequenceTiming: [
        sdk.validateSequenceTiming({ stagger: 0.5 }),
        { stagger: 0.5, easing: 'linear' },
      ],
      Canvas: [
        await shown(() => h(sdk.Canvas, { width: 8, height: 4, draw })),
        '<canvas width="8" height="4" title="10"></canvas>',
      ],
      GpuCanvas: [
        await shown(() => h(sdk.GpuCanvas, { width: 8, height: 4, graph, inputs: { picture } })),
        '<canvas width="8" height="4"></canvas>',
      ],
      createEffect: [framed({ title: 'a' }, 0.5).intensity, 0.5],
      EffectStack: [
        await shown(() => h(sdk.EffectStack, { width: 9, height: 9, effects }, 'in')),
        '<div style="position: relative; width: 9px; height: 9px;"><div style="position: relative; width: 100%; height: 100%; filter: blur(2px);"><u title="a">in</u></div></div>',
      ],
      Image: [
        await shown(() => h(sdk.Image, { asset: 'a.gif' })),
        `<img alt="" src="${PICTURE}" decoding="sync">`,
      ],
      // A film that can't be read fails its frame.
      Video: [
        await shown(() => h(sdk.Video, { asset: 'a.mp4' })).catch(String),
        'Error: 动效视频素材无法解码。',
      ],
      useAsset: [await text(() => sdk.useAsset({ $asset: 'work/a.gif' })), PICTURE],
      resolveVideoTime: [sdk.resolveVideoTime(2, { startFrom: 1, playbackRate: 0.5 }), 2],
      defineFont: [font, { family: 'Title', faces: [] }],
      useFont: [await text(() => sdk.useFont(font)), '"Title"'],
      materialColor: [sdk.materialColor('#ff0000ff'), { color: '#ff0000', opacity: 1, transparent: false }],
      bindFabrioThreeCanvas: [
        [typeof sdk.bindFabrioThreeCanvas(binding, { Mesh: class {}, add() {} }), classes],
        ['function', ['Mesh']],
      ],
      evaluateEasing: [sdk.evaluateEasing('smooth', 0.25), 0.15625],
      cubicBezier: [sdk.cubicBezier(0.25, 0.1, 0.25, 1), [0.25, 0.1, 0.25, 1]],
      isParameterEasing: [['hold', 'wild', [0, 0, 1, 1]].map(sdk.isParameterEasing), [true, false, true]],
      NAMED_EASINGS: [sdk.NAMED_EASINGS.includes('expo-in-out'), true],
      spring: [sdk.spring(0.36).toFixed(2), '1.16'],
      isAnimationLoop: [[pingPong, { ...pingPong, end: 0 }].map(sdk.isAnimationLoop), [true, false]],
      mapAnimationTime: [
        [0.5, 1.5, 2.25, 3.5].map((time) => sdk.mapAnimationTime(time, pingPong)),
        [0.5, 1.5, 1.75, 1.5],
      ],
      evaluateTimeRemap: [sdk.evaluateTimeRemap({ keyframes: remap }, 1), 0.5],
      evaluateTimeRemapSegment: [sdk.evaluateTimeRemapSegment(...remap, 0.5), 0.25],
      createPathSampler: [sdk.createPathSampler(line).sample(0.5), { x: 5, y: 0, rotation: 0, angle: 0 }],
      pathData: [sdk.pathData(points), 'M 1 2 L 3 4'],
      bindPathEndpoints: [
        sdk.bindPathEndpoints(points, { start: { x: 0, y: 0 } }),
        [{ x: 0, y: 0 }, points[1]],
      ],
      trimPath: [sdk.createPathSampler(sdk.trimPath(line, 0.5, 0.8)).length, 3],
      TrimPath: [
        await shown(() => h('svg', null, h(sdk.TrimPath, { d: line }))),
        '<svg><path fill="none" stroke="currentColor" d="M 0 0 L 10 0"></path></svg>',
      ],
      followPath: [
        sdk.followPath(line, 0.5),
        { position: 'absolute', left: 5, top: 0, transform: 'translate(-50%, -50%) rotate(0deg)' },
      ],
      usePath: [await text(() => sdk.usePath(line).length), '10'],
      segmentText: [
        [
          sdk.segmentText('Hello, world!', 'word'),
          sdk.segmentText('👩‍👩‍👧字'),
          sdk.segmentText('a\nb', 'line'),
        ],
        [
          ['Hello, ', 'world!'],
          ['👩‍👩‍👧', '字'],
          ['a\n', 'b'],
        ],
      ],
      revealText: [sdk.revealText('abcd', 0.5), 'ab'],
      textReveal: [
        sdk.textReveal('ab', 0.75),
        [
          { text: 'a', progress: 1 },
          { text: 'b', progress: 0.5 },
        ],
      ],
      counterValue: [sdk.counterValue(0.5, { from: 10, to: 20 }), 15],
      formatCounter: [
        [sdk.formatCounter(-1234567.891, { decimals: 2, suffix: ' km' }), sdk.formatCounter(-0.4)],
        ['-1,234,567.89 km', '0'],
      ],
      geometryValue: [
        [box.unit, box.scaleX, box.aspectLocked],
        ['px', 1, false],
      ],
      isGeometryValue: [[box, { ...box, x: '50' }].map(sdk.isGeometryValue), [true, false]],
      geometryStyle: [sdk.geometryStyle(box).left, '50px'],
      convertGeometryUnit: [sdk.convertGeometryUnit(box, 'composition-percent', size).width, 50],
      changeGeometryAnchor: [sdk.changeGeometryAnchor(box, { x: 0.5, y: 0.5 }, size).x, 100],
      resizeGeometry: [sdk.resizeGeometry(box, { width: 50, lockAspect: true }, size).height, 20],
      geometryPointAtFraction: [sdk.geometryPointAtFraction(box, { x: 1, y: 1 }, size), { x: 150, y: 60 }],
      ControlPanel: [
        await shown(() => h('p', null, h(sdk.ControlPanel, { label: 'Not in the film' }))),
        '<p></p>',
      ],
      ControlGroup: [
        await shown(() => h(sdk.ControlGroup, { label: 'Size', defaultOpen: true }, 'in')),
        '<details open=""><summary>Size</summary>in</details>',
      ],
      React: [typeof sdk.React.useState, 'function'],
      ReactDOM: [typeof sdk.ReactDOM.flushSync, 'function'],
      ReactDOMClient: [typeof sdk.ReactDOMClient.createRoot, 'function'],
      ReactJsxRuntime: [typeof sdk.ReactJsxRuntime.jsx, 'function'],
      FabrioRemotion: [
        Object.keys(sdk.FabrioRemotion).sort().join(' '),
        'AbsoluteFill Easing Freeze Sequence Series interpolate interpolateColors random spring useCurrentFrame useVideoConfig',
      ],
    };
    return { examples, names: Object.keys(sdk).length };
  });
  // Counts what the module really exports: the 69 names with an example and `openComposition`,
  // which `shown` puts to use instead. Adding or removing an export means changing this number.
  assert.equal(names, 70);
  // The name is the message of the assertion, so a failure tells which example broke.
  for (const [name, [given, wanted]] of Object.entries(examples)) assert.deepEqual(given, wanted, name);
});

/**
 * Nothing is left out here, so every name of the library needs an example. The names themselves
 * are pinned by the `FabrioRemotion` entry in the test above.
 */
type LibraryExamples = Record<keyof typeof Runtime.FabrioRemotion, readonly [unknown, unknown]>;

test('so does each name of the library that counts in frames', async () => {
  const examples = await held.page.evaluate(async () => {
    const { React, openComposition, FabrioRemotion: library } = window.runtime;
    const h = React.createElement as (...given: unknown[]) => React.ReactElement;
    const { Easing, spring, interpolate, Series, useCurrentFrame } = library;
    const frame = () => `${useCurrentFrame()} `;

    /** What stands on the stage at frame 10. */
    async function shown(component: () => React.ReactNode): Promise<string> {
      const stage = window.newStage();
      const definition = { width: 200, height: 100, fps: 10, duration: 2, component };
      // Paths stand for themselves, and there are no control values and no document. The final
      // `true` has the scene drawn through the library's player.
      const scene = await openComposition(definition, stage, (path) => path, [], undefined, true);
      await scene.prepareFrame(1);
      // The first `div` is a wrapper around the content, not part of it: the `useCurrentFrame`
      // example renders bare text and is still found inside one.
      return stage.querySelector('div')!.innerHTML;
    }
    // Slow on purpose: after 60 frames the spring has reached only 0.63, whereas
    // `durationInFrames: 20` has to bring the same spring to 1.00 by frame 20.
    const config = { damping: 200 };
    // Samples the start, middle and end, rounded to two digits so that tiny differences of
    // fractions don't matter.
    const eased = (easing: (t: number) => number) => [0, 0.5, 1].map((t) => Number(easing(t).toFixed(2)));
    // Follows a part of 8 frames, so at frame 10 its own frame is 2 and the first part is gone.
    // The layout 'none' keeps a box out of the markup.
    const second = { durationInFrames: 4, layout: 'none' };
    const all: LibraryExamples = {
      AbsoluteFill: [
        await shown(() => h(library.AbsoluteFill, { style: { color: 'red' } }, 'in')),
        '<div style="position: absolute; inset: 0px; width: 100%; height: 100%; display: flex; flex-direction: column; color: red;">in</div>',
      ],
      Easing: [
        [Easing.quad, Easing.out(Easing.cubic), Easing.inOut(Easing.quad), Easing.bounce, Easing.back()].map(
          eased,
        ),
        [
          [0, 0.25, 1],
          [0, 0.88, 1],
          [0, 0.5, 1],
          [0, 0.77, 1],
          [0, -0.09, 1],
        ],
      ],
      Freeze: [await shown(() => h(library.Freeze, { frame: 3 }, h(frame))), '3 '],
      interpolate: [
        [
          interpolate(5, [0, 10], [0, 100]),
          interpolate(20, [0, 10], [0, 100]),
          interpolate(20, [0, 10, 15], [0, 100, 0], { extrapolateRight: 'clamp' }),
          interpolate(5, [0, 10], [0, 100], { easing: Easing.quad }),
        ],
        [50, 200, 0, 25],
      ],
      interpolateColors: [
        library.interpolateColors(0.5, [0, 1], ['red', '#0000ff80']),
        'rgba(128, 0, 128, 0.75)',
      ],
      random: [new Set(['a', 'a', 'b', 1, '1'].map(library.random)).size, 4],
      Sequence: [
        await shown(() => [
          h(library.Sequence, { key: 1, from: 4, layout: 'none' }, h(frame)),
          h(library.Sequence, { key: 2, from: 11 }, h(frame)),
        ]),
        '6 ',
      ],
      Series: [
        await shown(() =>
          h(
            Series,
            null,
            h(Series.Sequence, { durationInFrames: 8 }, h(frame)),
            h(Series.Sequence, second, h(frame)),
          ),
        ),
        '2 ',
      ],
      spring: [
        [
          spring({ frame: 0, fps: 30 }),
          spring({ frame: 60, fps: 30, config }).toFixed(2),
          spring({ frame: 20, fps: 30, config, durationInFrames: 20 }).toFixed(2),
          spring({ frame: 5, fps: 30, delay: 5, from: 10, to: 20 }),
          spring({ frame: 0, fps: 30, reverse: true }).toFixed(2),
        ],
        [0, '0.63', '1.00', 10, '1.00'],
      ],
      useCurrentFrame: [await shown(() => library.useCurrentFrame()), '10'],
      useVideoConfig: [await shown(() => Object.values(library.useVideoConfig()).join()), '200,100,10,20'],
    };
    return all;
  });
  for (const [name, [given, wanted]] of Object.entries(examples)) assert.deepEqual(given, wanted, name);
});
