// A workflow of one's own gets another model, and nobody's edit is lost on the way.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ElementHandle } from 'puppeteer-core';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { textToImage } from '../server/test-comfy-canvas.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { openCatalogPage } from './catalog-pages.ts';

const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };

test(
  'a workflow is imported and its model changed; who edits it meanwhile keeps that',
  options,
  async (context) => {
    const comfy = copyComfyFolder();
    // Registered before anything else can fail, so the copied folder is removed even when a later
    // step throws.
    context.after(comfy.remove);
    const models = join(comfy.root, 'ComfyUI/models/checkpoints');
    // Gives the copy a second checkpoint to change to. It is written before the setup opens, so
    // the file is already there when the models are first listed.
    writeFileSync(join(models, 'other.safetensors'), 'weights');
    process.env.QUILLION_COMFY_ROOT = comfy.root;
    const setup = await openBrowserSetup();
    context.after(() => setup.close());
    const page = await setup.open();
    const action = (id: string) => page.locator(`[data-action-ui-id="${id}"]`);
    // Looks for the words inside an open dialog; when they do not appear in time, the wait rejects
    // and the test fails there.
    const said = (text: string) => page.locator(`.ui-dialog ::-p-text(${text})`).wait();
    await openCatalogPage(page, 'workflows');
    // The upload is taken from beside the projects folder. What the application keeps is another
    // file, under workflows, which is read further down.
    const file = join(setup.projectsRoot, '..', 'fox.json');
    writeFileSync(file, JSON.stringify(textToImage()));
    const input = (await page.$('[data-testid="workflow-file"] input')) as ElementHandle<HTMLInputElement>;
    await input.uploadFile(file);
    await action('catalog.workflow.bundled').click();
    await page.waitForSelector('[data-workflow-id^="bundled:"]');
    await action('catalog.workflow.mine').click();
    const card = '[data-workflow-id="user:fox.json"]';
    await page.locator(`${card} [data-action-ui-id="catalog.workflow.open"]`).click();
    await action('catalog.workflow.run').click();
    await said('已开始运行：fox');
    await action('catalog.workflow.title').fill('The fox');
    await page.locator('.ui-dialog button ::-p-text(保存信息)').click();
    await said('工作流信息已保存。');

    const stored = join(setup.projectsRoot, '../workflows/fox.json');
    // Takes JSON text of a graph. The node that loads the checkpoint has the id "model", so the
    // name sits under model.inputs.ckpt_name.
    const modelOf = (text: string) => JSON.parse(text).model.inputs.ckpt_name;
    const choose = async (model: string) => {
      await action('catalog.workflow.models').click();
      await action('catalog.workflow.model').click();
      await page.locator(`[role="option"] ::-p-text(${model})`).click();
    };
    await choose('other.safetensors');
    await action('catalog.workflow.save-models').click();
    // The panel goes away when the save is through; asking for the graph sooner could still give
    // the former model.
    await page.waitForFunction(() => !document.querySelector('.workflow-models'));
    const detail = async () =>
      (await setup.request('/api/comfyui/workflows/user:fox.json?include_graph=true')) as { graph: object };
    assert.equal(modelOf(JSON.stringify((await detail()).graph)), 'other.safetensors');

    // The order makes the conflict: the choice is made in the open page, then the file changes on
    // disk, and after that the page saves. Written before the choice, the edit might already be
    // known to the page.
    await choose('stand-in.safetensors');
    const edited = readFileSync(stored, 'utf8').replace('a fox', 'an owl');
    writeFileSync(stored, edited);
    await action('catalog.workflow.save-models').click();
    await said('工作流已被其他操作修改，请重新打开后再编辑。');
    // The whole text is compared, so this fails if the owl is lost and also if the refused model
    // was written anyway.
    assert.equal(readFileSync(stored, 'utf8'), edited);
  },
);
