// A motion project that is composed of components: opened, previewed, changed by its controls, kept over a restart, filmed, and
// turned into layers. Its packages come from a registry, and a fetch that was cut off harms nothing.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ElementHandle, Page } from 'puppeteer-core';
import type { DrawingScene } from '../config/contracts/drawing/drawing-scene.ts';
import { controlStatePath } from '../config/contracts/motion/pro-controls.ts';
import type { MotionInstance, MotionProDocument } from '../config/contracts/motion/pro-document.ts';
import { packMotion, textBytes } from '../desktop/media/motion/test-motion-host.ts';
import { openTestRegistry, packageOf, pathOf } from '../desktop/media/motion/test-package-registry.ts';
import { LOOPBACK_CERTIFICATE } from '../stand-ins/https/loopback.ts';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { takeShot } from './page-actions.ts';
import { openedProject } from './stored-edit.ts';
import { until } from './until.ts';

let setup: ApplicationSetup;
let page: Page;
let registry: Awaited<ReturnType<typeof openTestRegistry>>;

before(async () => {
  registry = await openTestRegistry();
  setup = await openApplicationSetup();
  Object.assign(setup.environment, {
    FABRIO_PACKAGE_REGISTRY: registry.address,
    NODE_EXTRA_CA_CERTS: LOOPBACK_CERTIFICATE,
  });
  page = await setup.start();
  await page.waitForSelector('.canvas-view');
  await press('add-node-menu');
  await press('add.drawing-animation');
});
after(async () => {
  await shoot('end');
  await setup?.close();
  registry?.close();
});

const CARDS = `
import {
  basicTransformParameters, ControlPanel, defineComponent, defineComposition, EffectStack, field, Instance, Sequence,
} from '@zolvar/sdk';

const Card = defineComponent({
  id: 'card',
  parameters: {
    color: field.color({ default: '#ff0000' }),
    ...basicTransformParameters({
      animations: { x: { keyframes: [{ time: 0, value: 0 }, { time: 2, value: 200 }] } },
    }),
  },
  component: ({ color }: { color: string }) => <div style={{ width: 60, height: 24, margin: 4, background: color }} />,
});

const Root = defineComponent({
  id: 'root',
  parameters: {
    title: field.text({ default: 'Before', label: 'Title' }),
    size: field.number({
      default: 20, min: 1, max: 100, label: 'Size',
      defaultAnimation: { keyframes: [{ time: 0, value: 20 }, { time: 2, value: 40 }] },
    }),
    cards: field.componentList({
      component: Card,
      initialItems: [{ color: '#ff0000' }, { color: '#00aa00' }, { color: '#0000ff' }],
    }),
  },
  component({ title, size, cards }) {
    const [first, , last] = cards;
    return (
      <div style={{ width: 320, height: 180, background: '#ffffff' }}>
        <EffectStack width={320} height={50} effects={[{ type: 'blur', params: { radius: 1 } }]}>
          <h1 style={{ margin: 0, fontSize: size }}>{title}</h1>
        </EffectStack>
        {cards.map((card) => <Instance key={card.$instance} value={card} />)}
        <Sequence start={2}><ControlPanel id="ending" label="Ending">{() => <p>The end</p>}</ControlPanel></Sequence>
        <ControlPanel label="Cards">
          {({ field: slot, apply }) => (
            <>
              {slot('title')}
              {slot('size')}
              <button onClick={() => apply([
                { type: 'list', parameter: 'cards', operation: 'duplicate', instanceId: first.$instance },
                { type: 'stagger', start: 0, step: 0.5, instanceIds: cards.map((card) => card.$instance) },
                { type: 'time-remap/retime', instanceId: last.$instance, operation: 'speed', percent: 50 },
              ])}>Spread</button>
              <button onClick={() => apply([
                { type: 'edit', parameter: 'title', value: 'Lost' },
                { type: 'list', parameter: 'cards', operation: 'remove', instanceId: 'nobody' },
              ])}>Break</button>
            </>
          )}
        </ControlPanel>
      </div>
    );
  },
});
export default defineComposition({ width: 320, height: 180, fps: 10, duration: 3, component: Root });
`;

function pack(source: string, more: Record<string, unknown> = {}): Uint8Array {
  const config = { version: 3, runtimeVersion: 1, projectType: 'pro', entry: 'src/main.tsx' };
  const members = { 'work/zv.json': config, 'work/src/main.tsx': source, ...more };
  const bytes = Object.entries(members).map(([path, content]) => [
    path,
    textBytes(typeof content === 'string' ? content : JSON.stringify(content)),
  ]);
  return packMotion(Object.fromEntries(bytes), 'pro');
}

