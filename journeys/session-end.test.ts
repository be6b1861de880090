// The application when its user's session ends under it, as at a log-out or when a remote desktop breaks.
import { after, before, test } from 'node:test';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';

let setup: ApplicationSetup;
before(async () => {
  setup = await openApplicationSetup();
});
after(() => setup.close());

test('told to end, the application stores what was just written and asks nobody', async () => {
  const page = await setup.start();
  await page.locator('.canvas-empty button').click();
  await page.waitForSelector('textarea:focus');
  await page.keyboard.type('Last words');
  setup.tellToEnd();
  await setup.ended();
  const next = await setup.start();
  await next.waitForSelector('.canvas-node-type-text ::-p-text(Last words)');
  await setup.kill();
});

test('the application ends with its session, so the next one can open it', async () => {
  await setup.start();
  setup.endSession();
  await setup.ended();
});
