/*
 * Drives the controls of a small composition in a browser page and checks the answers and the
 * documents that come back. `prepare` sets up the page with two components and `window.ask`;
 * outside the page, `ask` sends one request and `run` presses the button that applies a batch.
 * Each request opens its own scene, so state passes from step to step only in the document that a
 * test hands on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  ProControlNode,
  ProControlRequest,
  ProControlsResult,
} from '../../../config/contracts/motion/pro-controls.ts';
import { validateProControlsResult } from '../../../config/contracts/motion/pro-controls.ts';
import type { MotionProDocument } from '../../../config/contracts/motion/pro-document.ts';
import { openRuntimePage } from '../test-runtime.ts';
import type { PanelControls } from './control-panel.ts';

/**
 * Shared by the code in the page and the functions that are evaluated there.
 */
declare global {
  interface Window {
    /** What the next press of "run" sends. */
    batch: object[];
    ask(request: ProControlRequest, document?: MotionProDocument): Promise<ProControlsResult>;
  }
}

/**
 * Takes what it needs from `window.runtime`; of this module's imports it uses only types.
 */
function prepare(): void {
  const { React, defineComponent, field, ControlPanel, ControlGroup, Instance, openComposition } =
    window.runtime;
  // Loosens the types, so that components of the runtime and plain tags can be drawn alike.
  const h = React.createElement as (type: unknown, props?: unknown, ...more: unknown[]) => React.ReactElement;
  // Has a parameter for each sort of command. `size` starts with two keyframes, at 0 and 1, so
  // edits to it touch a track, while `title` stands still and `own` is there for the sequence to
  // write to.
  const card = defineComponent({
    id: 'card',
    parameters: {
      title: field.text({ default: 'card', label: 'Title' }),
      size: field.number({
        default: 1,
        min: 0,
        max: 100,
        defaultAnimation: {
          keyframes: [
            { time: 0, value: 1 },
            { time: 1, value: 3, easing: 'hold' },
          ],
        },
      }),
      own: field.number({ default: 0 }),
      box: field.geometry({ default: window.runtime.geometryValue({ x: 20, width: 40 }) }),
      looks: field.effects({ default: [] }),
      rows: field.table({
        default: [],
        identity: 'name',
        columns: { name: field.text({}), count: field.number({ default: 0 }) },
      }),
      side: field.select({ default: 1, options: [{ value: 1, label: 'Left' }, { value: 2 }] }),
    },
    component: ({ title }) => h('p', null, title),
  });
  // Starts with two cards, known as `root/cards/0` and `root/cards/1`. The limit of 4 leaves room
  // for exactly two more, which the test of the list uses up.
  const root = defineComponent({
    id: 'root',
    parameters: {
      progress: field.number({ default: 0 }),
      cards: field.componentList({
        component: card,
        label: 'Card',
        initialItems: [{ title: 'one' }, { title: 'two' }],
        presets: { big: { values: { title: 'big', size: 50 } } },
        maxItems: 4,
      }),
    },
    // Order matters here, as buttons are pressed by number: "Size…" is 0, "run" is 1 and the
    // disabled one is 2. The hidden "never" must not turn up in the form.
    component: ({ cards }) =>
      h(
        'div',
        null,
        cards.map((value: { $instance: string }) => h(Instance, { key: value.$instance, value })),
        h(ControlPanel, { id: 'main', label: 'Cards' }, ({ field: slot, apply, open }: PanelControls) => [
          h('h3', { key: 1 }, ' All ', h('span', { hidden: true }, 'never')),
          h(
            ControlGroup,
            {
              key: 2,
              label: 'First',
              open: true,
              onOpenPro: open,
              proTargets: [{ reference: cards[0], parameter: 'size', label: 'Size…' }],
            },
            h(
              'div',
              null,
              ['title', 'size', 'side', 'rows'].map((parameter) => slot({ reference: cards[0], parameter })),
            ),
          ),
          h('button', { key: 3, 'aria-label': 'run', onClick: () => apply(window.batch) }, '▶'),
          h('button', { key: 4, disabled: true }),
        ]),
      ),
  });
  // A new stage and scene for every request. The frame of 200 by 100 is what the percentages in
  // the geometry case are reckoned from.
  window.ask = async (request, document) => {
    const stage = window.newStage();
    const size = { width: 200, height: 100, fps: 10, duration: 8 };
    const scene = await openComposition({ ...size, component: root }, stage, (path) => path, [], document);
    const answer = await scene.controls(request);
    // Draws a frame after the answer, to see that the panel has left the stage again.
    await scene.prepareFrame(0);
    if (stage.querySelector('button')) throw new Error('controls are seen in the film');
    return answer;
  };
}

