// The pages beside the canvas that show projects and what they hold, used as a person would.
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { ProjectSummary } from '../config/contracts/project-answers.ts';
import { type BrowserSetup, openBrowserSetup } from './browser-setup.ts';
import { looksRight, openCatalogPage } from './catalog-pages.ts';

let setup: BrowserSetup;
before(async () => {
  setup = await openBrowserSetup();
});
after(() => setup?.close());

const action = (id: string) => `[data-action-ui-id="${id}"]`;
const said = (page: Page, text: string) => page.locator(`.catalog-status ::-p-text(${text})`).wait();
const listed = async () => (await setup.request('/api/projects')) as ProjectSummary[];

async function create(page: Page, name: string): Promise<void> {
  await page.locator(action('catalog.project.create')).click();
  await page.locator(action('catalog.project.name')).fill(name);
  await page.locator(action('catalog.project.commit')).click();
}

test('a project gets its name in the library, once', async () => {
  const page = await setup.open();
  await openCatalogPage(page, 'projects');
  await create(page, '片头');
  await page.locator(`${action('shell.project-switcher')} ::-p-text(片头)`).wait();
  await openCatalogPage(page, 'projects');
  const before = await listed();
  await create(page, ' 片头 ');
  await said(page, '该名称已被使用，请换一个名称');
  assert.equal((await listed()).length, before.length);
  await page.keyboard.press('Escape');
  await page.close();
});

test('a damaged project says why, and leaves the library without its files being lost', async () => {
  const folder = join(setup.projectsRoot, 'damaged');
  mkdirSync(folder);
  writeFileSync(join(folder, 'project.sqlite'), 'garbage');
  const page = await setup.open();
  await openCatalogPage(page, 'projects');
  const card = '[data-project-id="damaged"]';
  await page.waitForSelector(`${card} button:disabled`);
  const reason = await page.$eval(`${card} p`, (text) => text.textContent);
  assert.match(reason!, /[\u4e00-\u9fff]/);
  await page.locator(`${card} ${action('catalog.project.menu')}`).click();
  await page.locator('[role="menuitem"] ::-p-text(移出项目库)').click();
  await page.locator(action('catalog.project.commit')).click();
  await said(page, '项目已移出项目库，本地文件保留在隔离目录');
  await page.waitForFunction((gone) => !document.querySelector(gone), {}, card);
  const [kept] = readdirSync(join(setup.projectsRoot, '_quarantine'));
  const file = join(setup.projectsRoot, '_quarantine', kept!, 'project.sqlite');
  assert.equal(readFileSync(file, 'utf8'), 'garbage');
  await page.close();
});

test('the pages are readable, and nothing scrolls sideways', async () => {
  await looksRight(setup, ['projects']);
});
