// A creation that begins with a person's first words.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { lockWrites } from '../local-backend/files/test-write-lock.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { applicationWithModel, seenInChat } from './chat.ts';

test('a first prompt with two files opens a project whose conversation begins with them', async (context) => {
  const comfy = copyComfyFolder();
  context.after(() => comfy.remove());
  process.env.QUILLION_COMFY_ROOT = comfy.root;
  const { endpoint, setup, page } = await applicationWithModel(context);
  const file = (name: string, content: string) => {
    const path = join(setup.folder, name);
    writeFileSync(path, content);
    return path;
  };
  await page.click('[data-action-ui-id="shell.sidebar.home"]');
  await page.waitForSelector('.landing-card');
  await page.keyboard.press('Escape');
  const prompt = '[data-action-ui-id="home.prompt"]';
  // A model of this machine begins the words; one that isn't there leads to where it is fetched.
  await page.locator('[role="tab"] ::-p-text(本地模型)').click();
  await page.locator('.landing-card ::-p-text(使用)').click();
  await page.waitForFunction(
    (field) => document.querySelector<HTMLTextAreaElement>(field)?.value.startsWith('用模型“'),
    {},
    prompt,
  );
  await page.locator(prompt).fill('Make a short film of these');
  const input = await page.waitForSelector<'input'>('[data-testid="home-files"]' as 'input');
  await input!.uploadFile(file('one.txt', '1'), file('two.txt', '2'));
  await page.waitForSelector('.home-files li:nth-child(2)');
  // Where no project can stand, nothing of it is lost.
  const projects = join(setup.folder, 'profile', 'Fabrio', 'projects');
  lockWrites(projects, true);
  await page.click('[data-action-ui-id="home.start"]');
  // The lock is lifted in `finally`, also when the message doesn't come, so that the folder can be
  // written to again before the second start.
  await page
    .locator('.home-problem ::-p-text(没有写入项目位置的权限)')
    .wait()
    .finally(() => lockWrites(projects, false));
  assert.equal(
    await page.$eval(prompt, (field) => (field as HTMLTextAreaElement).value),
    'Make a short film of these',
  );
  endpoint.play({ pieces: ['With pleasure.'] });
  await page.click('[data-action-ui-id="home.start"]');
  await seenInChat(page, 'With pleasure.');
  const { messages } = (await endpoint.request(1)).body;
  const said = messages.map(({ content }: { content: unknown }) => content).join('\n');
  // The order counts: the words first, then both files in the order of their choice with nothing
  // between them, then a blank line and the references. Since the files weren't chosen again, this
  // also shows that they outlived the failed start.
  assert.match(said, /Make a short film of these[\s\S]*@\[one\.txt\]@\[two\.txt\]\n\n\[Project references\]/);
});