/**
 * One page serves all the tests of this file.
 */
const held = openRuntimePage({ prepare });

/**
 * Every answer also goes through the contract's own check, so a wrong shape fails whichever test
 * asked.
 */
async function ask(request: ProControlRequest, document?: MotionProDocument): Promise<ProControlsResult> {
  const answer = await held.page.evaluate((...args) => window.ask(...args), request, document);
  return validateProControlsResult(answer);
}

/** Presses "run" with these commands; answers the document. */
async function run(batch: object[], document?: MotionProDocument, time = 0): Promise<MotionProDocument> {
  // The batch has to be in the page before the press, because the button reads `window.batch` when
  // it is clicked.
  await held.page.evaluate((batch) => {
    window.batch = batch;
  }, batch);
  // Button 1 is "run", since "Size…" is drawn before it. A refused batch rejects here, which the
  // tests of failures wait for.
  return (await ask({ type: 'press', control: 'root:main', button: 1, time }, document)).document!;
}

/**
 * Shortens the form to plain text that can be compared: a group becomes an object by its label,
 * and a disabled button ends in "off".
 */
const written = (nodes: readonly ProControlNode[]): unknown =>
  nodes.map((node) => {
    if (node.type === 'group') return { [node.label]: written(node.children), open: node.open };
    if (node.type === 'field') return `${node.field.label}: ${node.field.kind} ${node.field.value}`;
    return node.type === 'button' ? `[${node.label}]${node.disabled ? ' off' : ''}` : node.label;
  });

/**
 * Made of the parent's id, the parameter and the place in the initial list.
 */
const FIRST = 'root/cards/0';

// Each change is sent with the document of the one before, so the last one holds all three.
test('a panel is read as a form, and an edit is kept in the document', async () => {
  const { panels, changed, document } = await ask({ type: 'inspect' });
  assert.deepEqual([changed, document, panels.length, panels[0]!.label], [false, undefined, 1, 'Cards']);
  // In the order of the slots. `side` shows its option 1 and `rows`, having no simple field, shows
  // JSON.
  const fields = ['Title: text one', 'size: number 1', 'side: select 1', 'rows: json []'];
  assert.deepEqual(written(panels[0]!.children), [
    'All',
    { First: [...fields, '[Size…]'], open: true },
    '[run]',
    '[执行] off',
  ]);

  // The card starts at 0 here, so 0.5 in the composition is also 0.5 in the card.
  const change = { type: 'change', control: 'root:main', time: 0.5 } as const;
  const titled = await ask({ ...change, field: 0, value: 'new' });
  const { values, tracks } = titled.document!.instances[FIRST]!;
  assert.equal(values.title, 'new');
  assert.equal(tracks.title, undefined, 'what stands still gets no keyframe');
  assert.match(JSON.stringify(titled.panels), /"new"/);
  // `size` has keyframes already, so the new value becomes a keyframe at 0.5, between those at 0
  // and 1, and leaves both as they were.
  const sized = await ask({ ...change, field: 1, value: 7 }, titled.document);
  const { keyframes } = sized.document!.instances[FIRST]!.tracks.size!;
  assert.deepEqual(
    keyframes.map(({ time, value }) => [time, value]),
    [
      [0, 1],
      [0.5, 7],
      [1, 3],
    ],
  );
  // The title of the first change is still there, and two changes have brought the revision to 2.
  assert.deepEqual([sized.document!.instances[FIRST]!.values.title, sized.document!.revision], ['new', 2]);
  // The form sends text; the document must hold the option's number.
  const sided = await ask({ ...change, field: 2, value: '2' }, sized.document);
  assert.equal(sided.document!.instances[FIRST]!.values.side, 2);

  // This button only points to a parameter: the answer has a focus, and the document is unchanged.
  const opened = await ask({ type: 'press', control: 'root:main', button: 0 });
  assert.deepEqual([opened.focus, opened.changed], [{ instance: FIRST, parameter: 'size' }, false]);
  // 101 is one above the `max` of `size`.
  await assert.rejects(ask({ ...change, field: 1, value: 101 }), /控件参数值无效 size/);
  // The panel has four fields, 0 to 3.
  await assert.rejects(ask({ ...change, field: 9, value: 1 }), /控件字段已不存在/);
});

