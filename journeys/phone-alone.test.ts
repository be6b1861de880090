// A phone whose computer runs no window of Fabrio: it follows the canvas, and hears why nothing is made.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import type { RemoteMobileStatus } from '../config/contracts/remote/remote-mobile-status.ts';
import { newNodeGeometry } from '../renderer/canvas-engine/edits/node-factory.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { isDraftKept } from './kept-draft.ts';
import { doorForPhones, openPhone, type Phone, pairingLink } from './phone-page.ts';
import { until } from './until.ts';

/**
 * The tests share one project and run in order: the second adds the node “words”, which the third
 * takes up again.
 */
let setup: BrowserSetup;
let phone: Phone;
before(async () => {
  // Set before the setup opens, so that what it starts can find them in its environment.
  Object.assign(process.env, await doorForPhones());
  [setup, phone] = await Promise.all([openBrowserSetup(), openPhone('en')]);
  // The first page makes the first project.
  await (await setup.open()).close();
});
after(async () => {
  await phone?.close();
  await setup?.close();
});

/**
 * Asks the server, not the phone, so it shows what was really saved; undefined while there is no
 * such node.
 */
const storedWords = async () => {
  const { document } = (await setup.request('/api/projects/default')) as ProjectSnapshot;
  return document.nodes.find(({ id }) => id === 'words')?.data.text;
};

test('what no window takes up is told after a while, and the phone goes on', async () => {
  const route = { source: 'cloud', providerId: 'openai-image', modelId: 'gpt-image-2' };
  const node = newNodeGeometry(
    'image',
    { x: 0, y: 0 },
    { prompt: 'A boat', mediaRoute: route },
    { id: 'boat' },
  );
  await setup.edit('/api/canvas/add-node', { node });
  const status = (await setup.request('/api/remote-mobile/open-pairing', {})) as RemoteMobileStatus;
  const page = await phone.open(pairingLink(status));
  await page.waitForSelector('.native-canvas-active[data-node-id="boat"]');
  // So far the boat is the only card added, so the first one found is meant.
  const { x, y, width } = await page.$eval('.native-canvas-active', (card) =>
    card.getBoundingClientRect().toJSON(),
  );
  await page.touchscreen.tap(x + width / 2, y + 8);
  // The refusal is caught inside the page, so that its plain message comes back as the value. Were
  // the action taken up, the comparison below would fail on whatever it answers.
  const error = await page.evaluate(() =>
    window.localBackend!.remoteDesktopNodeAction!({
      projectId: 'default',
      nodeId: 'boat',
      action: 'generate',
    }).catch(({ message }: Error) => message),
  );
  assert.equal(error, '桌面端尚未接收操作。请确认 Fabrio正在运行。');
  // A back gesture closes what is open, and leaves the page where it is.
  await page.waitForSelector('.mobile-node-sheet');
  await page.goBack();
  await page.waitForSelector('.mobile-node-sheet', { hidden: true });
  assert.match(page.url(), /mode=mobile/);
});

