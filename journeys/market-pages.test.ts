// Skills, plug-ins, connectors and workflows have their pages, used as a person would.
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { ElementHandle, Page } from 'puppeteer-core';
import type { SkillPackage } from '../config/contracts/agents/skill-catalog.ts';
import { createHttpsServer, LOOPBACK_CERTIFICATE } from '../stand-ins/https/loopback.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { looksRight, openCatalogPage } from './catalog-pages.ts';
import { action } from './page-actions.ts';
import { until } from './until.ts';

/**
 * Drives the catalogue pages in a browser by test id and by visible text, and checks the results
 * on the page and, in places, through the HTTP API. One setup is opened before the first test and
 * shared by all of them, so skills, plug-ins and connectors left by one test are still there for
 * the next. The tests open and close a page of their own, apart from the last two, which hand the
 * setup to `looksRight`. Waiting for a text doubles as the assertion: if it doesn't appear, the
 * wait times out and the test fails.
 */
let setup: BrowserSetup;
before(async () => {
  // Node reads this variable only when a process starts, so it affects processes launched later
  // with this environment, not the one running the tests. It therefore has to be set before the
  // setup is opened.
  process.env.NODE_EXTRA_CA_CERTS = LOOPBACK_CERTIFICATE;
  setup = await openBrowserSetup();
});
// If opening failed, `setup` is still undefined, and closing it without the check would add a
// second error to the first.
after(() => setup?.close());

const SERVER = join(import.meta.dirname, '../stand-ins/tools/tool-server.ts');
/**
 * Parsed as HTML, this would fail to load an image and set the page's title to "1". Tests use it
 * as a name or description and later compare the title, so it has to be rendered as plain text.
 */
const HOSTILE = '<img src=x onerror="document.title=1">';
const press = (page: Page, id: string) => page.locator(action(id)).click();
const fill = (page: Page, id: string, text: string) => page.locator(action(id)).fill(text);
const said = (page: Page, text: string) => page.locator(`.catalog-page ::-p-text(${text})`).wait();
const saidInDialog = (page: Page, text: string) => page.locator(`.ui-dialog ::-p-text(${text})`).wait();
const base64 = (text: string | Uint8Array) => Buffer.from(text).toString('base64');
/**
 * Writes the file next to the projects folder, not in it, and gives it straight to the input
 * without a file dialog. The input is looked up once without waiting, so the field must already be
 * on the page.
 */
async function chooseFile(page: Page, field: string, name: string, content: string): Promise<void> {
  const path = join(setup.projectsRoot, '..', name);
  writeFileSync(path, content);
  const input = (await page.$(`[data-testid="${field}"] input`)) as ElementHandle<HTMLInputElement>;
  await input.uploadFile(path);
}

test('a skill leaves and comes back byte for byte; what is broken takes the place of nothing', async () => {
  // The bytes run from 0 to 255 and then from 0 to 43. Many of them aren't valid UTF-8, so
  // treating the picture as text anywhere on the way would change its hash.
  const picture = Uint8Array.from({ length: 300 }, (_, index) => index % 256);
  const manifest = `---\nname: cuts\ndescription: ${HOSTILE}\n---\nHow to cut.`;
  const skill: SkillPackage = {
    name: 'cuts',
    files: [
      { path: 'SKILL.md', dataBase64: base64(manifest) },
      { path: 'cover.png', dataBase64: base64(picture) },
    ],
  };
  await setup.request('/api/skills/import', skill);
  const digest = async () =>
    ((await setup.request('/api/skills/cuts/file-content?path=cover.png')) as { sha256: string }).sha256;
  assert.equal(await digest(), createHash('sha256').update(picture).digest('hex'));

  const page = await setup.open();
  await openCatalogPage(page, 'skills');
  // Keeps the text of an exported JSON blob in `window.exported`, so no downloaded file has to be
  // found. It must be in place before the export is pressed. The real function is still called, so
  // the export goes on as usual.
  await page.evaluate(() => {
    const create = URL.createObjectURL;
    URL.createObjectURL = (blob) => {
      if (blob instanceof Blob && blob.type === 'application/json')
        void blob.text().then((text) => Object.assign(window, { exported: text }));
      return create(blob);
    };
  });
  await page.locator('[data-skill-name="cuts"]').click();
  await press(page, 'catalog.skill.export');
  await saidInDialog(page, '已导出 cuts.fbo-skill.json');
  // Reading a blob is asynchronous, so the text can arrive after the dialog's message and has to
  // be polled for.
  const exported = await until(
    () => page.evaluate(() => (window as unknown as { exported: string }).exported),
    'the package',
  );
  await press(page, 'catalog.skill.remove');
  // The card must be gone first; otherwise the later wait for it would succeed without any import.
  await page.waitForFunction(() => !document.querySelector('[data-skill-name="cuts"]'));
  const agree = () => page.locator('[role="alertdialog"] button ::-p-text(导入)').click();
  await chooseFile(page, 'skill-file', 'cuts.fbo-skill.json', exported);
  await page.waitForSelector('[role="alertdialog"] ::-p-text(How to cut.)');
  await agree();
  await page.waitForSelector('[data-skill-name="cuts"]');
  assert.equal(await digest(), createHash('sha256').update(picture).digest('hex'));

  // Has the name of the installed skill but no SKILL.md, so accepting it would replace a good
  // skill with an incomplete one.
  const broken = { name: 'cuts', files: [{ path: 'notes.md', dataBase64: '' }] };
  await chooseFile(page, 'skill-file', 'broken.json', JSON.stringify(broken));
  await agree();
  // Both orders are accepted: the page may ask about overwriting first and refuse afterwards, or
  // refuse at once. The promise that loses may still reject later, but `Promise.race` has already
  // attached a handler to it.
  const isAsked = page.waitForSelector(action('catalog.skill.overwrite')).then(() => true);
  const isRefused = said(page, 'Skill 包不完整或超过大小限制。').then(() => false);
  if (await Promise.race([isAsked, isRefused])) {
    await press(page, 'catalog.skill.overwrite');
    await saidInDialog(page, 'Skill 包不完整或超过大小限制。');
  }
  // The old picture still has its hash, so the refused package has replaced nothing.
  assert.equal(await digest(), createHash('sha256').update(picture).digest('hex'));
  assert.notEqual(await page.title(), '1');
  await page.close();
});