test('a button copies a card, staggers the list and slows a card down; a wrong command changes nothing', async () => {
  // The copy goes right behind its original, and the new card to the front because of its `index`
  // of 0. That makes the order big, first, copy, second.
  const copied = await run([
    { type: 'list', parameter: 'cards', operation: 'duplicate', instanceId: FIRST },
    { type: 'list', parameter: 'cards', operation: 'add', preset: 'big', index: 0 },
  ]);
  const ids = (document: MotionProDocument) =>
    (document.instances.root!.values.cards as { $instance: string }[]).map(({ $instance }) => $instance);
  // Cards that were there before keep their ids when others are put between them.
  const [big, first, copy, second] = ids(copied) as [string, string, string, string];
  assert.deepEqual([first, second], [FIRST, 'root/cards/1']);
  assert.deepEqual(
    [big, copy].map((id) => copied.instances[id]!.values.title),
    ['big', 'one'],
  );
  // The commands build on each other. The stagger starts the cards at 1, 1.5 and 2; an end at 3.5
  // then gives the copy a duration of 3.5 − 1.5 = 2. At half speed those 2 seconds show 1 second
  // of the card, hence the remap from 0 to 1 over 0 to 2.
  const slowed = await run(
    [
      { type: 'stagger', start: 1, step: 0.5, instanceIds: [first, copy, second] },
      { type: 'timing', instanceId: copy, edge: 'end', time: 3.5 },
      { type: 'time-remap/retime', instanceId: copy, operation: 'speed', percent: 50 },
    ],
    copied,
  );
  assert.deepEqual(
    [first, copy, second].map((id) => slowed.instances[id]!.timing),
    [{ start: 1 }, { start: 1.5, duration: 2 }, { start: 2 }],
  );
  assert.deepEqual(
    slowed.instances[copy]!.timeRemap!.keyframes.map(({ time, value }) => [time, value]),
    [
      [0, 0],
      [2, 1],
    ],
  );
  // Removing takes the card out of the list and its instance out of the document.
  const removed = await run(
    [{ type: 'list', parameter: 'cards', operation: 'remove', instanceId: copy }],
    slowed,
  );
  assert.deepEqual([ids(removed).length, removed.instances[copy]], [3, undefined]);
  // The first command is valid and the second isn't, so the batch fails only after something has
  // been edited.
  const wrong = [
    { type: 'edit', instanceId: first, parameter: 'title', value: 'lost' },
    { type: 'list', parameter: 'cards', operation: 'remove', instanceId: 'nobody' },
  ];
  await assert.rejects(run(wrong, copied), /控件列表条目已不存在/);
  // `copied` holds four cards, which is the limit, so a fifth is refused.
  const duplicate = { type: 'list', parameter: 'cards', operation: 'duplicate', instanceId: first };
  await assert.rejects(run([duplicate], copied), /控件列表条目数量超出范围/);
  // One more than a batch may hold. The message is that of the batch, as its length is checked
  // before any command runs.
  await assert.rejects(run(Array(129).fill(duplicate)), /控件命令需要一个有效的批次/);
});

