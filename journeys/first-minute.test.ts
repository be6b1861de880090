// Somebody starts Fabrio for the first time, and a minute later has a picture: made, cut and saved as a file.
import assert from 'node:assert/strict';
import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { openApplicationSetup } from './application-setup.ts';
import { action, takeShot } from './page-actions.ts';
import { until } from './until.ts';

// In a network of its own, so that nobody else's ComfyUI has its port.
enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] });
/**
 * Both languages share this one copy, which is why it is removed after the whole file and not in
 * the context of a test.
 */
const comfy = copyComfyFolder({ stepMs: 50 });
after(() => comfy.remove());

/**
 * The range holds the common Chinese ideographs. Without the g flag test() remembers no position,
 * so the same pattern can be used again for the second language.
 */
const CHINESE = /[\u4e00-\u9fff]/;

for (const [language, locale, saveAsFile] of [
  ['English', 'en_GB.UTF-8', 'Save as file'],
  ['Chinese', 'zh_CN.UTF-8', '另存当前文件'],
] as const) {
  test(`from an empty home folder to a picture as a file, in ${language}`, async (context) => {
    const setup = await openApplicationSetup();
    context.after(() => setup.close());
    // Set before start(), since the language of the first page is what gets checked further down.
    setup.environment.LC_MESSAGES = locale;
    writeFileSync(process.env.QUILLION_COMFY_LAUNCH_ARGS_FILE!, '{"args":[]}');
    const page = await setup.start();
    const shoot = (name: string) => takeShot(page, `first-${name}-${language}`);
    await page.setViewport({ width: 1280, height: 720 });
    // A locator waits until the button is there and enabled, so the steps below can follow each
    // other without waits of their own.
    const press = (id: string) => page.locator(`${action(id)}:enabled`).click();
    await page.waitForSelector('.canvas-start');
    const words = await page.$eval('#root', (root) => root.textContent);
    // One comparison checks both ways: in English a single ideograph on the page fails, in Chinese
    // at least one has to be there. The last argument shows the whole text on failure.
    assert.equal(CHINESE.test(words), language === 'Chinese', words);
    await shoot('start');

    await press('canvas.start.image');
    // The keyboard types into whatever has the focus, so the first letters would be lost if this
    // did not wait for it.
    await page.waitForSelector(`${action('canvas.image-node.prompt')}:focus`);
    await page.keyboard.type('a fox in the snow');
    // Without ComfyUI nothing is offered that would fail, but the way to where its folder is chosen.
    await press('canvas.image-node.first-model');
    await press('canvas.composer.set-up-comfyui');
    const folder = await page.waitForSelector(action('settings-comfyui-root'));
    // A folder without ComfyUI comes first, to see that it is refused with an alert.
    await folder!.type(setup.folder);
    await page.keyboard.press('Enter');
    await page.waitForSelector('.settings-feedback[role="alert"]');
    await shoot('refused');
    // Three clicks select the whole line, so that the next path replaces the refused one and is
    // not added to it.
    await folder!.click({ count: 3 });
    await folder!.type(comfy.root);
    await page.keyboard.press('Enter');
    await press('settings-comfyui-start');
    // Without a graphics card it needs an argument. Whoever has chosen what the words name starts it again.
    await page.locator('.settings-feedback ::-p-text(--cpu)').wait();
    await page.locator('.settings-flags ::-p-text(--cpu)').click();
    await press('settings-comfyui-start');
    await page.waitForSelector('.comfy-state[data-state="ready"]');
    await shoot('ready');
    await press('settings.close');

    await press('canvas.image-node.first-model');
    await press('canvas.composer.model');
    await press('canvas.image-node.generate');
    const picture = await until(() => page.$('.native-canvas-active img'), 'the picture');
    // The element is there before its pixels are; until they are loaded its natural width is 0.
    await until(
      () => picture!.evaluate((image) => (image as HTMLImageElement).naturalWidth > 0),
      'its pixels',
    );
    await shoot('picture');
    await press('canvas.image-node.tool-crop');
    await press('canvas.image-tool.crop.ratio-16:9');
    await press('canvas.enhance-image.submit');
    const notice = await page.waitForSelector('.ui-toast button:not(.ui-icon-button)');
    await notice!.click();
    // Waits for exactly one selected picture that is wider than high, as 16:9 has to be: 1600 by
    // 900 would do, 900 by 900 would not. The element itself is returned, to be clicked next.
    const cut = await until(async () => {
      const pictures = await page.$$('.native-canvas-active.selected img');
      const wide = (image: Element) =>
        (image as HTMLImageElement).naturalWidth > (image as HTMLImageElement).naturalHeight;
      return pictures.length === 1 && (await pictures[0]!.evaluate(wide)) ? pictures[0] : undefined;
    }, 'the cut picture in sight');
    await shoot('cut');
    await cut!.click({ button: 'right' });
    await page.locator(`[role="menu"] ::-p-text(${saveAsFile})`).click();
    const downloads = join(setup.folder, 'Downloads');
    // The folder may not exist yet, and readdirSync would throw then. Without a .png the result is
    // false or undefined, and until asks again.
    const saved = () => existsSync(downloads) && readdirSync(downloads).find((name) => name.endsWith('.png'));
    assert.match((await until(saved, 'the file')) as string, /fox/);
  });
}