test('who has put a skill into the folder himself sees that it is off, reads it, and switches it on', async () => {
  const folder = join(setup.projectsRoot, '../skills/found');
  mkdirSync(folder, { recursive: true });
  // Written straight to disk, past the import, so the skill's first appearance in the list is as
  // one that is switched off.
  writeFileSync(join(folder, 'SKILL.md'), '---\nname: found\ndescription: Finds\n---\nLook twice.');
  const page = await setup.open();
  await openCatalogPage(page, 'skills');
  const isOff = '[data-skill-name="found"] ::-p-text(已停用)';
  await page.locator(isOff).click();
  await page.locator('.ui-dialog button ::-p-text(启用)').click();
  await page.waitForSelector('[role="alertdialog"] ::-p-text(Look twice.)');
  await page.locator('[role="alertdialog"] button ::-p-text(启用)').click();
  // Searches the whole page, not just this card. Another skill that is switched off would keep
  // this waiting until it times out.
  await page.waitForFunction(() => !document.body.textContent.includes('已停用'));
  await page.close();
});

test('of two markets one fails, and the other can be used', async (context) => {
  // Read at each request, so the second market can start failing in the middle of the test while
  // the server keeps running.
  let isDown = false;
  const text = JSON.stringify({
    name: 'sing',
    files: [{ path: 'SKILL.md', dataBase64: base64('---\nname: sing\n---\nSing.') }],
  });
  // Taken over the exact string served at `/sing`. Serialising the package again with other
  // spacing would no longer match the hash in the listing.
  const sha256 = createHash('sha256').update(text).digest('hex');
  const markets = createHttpsServer((request, response) => {
    if (request.url === '/sing') return response.end(text);
    if (isDown && request.url === '/second') return response.writeHead(500).end();
    // The port isn't known when this handler is written, so the package's address is built from
    // the host that the request names.
    const packageUrl = `https://${request.headers.host}/sing`;
    const skills = [{ name: 'sing', version: '1.0', summary: 'Sings', packageUrl, sha256 }];
    return response.end(JSON.stringify(request.url === '/first' ? skills : []));
  });
  // Port 0 lets the system choose a free one; `address()` can tell which only once the server is
  // listening.
  markets.listen(0, '127.0.0.1');
  await once(markets, 'listening');
  context.after(() => markets.close());
  const page = await setup.open();
  await openCatalogPage(page, 'skills');
  for (const [index, name] of ['first', 'second'].entries()) {
    if (index > 0) await press(page, 'catalog.skill.market-sources');
    const { port } = markets.address() as AddressInfo;
    await fill(page, 'catalog.skill.market-url', `https://127.0.0.1:${port}/${name}`);
    await press(page, 'catalog.skill.market-save');
    // Waits for the count of sources, "· 1" and then "· 2", so a market is saved before the next
    // one is entered.
    await said(page, `· ${index + 1}`);
  }
  isDown = true;
  // Leaves the skills page and returns, so that the markets are read while the second one answers
  // 500.
  await openCatalogPage(page, 'changelog');
  await openCatalogPage(page, 'skills');
  await said(page, '部分市场暂时无法读取，其他来源仍可使用。');
  await page.locator('[data-market-skill="sing"] button').click();
  await press(page, 'catalog.skill.market-detail-install');
  await page.waitForSelector('[data-skill-name="sing"]');
  await page.close();
});