const action = (id: string) => `[data-action-ui-id="canvas.${id}"]`;
const press = (id: string) => page.locator(`${action(id)}:enabled`).click();
const shoot = (name: string) => takeShot(page, `composition-${name}`);
async function openPanel(): Promise<void> {
  await page.locator('.drawing-card-preview').click();
  await press('drawing.open');
  await press('drawing.panel-motion');
  await page.waitForSelector('.motion-script');
}
async function openPackage(archive: Uint8Array): Promise<void> {
  const path = join(setup.folder, 'project.vmg');
  writeFileSync(path, archive);
  const input = (await page.$(action('drawing.motion-open'))) as ElementHandle<HTMLInputElement>;
  await input.uploadFile(path);
  await page.waitForSelector(`${action('drawing.motion-layers')}:enabled`);
}

/** Shows the film of the project; answers its file. */
async function preview(): Promise<string> {
  const address = () =>
    page.$eval('.motion-preview video', (video) => (video as HTMLVideoElement).src).catch(() => '');
  const former = await address();
  await press('drawing.motion-preview');
  const shown = await until(
    async () => {
      const now = await address();
      return now !== former && now;
    },
    'the preview',
    said,
  );
  const film = await page.evaluate(async (address) => {
    const bytes = new Uint8Array(await (await fetch(address)).arrayBuffer());
    return (bytes as Uint8Array & { toBase64(): string }).toBase64();
  }, shown as string);
  const path = join(setup.folder, `preview-${performance.now()}.mp4`);
  writeFileSync(path, film, 'base64');
  return path;
}
const said = () => page.$$eval('.motion-panel > [role="alert"]', ([alert]) => alert?.textContent ?? '');

const frameAt = (film: string, time: number): Buffer =>
  execFileSync('ffmpeg', [
    ...['-v', 'error', '-ss', String(time), '-i', film, '-frames:v', '1'],
    ...['-pix_fmt', 'rgb24', '-f', 'rawvideo', '-'],
  ]);
const films = async () => (await openedProject(page)).document.nodes.filter(({ type }) => type === 'video');
async function filmed(): Promise<string> {
  const before = (await films()).length;
  await press('drawing.motion-film');
  const all = await until(
    async () => {
      const now = await films();
      return now.length > before && now;
    },
    'the film',
    said,
  );
  return String((all as Awaited<ReturnType<typeof films>>).at(-1)!.data.path);
}

const control = (name: string) => page.locator(`.pro-controls ::-p-aria([name="${name}"])`);
async function fill(name: string, text: string): Promise<void> {
  await control(name).click({ count: 3 });
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
  await page.waitForSelector('.pro-controls input:enabled');
}
/** What the project keeps of its composition, as its file shows it. */
async function written(): Promise<MotionProDocument> {
  await page.locator('.motion-panel > .ui-select').click();
  await page.locator('::-p-aria([name="document.json"][role="option"])').click();
  const text = await page.waitForSelector('.motion-script[aria-label="work/document.json"]');
  return JSON.parse(await text!.evaluate((area) => (area as HTMLTextAreaElement).value));
}
const rootOf = ({ instances, rootInstanceId }: MotionProDocument): MotionInstance =>
  instances[rootInstanceId]!;

test('a composition is previewed, changed by its controls, kept, and filmed as it was shown', async () => {
  await openPanel();
  await openPackage(pack(CARDS));
  const first = await preview();
  assert.ok(frameAt(first, 1).equals(frameAt(await filmed(), 1)), 'the film shows what the preview did');

  await page.$eval('.motion-preview video', (video) => {
    (video as HTMLVideoElement).pause();
    (video as HTMLVideoElement).currentTime = 1;
  });
  await press('drawing.motion-controls');
  await control('Title').click({ count: 3 });
  await page.keyboard.type('After');
  await page.keyboard.press('Enter');
  // Nobody waits for a control before writing on.
  await page.focus('.motion-script');
  await page.keyboard.type('// mine');
  await press('drawing.motion-controls');
  await page.waitForSelector('.pro-controls input:enabled');
  assert.match(await page.$eval('.motion-script', (area) => (area as HTMLTextAreaElement).value), /mine/);
  await shoot('controls');
  const titled = rootOf(await written());
  assert.deepEqual([titled.values.title, titled.tracks.title], ['After', undefined]);
  await preview();
  await page.$eval('.motion-preview video', (video) => {
    (video as HTMLVideoElement).pause();
    (video as HTMLVideoElement).currentTime = 1;
  });
  await page.waitForFunction(() => document.querySelector('video')?.seeking === false);
  await fill('Size', '10');
  const times = rootOf(await written()).tracks.size!.keyframes.map(({ time, value }) => [time, value]);
  assert.deepEqual(times, [
    [0, 20],
    [1, 10],
    [2, 40],
  ]);
  const changed = await preview();
  assert.ok(!frameAt(changed, 1).equals(frameAt(first, 1)));
  await page.$eval('.motion-preview video', (video) => {
    (video as HTMLVideoElement).pause();
    (video as HTMLVideoElement).currentTime = 2.5;
  });
  await page.waitForFunction(() => document.querySelector('video')?.seeking === false);
  await press('drawing.motion-controls');
  await page.locator('.pro-controls ::-p-text(The end)').wait();
  await press('drawing.motion-save');
  await page.waitForSelector('.motion-panel > [role="status"]');

  await setup.kill();
  page = await setup.start();
  await openPanel();
  assert.ok(frameAt(await filmed(), 1).equals(frameAt(changed, 1)), 'the change is in the film');
});