test('each command leaves the keyframes and values that it should', async () => {
  const card = { instanceId: FIRST };
  const size = { ...card, parameter: 'size' };
  // Only times and values, in the card's own time; undefined when the parameter has no track.
  const track = (document: MotionProDocument, name = 'size') =>
    document.instances[FIRST]!.tracks[name]?.keyframes.map(({ time, value }) => [time, value]);
  // Starts the card at 1, so that project time and card time differ: 2 in the project is 1 in the
  // card. A command that mixed them up would miss its keyframe.
  const before = await run([{ type: 'timing', ...card, timing: { start: 1 } }]);
  // The second keyframe, at 1 in the card with the value 3 and the easing "hold".
  const keyframe = before.instances[FIRST]!.tracks.size!.keyframes[1]!;
  const key = { ...size, keyframeId: keyframe.id };
  const selection = { type: 'keyframes/selection', keys: [key] };
  // Each case has a name, a batch, what to read and what to expect. Times given without a
  // `timeSpace` are the project's. Moving by 2 takes the keyframe from 1 to 3. Scaling by 3 about
  // project time 1, which is 0 in the card, also gives 3. Pasting at 5 with an offset of 1 means 6
  // in the project and 5 in the card. The sequence takes 4 samples a second from 0 to 1, so five
  // keyframes; with two cards in turn, the first is done halfway.
  const cases: [string, object[], (document: MotionProDocument) => unknown, unknown][] = [
    [
      'a keyframe set where one stands keeps its easing',
      [{ type: 'keyframe/set', ...size, value: 9, time: 2 }],
      ({ instances }) => instances[FIRST]!.tracks.size!.keyframes[1],
      { ...keyframe, value: 9 },
    ],
    [
      'a track without keyframes is gone',
      [
        { type: 'keyframe/remove', ...size, time: 1 },
        { type: 'keyframe/remove', ...key },
      ],
      track,
      undefined,
    ],
    [
      'moved',
      [{ ...selection, operation: 'move', delta: 2 }],
      track,
      [
        [0, 1],
        [3, 3],
      ],
    ],
    [
      'scaled about a time of the project',
      [{ ...selection, operation: 'scale', anchor: 1, factor: 3 }],
      track,
      [
        [0, 1],
        [3, 3],
      ],
    ],
    [
      'copied',
      [{ ...selection, operation: 'copy', delta: 1 }],
      track,
      [
        [0, 1],
        [1, 3],
        [2, 3],
      ],
    ],
    [
      'pasted',
      [
        {
          type: 'keyframes/selection',
          operation: 'paste',
          time: 5,
          keyframes: [{ ...size, offset: 1, value: 4 }],
        },
      ],
      track,
      [
        [0, 1],
        [1, 3],
        [5, 4],
      ],
    ],
    [
      'reset',
      [
        { type: 'edit', ...size, value: 8, time: 4 },
        { type: 'reset', parameters: [size], timings: [FIRST] },
      ],
      (document) => [track(document), document.instances[FIRST]!.timing],
      [
        [
          [0, 1],
          [1, 3],
        ],
        { start: 0 },
      ],
    ],
    [
      'a box in other units keeps its place',
      [{ type: 'geometry', ...card, parameter: 'box', operation: 'unit', unit: 'composition-percent' }],
      ({ instances }) => {
        // Of a width of 200, an `x` of 20 is 10 percent and a `width` of 40 is 20 percent.
        const { x, width, height } = instances[FIRST]!.values.box as Record<string, number>;
        return [x, width, height];
      },
      [10, 20, 100],
    ],
    [
      'a pasted table keeps the rows it knows',
      [
        { type: 'table', ...card, parameter: 'rows', rows: [{ name: 'a', count: 1 }] },
        { type: 'table', ...card, parameter: 'rows', text: 'name,count\r\nb,2\r\na,"3"\r\n' },
      ],
      ({ instances }) => (instances[FIRST]!.values.rows as { values: object }[]).map(({ values }) => values),
      [
        { name: 'b', count: 2 },
        { name: 'a', count: 3 },
      ],
    ],
    [
      'a list that moves one after another',
      [
        {
          type: 'sequence',
          instanceId: 'root',
          parameter: 'cards',
          progress: 'progress',
          itemProgress: 'own',
          start: 0,
          end: 1,
          sampleRate: 4,
          timing: { stagger: 1 },
        },
      ],
      (document) => track(document, 'own'),
      [
        [0, 0],
        [0.25, 0.5],
        [0.5, 1],
        [0.75, 1],
        [1, 1],
      ],
    ],
  ];
  // Every case starts from `before` and not from the result of the last one, so their order
  // doesn't matter.
  for (const [name, batch, read, expected] of cases) {
    assert.deepEqual(read(await run(batch, before)), expected, name);
  }
});

test('an effect has keyframes of its own', async () => {
  const looks = { type: 'effects', instanceId: FIRST, parameter: 'looks' };
  // Asks for an intensity of 3, which the document keeps as 1.
  const added = await run([{ ...looks, operation: 'add', effect: { type: 'blur', intensity: 3 } }]);
  const effectsOf = ({ instances }: MotionProDocument) =>
    instances[FIRST]!.values.looks as { id: string; intensity: number; tracks: Record<string, unknown> }[];
  const { id: effectId, intensity } = effectsOf(added)[0]!;
  assert.equal(intensity, 1);
  // An effect is addressed by its id and the name of its member, within the parameter that holds
  // the list.
  const strength = { ...looks, effectId, name: 'intensity' };
  // The first `set` finds no keyframes and changes the plain value. The keyframe at 0 then starts
  // a track, so the second `set` adds a keyframe at 2 and leaves the plain value at 0.5. The copy
  // is made last, to take the whole track along.
  const moving = await run(
    [
      { ...strength, operation: 'set', value: 0.5 },
      { ...strength, operation: 'keyframe-set', time: 0 },
      { ...strength, operation: 'set', value: 0, time: 2 },
      { ...looks, operation: 'duplicate', effectId },
    ],
    added,
  );
  const [first, second] = effectsOf(moving);
  // The copy needs an id of its own, or commands couldn't tell the two apart.
  assert.notEqual(first!.id, second!.id);
  assert.deepEqual([first!.intensity, first!.tracks], [0.5, second!.tracks]);
  assert.equal((first!.tracks.intensity as { keyframes: unknown[] }).keyframes.length, 2);
  // A type that isn't a known preset is refused, and the message names it.
  await assert.rejects(run([{ ...looks, operation: 'add', effect: { type: 'magic' } }]), /magic/);
});
