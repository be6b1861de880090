// Nodes of ComfyUI that run code: from a phone they do what their user has done with them on the computer, and nothing else.
import assert from 'node:assert/strict';
import { appendFileSync, existsSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { KeyInput, Page } from 'puppeteer-core';
import type { RemoteMobileStatus } from '../config/contracts/remote/remote-mobile-status.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { newNodeGeometry } from '../renderer/canvas-engine/edits/node-factory.ts';
import { workflowControlKey } from '../renderer/media-actions/workflows/workflow-bindings.ts';
import { textToImage } from '../server/test-comfy-canvas.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { card, pressAsItComes, takeShot } from './page-actions.ts';
import { doorForPhones, openPhone, type Phone, pairingLink, takeUpCard } from './phone-page.ts';
import { changeCanvas, type EditAnswer, nodesOf, openedProject, storeEdit } from './stored-edit.ts';
import { until } from './until.ts';

/**
 * The before hook looks at skip itself, since this option is given to the tests alone. The timeout
 * allows each of them four minutes.
 */
const options = {
  skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }),
  timeout: 240_000,
};
/**
 * The two refusals differ: NEVER_RUN comes for code that has not yet been run on the computer,
 * REFUSED once it has been run there and the phone has then changed it.
 */
const REFUSED = 'comfy_code_from_phone';
const NEVER_RUN = 'comfy_nodes_from_phone';
/**
 * Python added to the copied ComfyUI. Both nodes execute the string in their code input; the first
 * makes and saves a green picture by itself, the second hands on the images it is given, so it
 * needs a graph around it.
 */
const RUNS_CODE = `

@node("code", {"code": ["STRING", {"multiline": True}]}, ("IMAGE",), saves=True, pack="python")
def RunPython(run, code):
    exec(code)
    picture = pictures.plain(64, 64, (0, 128, 0))
    return {"images": [run.save(signed(run, picture), "output", "code", ".png")]}


@node("code", {"code": ["STRING", {"multiline": True}], "images": ["IMAGE"]}, ("IMAGE",), pack="python")
def PythonFilter(run, code, images):
    exec(code)
    return (images,)
`;
const comfy = copyComfyFolder();
const placeOf = (name: string) => join(comfy.root, name);
/**
 * Python that creates the named file when it runs, so that existsSync tells whether code was
 * executed. JSON quotes the path in a way Python reads as well.
 */
const writes = (name: string) => `open(${JSON.stringify(placeOf(name))}, "w")`;
let setup: ApplicationSetup;
let phone: Phone;
let desktop: Page;
/**
 * Opened by the first test. The second works with the same page and with the code the first has
 * left in the tool, so it can't run alone.
 */
let hand: Page;

before(async () => {
  if (options.skip) return;
  appendFileSync(join(comfy.root, 'ComfyUI', 'nodes.py'), RUNS_CODE);
  setup = await openApplicationSetup();
  Object.assign(setup.environment, await doorForPhones(), { QUILLION_COMFY_ROOT: comfy.root });
  [desktop, phone] = await Promise.all([setup.start(), openPhone('en')]);
  await desktop.waitForSelector('.canvas-view');
});
after(async () => {
  await phone?.close();
  await setup?.close();
  // The folder is copied as the module loads, so it is removed even when the tests were skipped
  // and the other two were never opened.
  comfy.remove();
});

type Action = 'generate' | 'comfy-node-run';

/** Answers why the desktop did not do it. A card still has its run for a moment after the picture has come. */
async function refusalOf(action: Action, nodeId: string, payload = {}): Promise<string> {
  // until goes on while the answer is empty, so a run still under way is asked about again. Each
  // try asks for the action anew, and “done” means that this time it was accepted.
  const ask = async () => {
    const outcome = await outcomeOf(action, nodeId, payload);
    return outcome === 'generation_already_running' ? '' : outcome;
  };
  return until(ask, `the end of the run of ${nodeId}`);
}
const outcomeOf = (action: Action, nodeId: string, payload: object): Promise<string> =>
  hand.evaluate(
    (asked) =>
      window.localBackend!.remoteDesktopNodeAction!({ projectId: 'default', ...asked }).then(
        () => 'done',
        (error: Error) => error.message,
      ),
    { action, nodeId, payload },
  );

