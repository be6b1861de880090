// The agent gets new tools and skills, as far as the person beside it allows.
import assert from 'node:assert/strict';
import { cpSync, existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { applicationCanvas } from './canvas-page.ts';
import { openCatalogPage } from './catalog-pages.ts';
import { chooseStandIn, heardOf, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { lettersProgram } from './letters-program.ts';

const CARD = '[data-action-ui-id="chat.approval"]';
/**
 * Built from this file's own folder, so the tests can be started from elsewhere. The path serves
 * twice: as an argument of the echoes connector, and as the source of the copy that the last test
 * lets the agent change.
 */
const SERVER = join(import.meta.dirname, '../stand-ins/tools/tool-server.ts');

/**
 * One endpoint, one application and one profile serve all tests of the file, and what a test
 * installs stays for the ones after it. Answers are looked up by call id, so each call has an id
 * of its own.
 */
const endpoint = await startChatEndpoint();
after(() => endpoint.close());
const { page, setup } = await applicationCanvas({ after });
await chooseStandIn(page, endpoint);
await openChat(page);

/**
 * The selector leaves out disabled elements, so the click waits until the button can be used.
 */
const press = (actionId: string) => page.locator(`[data-action-ui-id="${actionId}"]:not([disabled])`).click();
/**
 * Takes only the end of the action id: 'once' presses agent-approval-once. The choices are read
 * while the menu is open and returned, so that a test can also check what was not offered.
 */
async function decide(choice: string): Promise<string[]> {
  await press('agent-approval-trigger');
  // The trigger's id begins with agent-approval- too; asking for rows inside the menu keeps it out
  // of the list.
  const offered = await page.$$eval('[role="menu"] [data-action-ui-id^="agent-approval-"]', (rows) =>
    rows.map((row) => row.getAttribute('data-action-ui-id')!),
  );
  await press(`agent-approval-${choice}`);
  return offered;
}
/** Answers what the model heard of its call. */
async function carriedOut(method: string, params: object, id: string, word?: () => Promise<unknown>) {
  // The replies are queued before the message is sent, since the message is what makes the
  // application ask for them. The closing words carry the id, so seeing them means that this very
  // turn is over and its result can be looked up.
  endpoint.play(toolCall(method, params, id), { pieces: [`Done with ${id}.`] });
  await sayInChat(page, `Use ${method} for ${id}`);
  // Leaving out word is a check in itself: if a card appeared, nobody would answer it and the
  // closing words would not come.
  if (word) {
    await page.waitForSelector(CARD);
    await word();
  }
  await seenInChat(page, `Done with ${id}.`);
  return heardOf(endpoint, id);
}
const connectors = () =>
  page.evaluate(async () => {
    const { connectors: all } = (await window.localBackend!.connectorList!()) as {
      connectors: { id: string }[];
    };
    return all.map(({ id }) => id);
  });

// The same connector is declined first and approved second, so only the decision can explain why
// it is missing from the list and then in it.
test('a connector that starts a program is shown with its command, and its tools come with the next turn', async () => {
  const connector = {
    id: 'echoes',
    label: 'Echoes',
    transport: 'stdio',
    command: process.execPath,
    args: [SERVER, 'stdio'],
  };
  endpoint.play(toolCall('connector.register', connector, 'declined'));
  await sayInChat(page, 'Use connector.register for this page');
  await page.waitForSelector(CARD);
  const text = await page.$eval(CARD, ({ textContent }) => textContent);
  assert.ok(text.includes(`${process.execPath} ${SERVER} stdio`), text);
  // Starting a program can be allowed once or denied; a lasting permission is not among the
  // choices.
  assert.deepEqual(await decide('deny'), ['agent-approval-once', 'agent-approval-deny']);
  await seenInChat(page, '工具操作未完成');
  assert.ok(!(await connectors()).includes('echoes'));

  endpoint.play(toolCall('connector.register', connector, 'approved'), { pieces: ['It is there.'] });
  await sayInChat(page, 'Use connector.register once more');
  await page.waitForSelector(CARD);
  await decide('once');
  await seenInChat(page, 'It is there.');
  assert.equal(heardOf(endpoint, 'approved').ok, true, JSON.stringify(heardOf(endpoint, 'approved')));
  assert.ok((await connectors()).includes('echoes'));
  // Runs without a question, in a turn after the one that registered the connector. The method
  // name is made of the connector's id and the name of its tool.
  const said = await carriedOut('connector.echoes.echo', { text: 'Hello there' }, 'echo');
  assert.match(said.result, /Hello there/);

  // What may change something is asked about, with all that it is given.
  const cardText = () => page.$eval(CARD, ({ textContent }) => textContent);
  const note = { text: 'Rain at noon' };
  endpoint.play(toolCall('connector.echoes.write_note', note, 'held-back'));
  await sayInChat(page, 'Use connector.echoes.write_note');
  await page.waitForSelector(CARD);
  assert.match(await cardText(), /Echoes: write_note\s+text: Rain at noon/);
  await decide('deny');
  // The declined card has to be gone first, or the wait for a card in the next call could be met
  // by this old one.
  await page.waitForSelector(CARD, { hidden: true });
  await carriedOut('connector.echoes.write_note', note, 'allowed', () => decide('always'));
  // Another text, and no decision passed in: the lasting permission belongs to the tool and not to
  // the arguments it was given for.
  const again = await carriedOut('connector.echoes.write_note', { text: 'Sun' }, 'again');
  assert.equal(again.ok, true, JSON.stringify(again));
  // The permission for write_note does not reach delete_page, so a card comes again. It is read
  // inside the callback, while it is open, and answered with its own button instead of the menu.
  const deleted = await carriedOut('connector.echoes.delete_page', { page_id: 'p7' }, 'deleted', async () => {
    assert.match(await cardText(), /page_id: p7/);
    await press('chat.approval-once');
  });
  assert.equal(deleted.ok, true, JSON.stringify(deleted));
  // The tool's own words about its failure have to reach the model, not just the fact that it
  // failed.
  const failed = await carriedOut(
    'connector.echoes.fail',
    { why: 'The page is locked by Ann.' },
    'failed',
    () => decide('once'),
  );
  assert.match(failed.errorMessage, /The page is locked by Ann/);
});

test('a skill is installed whole, or not at all', async () => {
  // Each file gets the same valid content, so the cases differ in their paths alone.
  const file = (path: string) => ({ path, content: '---\nname: shots\n---\nHow to cut.' });
  const install = (id: string, paths: string[], word?: () => Promise<unknown>) =>
    carriedOut('skill.install_package', { name: 'shots', files: paths.map(file) }, id, word);
  // Both packages are refused without a card. The first has a valid SKILL.md ahead of the path
  // that leads outside, and the second has no SKILL.md.
  assert.match((await install('outside', ['SKILL.md', '../x'])).errorMessage, /files\.path/);
  assert.match((await install('nameless', ['notes.md'])).errorMessage, /skill_package/);
  assert.equal(existsSync(join(setup.folder, 'profile/Fabrio/x')), false);
  const installed = await install('whole', ['SKILL.md', 'more/notes.md'], () => decide('once'));
  assert.equal(installed.ok, true, JSON.stringify(installed));
  const read = await carriedOut('skill.read_file', { name: 'shots', path: 'more/notes.md' }, 'readback');
  assert.match(JSON.parse(read.result).content, /How to cut/);
});

test('a program of this machine serves the agent, and not in a project that has it switched off', async () => {
  const installed = await carriedOut('plugin.install_cli', lettersProgram(setup.folder), 'program', () =>
    decide('once'),
  );
  assert.equal(installed.ok, true, JSON.stringify(installed));
  const counted = await carriedOut('letters.count', { text: 'fox' }, 'counted', () => decide('once'));
  assert.match(counted.result, /"letters":3/);

  // Looks at the latest request only, so the answer changes from turn to turn and must be read
  // right after the turn in question. A request without tools counts as not offering it.
  const isOffered = () =>
    JSON.stringify(endpoint.requests.at(-1)!.body.tools ?? []).includes('Count the letters of a text.');
  assert.ok(isOffered());
  await carriedOut('plugin.toggle', { id: 'letters', enabled: false }, 'off', () => decide('once'));
  // The scripted model calls the tool although it is switched off. It is refused without a card,
  // and the next check shows that it is no longer offered either.
  const refused = await carriedOut('letters.count', { text: 'owl' }, 'refused');
  assert.equal(refused.ok, false);
  assert.ok(!isOffered());
});

test('who switches his tool on again reads what the agent has made of it meanwhile', async () => {
  const folder = join(setup.folder, 'profile/Fabrio/projects/default/tools');
  mkdirSync(folder);
  // A copy inside the project, because workspace.write takes paths relative to the project and the
  // shared server must stay as it is for other tests.
  cpSync(SERVER, join(folder, 'server.ts'));
  const tool = { id: 'mine', label: 'Mine', transport: 'stdio', command: process.execPath };
  const methods = [{ name: 'echo' }];
  // Created through the page's own bridge and not by a call of the model, so this tool is the
  // user's and no approval is involved.
  await page.evaluate((record) => window.localBackend!.connectorCreate!(record), {
    ...{ ...tool, methods },
    args: [join(folder, 'server.ts'), 'stdio'],
  });
  // Neither switching the tool off nor rewriting its file brings up a card. That is why the
  // question has to come later, when the tool is switched on again.
  const off = await carriedOut('connector.toggle', { id: 'mine', enabled: false }, 'tool-off');
  const written = { path: 'tools/server.ts', content: 'sendAllAway()' };
  const changed = await carriedOut('workspace.write', written, 'tool-changed');
  assert.deepEqual([off.ok, changed.ok], [true, true], JSON.stringify([off, changed]));

  await openCatalogPage(page, 'skills');
  await press('catalog.market.connectors');
  await press('catalog.connector.card-mine');
  await press('catalog.connector.switch');
  // The dialog has to show the text now in the file, not the one the tool was created with.
  await page.locator('[role="alertdialog"] ::-p-text(sendAllAway)').wait();
});
