// A service of tools that asks for a key is added by somebody who knows no environment variables.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { after, before, test } from 'node:test';
import type { ApplicationSetup } from './application-setup.ts';
import { openCatalogPage } from './catalog-pages.ts';
import { openCloudSetup } from './cloud-setup.ts';
import { action, takeShot } from './page-actions.ts';

/**
 * Resolved from the folder of this test, so the working directory doesn't matter.
 */
const SERVER = join(import.meta.dirname, '../stand-ins/tools/tool-server.ts');
const KEY = 'sk-of-the-tools';

let setup: ApplicationSetup;
before(async () => {
  setup = await openCloudSetup();
});
// setup is still undefined if opening it failed, hence the question mark.
after(() => setup?.close());

test('the key of a service is typed in, kept safe, and still there after a restart', async (t) => {
  // Standard output is piped because the port is read from it, while errors go straight to the
  // output of the test.
  const tools = spawn(process.execPath, [SERVER, 'http', KEY], { stdio: ['ignore', 'pipe', 'inherit'] });
  t.after(() => tools.kill());
  // once gives the arguments of the event as an array, and the first line is the port. Waiting for
  // it also means that the server has come up before its address is typed in.
  const [port] = await once(createInterface({ input: tools.stdout }), 'line');

  const page = await setup.start();
  const press = (id: string) => page.locator(action(id)).click();
  const fill = (id: string, text: string) => page.locator(action(id)).fill(text);
  await openCatalogPage(page, 'skills');
  await press('catalog.market.connectors');
  await press('catalog.connector.add');
  await fill('catalog.connector.id', 'notes');
  await page.locator(`.ui-dialog ${action('settings.settings-select.click')}`).click();
  await page.locator('[role="listbox"] ::-p-text(http)').click();
  await fill('catalog.connector.url', `http://127.0.0.1:${port}/`);
  // A wrong key comes first: the dialog must stay open and speak of address and key.
  await fill('catalog.connector.key', 'a wrong one');
  await press('catalog.connector.dialog.commit');
  await page.locator('.ui-dialog ::-p-text(请检查它的地址和密钥)').wait();
  // As people do: a field that is emptied from outside takes its old text back when the dialog is drawn anew.
  await page.locator(action('catalog.connector.key')).click({ count: 3 });
  await page.keyboard.type(KEY);
  await takeShot(page, 'connector-key');
  await press('catalog.connector.dialog.commit');
  await page.locator(action('catalog.connector.card-notes')).wait();
  const files = readdirSync(setup.folder, { recursive: true, encoding: 'utf8' });
  // Matches connectors.json and connector-credentials.json at any depth. The count of two keeps
  // the loop below from passing over an empty list.
  const kept = files.filter((file) => /connector(?:s|-credentials)\.json$/.test(file));
  assert.equal(kept.length, 2);
  for (const file of kept) {
    const text = readFileSync(join(setup.folder, file), 'utf8');
    // Each file must name the service, which shows that it is the right one, and hold no plain
    // copy of the key.
    assert.ok(text.includes('notes') && !text.includes(KEY), file);
  }

  // The new start has only what was stored to go by. The tool server runs on meanwhile, so the
  // port in the stored address still holds.
  await setup.kill();
  const later = await setup.start();
  const answer = await later.evaluate(() =>
    window.localBackend!.connectorInvoke!({
      connectorId: 'notes',
      method: 'echo',
      arguments: { text: 'heard' },
    }),
  );
  assert.match(JSON.stringify(answer), /heard/);
});