/** As anybody could with the pairing of the phone. */
const writeOnPhone = (nodeId: string, changed: object) =>
  storeEdit(
    () => openedProject(hand),
    ({ projectId, revision: expectedRevision, document }) => {
      // Data and revision come from the same reading of the project, so a retry builds on what is
      // stored by then. Only the changed fields are replaced.
      const { data } = document.nodes.find(({ id }) => id === nodeId)!;
      const edit = { projectId, expectedRevision, nodeId, patch: { data: { ...data, ...changed } } };
      return hand.evaluate(
        (asked) => window.localBackend!.canvasUpdateNode!(asked) as Promise<EditAnswer>,
        edit,
      );
    },
  );

test('code runs from the phone once its user has run it on the computer', options, async () => {
  const { save, picture, ...graph } = textToImage({ steps: 1 });
  // The filter is put between the picture and the saving: save now takes output 0 of filtered,
  // which takes output 0 of picture. The workflow can't save its picture without running the
  // filter's code.
  const workflow = {
    ...graph,
    picture: picture!,
    filtered: { class_type: 'PythonFilter', inputs: { code: writes('workflow'), images: ['picture', 0] } },
    save: { ...save!, inputs: { ...save!.inputs, images: ['filtered', 0] } },
  };
  const dataBase64 = Buffer.from(JSON.stringify(workflow)).toString('base64');
  await desktop.evaluate((imported) => window.localBackend!.workflowImport!(imported) as Promise<unknown>, {
    filename: 'filter.json',
    dataBase64,
  });
  const mediaRoute = {
    source: 'local',
    providerId: 'comfyui',
    modelId: 'filter',
    workflowId: 'user:filter.json',
  };
  // Only a running one tells of its nodes.
  await desktop.evaluate(() => window.localBackend!.runtimeEnsure!({ kind: 'comfyui' }) as Promise<unknown>);
  const native = { comfyNativeNode: true, comfyNodeClass: 'RunPython', title: 'RunPython' };
  const tool = { ...native, comfyNodeInputs: { code: writes('own') } };
  await changeCanvas(desktop, () => ({
    nodes: [
      newNodeGeometry('file', { x: 0, y: 0 }, tool, { id: 'tool' }),
      newNodeGeometry('image', { x: 500, y: 0 }, { prompt: 'a fox', mediaRoute }, { id: 'fox' }),
    ],
    edges: [],
  }));
  const status = await desktop.evaluate(async () => {
    const { agentBridgeOrigin, getAgentBridgeSessionToken } = window.localBackend!;
    const answer = await fetch(`${agentBridgeOrigin}/api/remote-mobile/open-pairing`, {
      method: 'POST',
      headers: { 'X-Quillion-Token': String(await getAgentBridgeSessionToken!()) },
      body: '{}',
    });
    return answer.json();
  });
  hand = await phone.open(pairingLink(status as RemoteMobileStatus));
  await hand.waitForSelector('[data-node-id="tool"]');

  // The workflow came as a file: its user reads first what it is made of.
  assert.equal(await refusalOf('generate', 'fox'), NEVER_RUN);
  await desktop.keyboard.press('f');
  await desktop.locator(`${card('fox')} .node-card-header`).click();
  // The question comes once the workflow was read: a press that lands on it then was meant for something else.
  await pressAsItComes(desktop, '[role="alertdialog"] [data-look="primary"]');
  await desktop.locator('[data-action-ui-id="canvas.image-node.generate"]:enabled').click();
  // The press set up above meets the dialog as it appears. That the text can still be read and
  // answered below shows that the press was not taken for a yes.
  const quoted = await desktop.waitForSelector('.alert-quoted');
  const told = `PythonFilter (python)\ncode: ${writes('workflow')}`;
  assert.equal(await quoted!.evaluate((text) => text.textContent), told);
  await takeShot(desktop, 'workflow-to-read');
  await desktop.locator('[role="alertdialog"] button::-p-text(运行)').click();
  await until(() => existsSync(placeOf('workflow')), 'the code of the workflow');
  await until(async () => (await nodesOf(desktop)).some(({ data }) => data.assetId), 'its picture');
  assert.equal(await refusalOf('generate', 'fox'), 'done');
  const key = workflowControlKey('filtered', 'PythonFilter', 'code');
  const { data } = (await nodesOf(desktop)).find(({ id }) => id === 'fox')!;
  // This code goes along with the request and is not stored on the card. The same workflow has
  // just been allowed, but not with this value in its control.
  const changed = { ...data, mediaControls: { [key]: writes('stranger') } };
  assert.equal(await refusalOf('generate', 'fox', { data: changed }), REFUSED);

  // Leave for the workflow does not extend to the card, which runs code of its own.
  assert.equal(await refusalOf('comfy-node-run', 'tool'), NEVER_RUN);
  assert.ok(!existsSync(placeOf('own')));
  await desktop.keyboard.press('f');
  await desktop.locator(`${card('tool')} [data-action-ui-id="canvas.comfy-node.run"]:enabled`).click();
  await until(() => existsSync(placeOf('own')), 'the code of the card');
  await until(async () => (await nodesOf(desktop)).length > 2, 'its picture');
  assert.equal(await refusalOf('comfy-node-run', 'tool'), 'done');

  await writeOnPhone('tool', { comfyNodeInputs: { code: writes('stranger') } });
  assert.equal(await refusalOf('comfy-node-run', 'tool'), REFUSED);
  await takeUpCard(hand, 'tool');
  await hand.locator('.mobile-card [data-action-ui-id="canvas.comfy-node.run"]:enabled').click();
  await hand.waitForSelector('.mobile-card ::-p-text(Run it once on the computer)');
  await takeShot(hand, 'phone-code');
  // The code stays in the tool, where the next test finds it.
  assert.ok(!existsSync(placeOf('stranger')));
});