test('what was written without a connection is saved when its user says so, though the computer has changed it too', async () => {
  const data = { text: 'Dawn' };
  // 900 below the boat, which the first test has left on this canvas.
  const node = newNodeGeometry('text', { x: 0, y: 900 }, data, { id: 'words' });
  await setup.edit('/api/canvas/add-node', { node });
  const status = (await setup.request('/api/remote-mobile/open-pairing', {})) as RemoteMobileStatus;
  const page = await phone.open(pairingLink(status));
  await page.waitForSelector('.native-canvas-active[data-node-id="words"]');
  const { x, y, width } = await page.$eval('[data-node-id="words"].native-canvas-active', (card) =>
    card.getBoundingClientRect().toJSON(),
  );
  await page.touchscreen.tap(x + width / 2, y + 8);
  await page.waitForSelector('.mobile-text textarea');
  // The connection goes before the first key, so that no part of “Red ” can reach the server, and
  // the sign of trouble is awaited before the computer writes. By then both sides differ from
  // “Dawn”.
  await page.setOfflineMode(true);
  await page.type('.mobile-text textarea', 'Red ');
  await page.waitForSelector('.mobile-save-trouble');
  await setup.edit('/api/canvas/update-node', ({ nodes }) => {
    // The known data is handed back whole, so that only the text changes.
    const known = nodes.find(({ id }) => id === 'words')!.data;
    return { nodeId: 'words', patch: { data: { ...known, text: 'Dusk' } } };
  });
  await page.setOfflineMode(false);
  await page.locator('[data-action-ui-id="phone.save"] ::-p-text(Save what the phone has)').click();
  // Read from the field, since where “Red ” lands depends on the cursor.
  const written = await page.$eval('.mobile-text textarea', (field) => field.value);
  assert.match(written, /Red /);
  await until(async () => (await storedWords()) === written, 'the words of the phone');
  await page.waitForFunction(() => document.querySelector('.mobile-remote-shell [role="alert"]') === null);
  // “Dusk” must not have come into the field with the saving.
  assert.equal(await page.$eval('.mobile-text textarea', (field) => field.value), written);
});

test('what was written without a connection is there when the phone has ended the page in between', async () => {
  const status = (await setup.request('/api/remote-mobile/open-pairing', {})) as RemoteMobileStatus;
  // Called twice with the same pairing: before the page is closed and after.
  const takeUp = async () => {
    const page = await phone.open(pairingLink(status));
    await page.waitForSelector('.native-canvas-active[data-node-id="words"]');
    const { x, y, width } = await page.$eval('[data-node-id="words"].native-canvas-active', (card) =>
      card.getBoundingClientRect().toJSON(),
    );
    await page.touchscreen.tap(x + width / 2, y + 8);
    await page.waitForSelector('.mobile-text textarea');
    return page;
  };
  const page = await takeUp();
  await page.setOfflineMode(true);
  await page.type('.mobile-text textarea', 'Golden ');
  await page.waitForSelector('.mobile-save-trouble');
  const written = await page.$eval('.mobile-text textarea', (field) => field.value);
  // Closing at once could outrun the keeping of the draft, and then the next page would have
  // nothing to take up.
  await isDraftKept(page, written);
  await page.close();
  const next = await takeUp();
  await next.waitForFunction(
    (text) => document.querySelector<HTMLTextAreaElement>('.mobile-text textarea')?.value === text,
    {},
    written,
  );
  // Nobody presses the save button here: the next page, which was not set offline, sends the kept
  // words on its own.
  await until(async () => (await storedWords()) === written, 'the words of the page before');

  // Each write is a step that undo takes back, and a version of the text.
  const revision = async () => ((await setup.request('/api/projects/default')) as ProjectSnapshot).revision;
  const before = await revision();
  // 34 characters at 40 ms each take about 1.4 seconds. A write for each key would raise the
  // revision by 34, while the test allows 2.
  await next.type('.mobile-text textarea', 'and the sea lies still beneath it ', { delay: 40 });
  const whole = await next.$eval('.mobile-text textarea', (field) => field.value);
  await until(async () => (await storedWords()) === whole, 'the rest of the words');
  const steps = (await revision()) - before;
  assert.ok(steps <= 2, `${steps} steps`);

  // Who goes to another canvas in the middle of a word has written it all the same.
  await setup.request('/api/projects/default/canvases', { canvasId: 'second', displayName: 'B' });
  await next.type('.mobile-text textarea', 'Now. ');
  // The switch follows the last key at once, and the field is read in the same call, as it may be
  // gone afterwards.
  const last = await next.evaluate(() => {
    const { value } = document.querySelector<HTMLTextAreaElement>('.mobile-text textarea')!;
    window.dispatchEvent(new CustomEvent('quillion:canvas-open', { detail: { canvasId: 'second' } }));
    return value;
  });
  await next.waitForSelector('.mobile-place ::-p-text(B)');
  // Asked once, without until: by the time the other canvas shows, the words have to be stored.
  assert.equal(await storedWords(), last);
});