test('a button edits several cards at once; what fails changes nothing and says why', async () => {
  const before = await preview();
  await press('drawing.motion-controls');
  await control('Spread').click();
  await page.waitForFunction(() => !document.querySelector('.motion-preview'));
  await page.waitForSelector('.pro-controls input:enabled');
  const spread = await written();
  const cards = rootOf(spread).values.cards as { $instance: string }[];
  assert.deepEqual(
    cards.map(({ $instance }) => spread.instances[$instance]!.timing.start),
    [0, 0, 0.5, 1],
  );
  assert.ok(spread.instances[cards[3]!.$instance]!.timeRemap);
  assert.ok(!frameAt(await preview(), 2).equals(frameAt(before, 2)));
  await control('Break').click();
  await until(async () => /控件列表条目已不存在/.test(await said()), 'the reason', said);
  await shoot('refused');
  assert.deepEqual(await written(), spread);
});

test('values that an older package keeps apart move into its document, and the picture stays', async () => {
  const entry = { instance: 'root', definition: 'root', parameter: 'title', value: 'Older' };
  await openPackage(pack(CARDS, { [controlStatePath]: [entry] }));
  const before = await preview();
  await press('drawing.motion-save');
  await until(
    async () => (await page.$(`${action('drawing.motion-save')}:disabled`)) !== null,
    'saved',
    said,
  );
  assert.equal(rootOf(await written()).values.title, 'Older');
  assert.ok(frameAt(await preview(), 1).equals(frameAt(before, 1)));
});

test('packages that were being fetched when the application was killed arrive with the next preview', async () => {
  const tint = await packageOf('tint', '1.0.0', { 'index.js': "export const tint = '#00ff00';" });
  const { version, integrity } = tint;
  const dependencies = { tint: '^1.0.0' };
  const archive = pack(
    `import { defineComponent, defineComposition } from '@zolvar/sdk';
    import { tint } from 'tint';
    const Root = defineComponent({ id: 'root', component: () => <div style={{ height: 180, background: tint }} /> });
    export default defineComposition({ width: 320, height: 180, fps: 10, duration: 1, component: Root });`,
    {
      'work/package.json': { dependencies },
      'work/package-lock.json': {
        lockfileVersion: 3,
        packages: { '': { dependencies }, 'node_modules/tint': { version, integrity } },
      },
    },
  );
  let isAsked = false;
  registry.answers.set(pathOf(tint), (_request, response) => {
    response.write(tint.archive.subarray(0, 50));
    isAsked = true;
  });
  await openPackage(archive);
  await press('drawing.motion-save');
  await page.waitForSelector('.motion-panel > [role="status"]');
  await press('drawing.motion-preview');
  await until(() => isAsked, 'the question for the package', said);
  await setup.kill();
  registry.publish(tint);
  page = await setup.start();
  await openPanel();
  const [red, green] = frameAt(await preview(), 0.5);
  assert.ok(green! > 200 && red! < 60);
  const cache = join(setup.folder, 'profile', 'motion-package-cache');
  assert.equal(readdirSync(cache).length, 1);
});

test('a simple composition becomes layers; another names what can’t', async () => {
  const simple = (text: string) => `
    import { defineComponent, defineComposition } from '@zolvar/sdk';
    const Root = defineComponent({
      id: 'root',
      component: () => (
        <div style={{ backgroundColor: '#ffffff' }}>
          <h1 style={{ color: '#112233' }}>{${text}}</h1>
          <div style={{ width: 100, height: 50, backgroundColor: '#ff0000' }} />
        </div>
      ),
    });
    export default defineComposition({ width: 640, height: 360, fps: 10, duration: 1, component: Root });`;
  await openPackage(pack(simple('`a`')));
  await press('drawing.motion-layers');
  await until(async () => /TemplateLiteral/.test(await said()), 'the refusal', said);
  await preview();
  await openPackage(pack(simple("'Hello'")));
  await press('drawing.motion-layers');
  const layers = await until(async () => {
    const { nodes } = (await openedProject(page)).document;
    const drawn = nodes.find(({ data }) => data.drawingScene);
    const { layers } = drawn!.data.drawingScene as DrawingScene;
    return layers.length > 0 && layers;
  }, 'the layers');
  assert.deepEqual(
    (layers as DrawingScene['layers']).map(({ name, type }) => `${type} ${name}`),
    ['text Hello', 'rect div'],
  );
  await shoot('layers');
});