test(
  'what came from the phone is read on the computer before it runs, once; what was typed there is not',
  options,
  async () => {
    // Only an enabled button matches, so a click waits for as long as the button is disabled.
    const run = `${card('tool')} [data-action-ui-id="canvas.comfy-node.run"]:enabled`;
    const answer = async (label: string) =>
      desktop.locator(`[role="alertdialog"] button::-p-text(${label})`).click();
    const count = async () => (await nodesOf(desktop)).length;
    const before = await count();
    await desktop.locator(run).click();
    const quoted = await desktop.waitForSelector('.alert-quoted');
    assert.equal(await quoted!.evaluate((text) => text.textContent), writes('stranger'));
    await takeShot(desktop, 'code-to-read');
    // Whoever was writing elsewhere when the question came has not read it.
    await desktop.keyboard.type('two words\n');
    // The dialog has to be still open here: a space or Enter presses a focused button, and the
    // line just typed holds both.
    await answer('取消');
    await desktop.waitForSelector(`${card('tool')} [role="alert"]`);
    assert.ok(!existsSync(placeOf('stranger')));

    await desktop.locator(run).click();
    await desktop.waitForSelector('.alert-quoted');
    await answer('运行');
    await until(async () => (await count()) > before, 'the picture of what was read');
    assert.ok(existsSync(placeOf('stranger')));
    // Nobody answers a question this time, so the second picture comes only if none is asked.
    await desktop.locator(run).click();
    await until(async () => (await count()) > before + 1, 'the second picture');

    await desktop.locator(`${card('tool')} textarea`).fill(writes('typed'));
    await desktop.locator(run).click();
    await until(() => existsSync(placeOf('typed')), 'the code that was typed');

    // Awaited so that this run has brought its picture before the phone changes the code. With
    // before at 3, the three runs have to bring the count above 3, 4 and 5 in turn.
    await until(async () => (await count()) > before + 2, 'the picture of what was typed');

    // Whoever changes a number in what others have written hasn't read the rest of it.
    const code = `size = 1${'\n'.repeat(60)}${writes('below')}`;
    // The line that writes the file stands 60 lines below the number that is about to be changed.
    await writeOnPhone('tool', { comfyNodeInputs: { code } });
    const field = `${card('tool')} textarea`;
    // Typing before the phone's text has arrived would change the old code instead.
    await desktop.waitForFunction(
      (at, text) => document.querySelector<HTMLTextAreaElement>(at)?.value === text,
      {},
      field,
      code,
    );
    await desktop.keyboard.press('f');
    await desktop.locator(field).click();
    const withControl = async (...keys: KeyInput[]) => {
      await desktop.keyboard.down('Control');
      for (const key of keys) await desktop.keyboard.press(key);
      await desktop.keyboard.up('Control');
    };
    // He has taken it away by mistake, and brought it back.
    await withControl('a');
    await desktop.keyboard.press('Delete');
    // Control is held for both keys: z brings the text back, Home goes to its very start. End
    // without Control then stops at the end of the first line, and the 2 makes “size = 12”.
    await withControl('z', 'Home');
    await desktop.keyboard.press('End');
    await desktop.keyboard.type('2');
    await desktop.locator(run).click();
    // Neither the undone deletion nor the digit makes the text count as typed here, so it is asked
    // about again, lower lines included.
    await desktop.waitForSelector('.alert-quoted ::-p-text(below)');
    assert.ok(!existsSync(placeOf('below')));
    await answer('取消');
  },
);
