// What a page asks for on behalf of an agent, and what the user answers in windows that no page can reach.
import assert from 'node:assert/strict';
import { existsSync, globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { applicationCanvas } from './canvas-page.ts';
import { until } from './until.ts';

/**
 * Both tests share this page and its folder, and the order of the tests matters: the first ends
 * with full access taken away, and the second starts from there when it switches access on in the
 * settings. Requests go through the backend of the page or through its buttons, answers are keys
 * sent to a window by its title, and the outcome is read from the returned value, the page or the
 * disk.
 */
const { setup, page } = await applicationCanvas({ after });

test('a command runs once it is approved, and more room is given by the user’s own hand only', async () => {
  const file = join(setup.folder, 'made');
  // Gives the answer of the call, or the error's message as plain text, so that a refusal can be
  // matched instead of failing the test.
  const run = (invocationId: string) =>
    page.evaluate(
      async (script, id) => {
        const body = { command: 'touch', args: [script], invocationId: id };
        const call = window.localBackend!.approveAgentWorkspaceCommand!('/workspace/shell', body);
        return call.catch((error: Error) => error.message);
      },
      file,
      invocationId,
    );
  const allow = (fullAccess: boolean) =>
    page.evaluate(async (wanted) => {
      const change = { fullAccess: wanted, authorizedRoots: [] };
      const call = window.localBackend!.updateAgentWorkspaceAuthorization!(change);
      return call.then(
        (policy) => (policy as { fullAccess: boolean }).fullAccess,
        (error: Error) => error.message,
      );
    }, fullAccess);

  assert.match(String(await run('without-access')), /需要完整的本机访问权限/);
  // Not awaited yet: the call settles only after its window is answered, so waiting here would
  // block the very line that answers it.
  const refused = allow(true);
  await setup.answer('Fabrio本机访问', 'Return');
  assert.match(String(await refused), /已取消更改本机访问设置/);
  const allowed = allow(true);
  // Return alone takes the button that cancels; Tab moves on to the one that agrees.
  await setup.answer('Fabrio本机访问', 'Tab', 'Return');
  assert.equal(await allowed, true);

  const declined = run('not-approved');
  await setup.answer('Agent 本机命令', 'Return');
  assert.match(String(await declined), /本机操作未获批准/);
  // The command would have created this file, so its absence shows that nothing ran.
  assert.equal(existsSync(file), false);
  const approved = run('approved-once');
  await setup.answer('Agent 本机命令', 'Tab', 'Return');
  assert.equal(((await approved) as { ok: boolean }).ok, true, JSON.stringify(await approved));
  assert.equal(existsSync(file), true);
  // No window is answered here: giving access up takes effect without one.
  assert.equal(await allow(false), false);
});

test('how much room agents have is set in the settings, and at hand where one writes to them', async () => {
  const press = (actionId: string) =>
    page.locator(`[data-action-ui-id="${actionId}"]:not([disabled])`).click();
  const policy = async () => {
    // The file is searched for at any depth below the folder. While there is none, the path is
    // empty and the read fails on the folder itself.
    const [path = ''] = globSync('**/desktop-preferences.json', { cwd: setup.folder });
    return JSON.parse(readFileSync(join(setup.folder, path), 'utf8')).agentAuthorization;
  };
  await press('shell.workspace.toggle-conversation');
  await press('agent.composer.workspace-permissions');
  await press('agent-workspace-workspace');
  await setup.answer('Fabrio本机访问', 'Tab', 'Return');
  await until(async () => (await policy())?.commandApproval === 'workspace', 'the other mode');

  await page.keyboard.down('Control');
  await page.keyboard.press(',');
  await page.keyboard.up('Control');
  await press('settings-agent-full-access');
  await setup.answer('Fabrio本机访问', 'Return');
  // Waiting for this message makes sure that the first request is over before the switch is
  // pressed again.
  await page.waitForSelector('.settings-feedback ::-p-text(已取消更改本机访问设置)');
  await press('settings-agent-full-access');
  await setup.answer('Fabrio本机访问', 'Tab', 'Return');
  await page.waitForSelector('[data-action-ui-id="settings-agent-full-access"][aria-checked="true"]');
  const { fullAccess, commandApproval } = await policy();
  // The mode chosen from the composer has to survive the later change of full access.
  assert.deepEqual([fullAccess, commandApproval], [true, 'workspace']);
});
