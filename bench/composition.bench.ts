// A frame of many components of a motion composition, against React drawing as many plain elements; and the memory of shaders.
import { readFileSync } from 'node:fs';
import { launchRuntimePage } from '../motion-runtime/composition/test-runtime.ts';

const { page, close } = await launchRuntimePage();

const measure = (count: number) =>
  page.evaluate(async (count) => {
    // The function is sent to the browser as text and runs there, so it sees nothing of this
    // module: `count` comes in as an argument, and the helpers are defined inside.
    const { React, ReactDOM, ReactDOMClient, ...sdk } = window.runtime;
    const { createElement: h } = React;
    const FRAMES = 200;
    const items = Array.from({ length: count }, (_, index) => ({ label: `card ${index}` }));
    const stage = window.newStage();
    const plain = document.body.appendChild(document.createElement('div'));
    const root = ReactDOMClient.createRoot(plain);

    function drawPlain(time: number): void {
      const elements = items.map(({ label }, index) => {
        // The plain elements move 100 px each second, as far as the keyframes below take the
        // cards: 200 px in 2 seconds. Frame 50 is drawn at 0.5 s and stands at 50 px.
        const transform = `translate(${time * 100}px, 0px) rotate(0deg) scale(1)`;
        return h('p', { key: index, style: { transform, opacity: 1 } }, label);
      });
      // `flushSync` makes React commit before it returns, and reading the rectangle forces the
      // layout. Without both, the work would fall after the clock has stopped.
      ReactDOM.flushSync(() => root.render(h('div', null, elements)));
      plain.getBoundingClientRect();
    }

    const keyframes = [
      { time: 0, value: 0 },
      { time: 2, value: 200 },
    ];
    const card = sdk.defineComponent({
      id: 'card',
      parameters: {
        ...sdk.basicTransformParameters({ animations: { x: { keyframes } } }),
        label: sdk.field.text({ default: '' }),
      },
      component: ({ label }) => h('p', null, label),
    });
    // The default children are the same `items` that the plain side draws, so both show the same
    // labels in the same number.
    const component = sdk.defineContainerComponent({
      id: 'root',
      children: { component: card, default: items },
      component: ({ children }) => h('div', null, children),
    });
    const definition = { width: 1280, height: 720, fps: 30, duration: 10, component };
    const scene = await sdk.openComposition(definition, stage, (path) => path);

    const times = { plain: [] as number[], composed: [] as number[] };
    async function timed(into: number[], draw: () => unknown): Promise<void> {
      const started = performance.now();
      // The plain drawing returns nothing to wait for, but it passes through the same `await` as
      // the composed frame, so both carry that cost.
      await draw();
      into.push(performance.now() - started);
    }
    // Turn about, so that what else the machine does weighs on both.
    for (let frame = 0; frame < FRAMES; frame += 1) {
      await timed(times.plain, () => drawPlain(frame / 100));
      await timed(times.composed, () => scene.prepareFrame(frame / 100));
    }
    // Index 100 of the 200 sorted times is the upper of the two in the middle.
    const median = (values: number[]) => values.sort((one, other) => one - other)[FRAMES / 2]!;
    return { plain: median(times.plain), composed: median(times.composed) };
  }, count);

// The first run warms up the browser and its compiled code, and its result is dropped.
await measure(512);
const few = await measure(128);
const many = await measure(512);
const ratio = many.composed / many.plain;
console.log(`512 components: ${ratio.toFixed(2)} × as many plain elements (${many.composed.toFixed(1)} ms)`);
// A result near 4 means that the time grows in step with the number of components; well above 4 it
// would grow faster than they do.
console.log(`4 times as many components: ${(many.composed / few.composed).toFixed(2)} × the time`);

async function gpuMemory(): Promise<number> {
  // Only a session with the browser itself, not with the page, can ask for the list of processes.
  // The id found there is that of the system, so `/proc` can be read when the browser runs on the
  // same Linux machine.
  const session = await page.browser().target().createCDPSession();
  const { processInfo } = await session.send('SystemInfo.getProcessInfo');
  const { id } = processInfo.find(({ type }) => type === 'GPU')!;
  const status = readFileSync(`/proc/${id}/status`, 'utf8');
  // This is the memory resident at the moment, which can fall again, unlike a peak. It is in kB,
  // but only the ratio of two readings is printed.
  return Number(/VmRSS:\s+(\d+)/.exec(status)![1]);
}

/** Each frame reads a text anew, and draws it through two shaders. */
const drawShaders = (frames: number) =>
  page.evaluate(async (frames) => {
    const { React, openComposition, GpuCanvas, useTime } = window.runtime;
    const { createElement: h, useRef } = React;
    // The text starts right behind the backtick because `#version 300 es` has to be on the very
    // first line of a shader.
    const fragmentShader = `#version 300 es
      precision highp float;
      uniform sampler2D source;
      in vec2 vUv;
      out vec4 color;
      void main() { color = texture(source, vUv * 0.9); }`;
    // The passes form a chain: the first reads the text, the second reads what the first has
    // drawn, and the output is the second. Each frame thus goes through both.
    const graph = {
      passes: [
        { id: 'first', fragmentShader, textures: { source: { input: 'text' } } },
        { id: 'second', fragmentShader, textures: { source: { pass: 'first' } } },
      ],
      output: { pass: 'second' },
    };
    const component = () => {
      const text = useRef(null);
      // The heading shows the time, so its text changes with every frame. The same `ref` is handed
      // to the canvas as the input `text`, which the first pass names.
      return h(
        'div',
        null,
        h('h1', { ref: text, style: { width: 640, height: 360 } }, useTime()),
        h(GpuCanvas, { width: 640, height: 360, graph, inputs: { text } }),
      );
    };
    // 20 seconds at 30 frames make 600, so the 500 frames drawn below stay inside the composition.
    const definition = { width: 640, height: 720, fps: 30, duration: 20, component };
    const scene = await openComposition(definition, window.newStage(), (path) => path);
    for (let frame = 0; frame < frames; frame += 1) await scene.prepareFrame(frame / 30);
  }, frames);

// The first 50 frames bring the GPU process to its working size before the reading. The second
// call opens a composition of its own, and memory that is not given back shows as a ratio well
// above 1.
await drawShaders(50);
const before = await gpuMemory();
await drawShaders(500);
console.log(
  `memory of the GPU after 500 frames with shaders: ${((await gpuMemory()) / before).toFixed(2)} ×`,
);
await close();