test('a program becomes a plug-in when its tools are declared; an editor is on in its project only', async () => {
  const page = await setup.open();
  await openCatalogPage(page, 'skills');
  await press(page, 'catalog.market.plugins');
  await press(page, 'catalog.plugin.add');
  await press(page, 'catalog.plugin.kind');
  await page.locator('[role="option"] ::-p-text(命令行工具)').click();
  await fill(page, 'catalog.plugin.id', 'counter');
  await fill(page, 'catalog.plugin.name', HOSTILE);
  await fill(page, 'catalog.plugin.command', process.execPath);
  // The second column is the permission, and "x" is neither 读 nor 写. The dialog must name the line
  // and stay open with the other fields kept, since only this one is filled again.
  await fill(page, 'catalog.plugin.methods', 'text.count | x | …');
  await press(page, 'catalog.plugin.dialog.commit');
  await saidInDialog(page, '第 1 行的权限只能是“读”或“写”');
  await fill(page, 'catalog.plugin.methods', 'text.count | 读 | 数字');
  await press(page, 'catalog.plugin.dialog.commit');
  await said(page, '已添加插件 counter');
  assert.ok(await page.$('[data-plugin-id="counter"]'));

  const initialDocument = { version: 1, title: '另一个', nodes: [], edges: [] };
  await setup.request('/api/projects', { projectId: 'another', initialDocument });
  const editor = '[data-plugin-id="clip-studio"]';
  await page.locator(`${editor} ${action('plugin-market-uninstall')}`).click();
  await said(page, '已禁用插件 clip-studio');
  const isOn = async (projectId: string) =>
    (
      (await setup.request('/api/plugins/state', { projectId, pluginId: 'plugin:clip-studio' })) as {
        enabled: boolean;
      }
    ).enabled;
  // The page works on the project `default`, so the editor is off there and still on in `another`.
  assert.deepEqual([await isOn('default'), await isOn('another')], [false, true]);
  await page.locator(`${editor} ${action('plugin-market-install')}`).click();
  await said(page, '已启用插件 clip-studio');
  await page.close();
});

test('a server of tools is tested with what changes nothing, or not at all', async () => {
  const page = await setup.open();
  await openCatalogPage(page, 'skills');
  await press(page, 'catalog.market.connectors');
  await press(page, 'catalog.connector.add');
  // The literal text `${ENV:SHOP_TOKEN}`. The dialog has to show the reference itself, not a value
  // put in its place.
  const key = '$' + '{ENV:SHOP_TOKEN}';
  const service = { id: 'shop', transport: 'http', url: 'https://site.test/', headers: { 'X-Shop': key } };
  await chooseFile(page, 'connector-file', 'shop.json', JSON.stringify(service));
  await saidInDialog(page, `X-Shop: ${key}`);
  const connector = {
    id: 'echoes',
    label: HOSTILE,
    command: process.execPath,
    args: [SERVER, 'stdio'],
    methods: [{ name: 'echo', mutates: false }],
  };
  // Starts with a byte order mark, which `JSON.parse` refuses, so it has to be dropped before
  // parsing.
  await chooseFile(page, 'connector-file', 'echoes.json', `\uFEFF${JSON.stringify(connector)}`);
  await saidInDialog(page, 'FABRIO_MCP_ECHOES_KEY');
  await press(page, 'catalog.connector.dialog.commit');
  const card = (id: string) => action(`catalog.connector.card-${id}`);
  await page.locator(`${card('echoes')} ${action('catalog.connector.test')}`).click();
  await page.waitForSelector(`${card('echoes')}[data-connector-state="success"]`);

  // This connector only writes, and its command doesn't exist. The test button must answer with
  // the reason for not testing, not with a failed start.
  await setup.request('/api/connectors', {
    id: 'writer',
    label: 'Writer',
    transport: 'stdio',
    command: '/nowhere/at-all',
    methods: [{ name: 'write', mutates: true }],
  });
  // The connector was added through the API while the page was open, so the list is refreshed
  // before its card is used.
  await page.locator('::-p-text(重新检测)').click();
  await page.locator(`${card('writer')} ${action('catalog.connector.test')}`).click();
  await said(page, '此连接器只有写入操作，需要在具体任务中确认后使用。');
  await page.locator(`${card('writer')} h2`).click();
  await saidInDialog(page, '/nowhere/at-all');
  assert.notEqual(await page.title(), '1');
  await page.close();
});

test('the versions are listed, and a dialog leads back to where it was opened', async () => {
  const page = await setup.open();
  await openCatalogPage(page, 'changelog');
  await press(page, 'catalog.changelog.entry');
  // Focus must move into the dialog when it opens and return to the entry after Escape, so the
  // keyboard user keeps his place.
  await page.waitForSelector(`${action('catalog.changelog.detail-close')}:focus`);
  await page.keyboard.press('Escape');
  await page.waitForSelector(`${action('catalog.changelog.entry')}:focus`);
  await page.close();
});

test('each page is readable, and nothing scrolls sideways', async () => {
  await looksRight(setup, ['skills', 'workflows', 'changelog']);
});

test('so are the plug-ins and connectors', async () => {
  for (const tab of ['plugins', 'connectors']) {
    // Plug-ins and connectors are tabs of the skills page, so they are reached by a click before
    // the check. Waiting for a card keeps an empty list from being checked.
    await looksRight(setup, ['skills'], async (page) => {
      await press(page, `catalog.market.${tab}`);
      await page.waitForSelector('.catalog-card');
    });
  }
});
