// The agent has texts spoken, and said again in other voices, with the programs of this machine.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { AgentActionRecord } from '../config/contracts/agents/run-records.ts';
import { startChatEndpoint } from '../stand-ins/chat-endpoint/chat-endpoint.ts';
import { installCosyVoice, type SpeechRuntime } from '../stand-ins/voice-runtimes/voice-runtimes.ts';
import { type ApplicationSetup, openApplicationSetup } from './application-setup.ts';
import { chooseStandIn, heardOf, isCalled, openChat, sayInChat, seenInChat, toolCall } from './chat.ts';
import { removeFolder } from './remove-folder.ts';
import { changeCanvas, nodesOf } from './stored-edit.ts';

/**
 * Lets scripted tool calls generate, derive, convert and mend speech, and compares three things:
 * the answers of the tools, the stored cards, and the texts that the speech program was asked for.
 * Both tests use one application, whose chat and endpoint are set up in the first, so the second
 * can't run alone; each begins with an empty canvas. Within a test, answers feed later calls: the
 * id of a generated card names the next source, and the basis of a script is needed to change it.
 */
const SPOKEN = 'Good evening my friend the house by the lake is very quiet tonight';
const PROSE = 'Two friends meet in the morning.';
const endpoint = await startChatEndpoint();
const folder = mkdtempSync(join(tmpdir(), 'fabrio-voices-'));
let speech: SpeechRuntime;
let setup: ApplicationSetup;
let page: Page;

// The setup comes first because the speech program is installed into its folder, and the
// application starts only when the program is in place.
before(async () => {
  setup = await openApplicationSetup();
  speech = await installCosyVoice(join(setup.folder, 'profile/Fabrio/models/program'));
  page = await setup.start();
});
// The setup may be missing if the preparation failed, while the folder and the endpoint were made
// before it and are cleared away in any case.
after(async () => {
  await setup?.close();
  removeFolder(folder);
  await endpoint.close();
});

const sees = (text: string) => seenInChat(page, text);
/**
 * For calls that have to succeed: it fails with the whole answer otherwise. Expected refusals are
 * read with heardOf instead.
 */
const resultOf = (callId: string) => {
  const heard = heardOf(endpoint, callId);
  assert.ok(heard.ok, JSON.stringify(heard));
  return JSON.parse(heard.result);
};

test('a text is spoken, and said again in another voice', async () => {
  const recording = join(folder, 'friend.wav');
  // The recording speaks the same sentence that is handed over below as its reference text, so the
  // two agree.
  const voice = `flite=voice=slt:text='${SPOKEN}'`;
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', voice, '-ar', '24000', '-bitexact', recording]);
  // Arguments of evaluate reach the page as serialised values, so the recording travels as base64
  // text.
  const kept = await page.evaluate(
    (dataBase64, referenceText) =>
      window.localBackend!.projectSaveVoiceRecording!({
        projectId: 'default',
        dataBase64,
        referenceText,
        name: 'Friend',
      }),
    readFileSync(recording).toString('base64'),
    SPOKEN,
  );
  const voiceId = kept.entry.id;
  await changeCanvas(page, () => ({ nodes: [], edges: [] }));
  // The calls of audio.generate below name no model. This last used route supplies it, as the
  // mediaRoute of the letter shows.
  await page.evaluate(() =>
    window.localBackend!.comfyConnectionWrite!({
      lastUsedMediaRoute: {
        kind: 'audio',
        route: { source: 'local', providerId: 'local-adapter', modelId: 'local:cosyvoice' },
      },
    }),
  );
  await chooseStandIn(page, endpoint);
  await openChat(page);

  // Nobody has said in whose voice, so the model is asked to choose one.
  endpoint.play(toolCall('audio.generate', { prompt: 'Good morning.', voice: 'Anna' }, 'greeting'), {
    pieces: ['Anna greets you.'],
  });
  await sayInChat(page, '朗读“Good morning.”');
  await sees('Anna greets you.');
  // Nothing was said to this endpoint before, so its first request is the one about the greeting.
  const [asked] = endpoint.requests;
  assert.match(JSON.stringify(asked!.body.messages), /请为当前模型选择音色/);
  assert.ok(heardOf(endpoint, 'greeting').ok, JSON.stringify(heardOf(endpoint, 'greeting')));
  assert.deepEqual(
    speech.requests().map(({ text }) => text),
    ['Good morning.'],
  );

  const speak = toolCall(
    'audio.generate',
    { prompt: 'Dear Anna.', title: 'Letter', voice: 'Anna' },
    'spoken',
  );
  endpoint.play(speak, { pieces: ['It is spoken.'] });
  await sayInChat(page, '把“Dear Anna.”用 Anna 的声音读出来');
  await sees('It is spoken.');
  // This card is the source of the derived speech and of both voice changes further down.
  const { nodeId: sourceNodeId } = resultOf('spoken');
  // The card says what it speaks, and in whose voice.
  const letter = (await nodesOf(page)).find(({ id }) => id === sourceNodeId)!.data;
  assert.partialDeepStrictEqual(letter, { text: 'Dear Anna.', speakerVoice: 'Anna' });
  assert.partialDeepStrictEqual(letter.mediaRoute, { modelId: 'local:cosyvoice' });
  assert.equal(speech.requests().at(-1)!.text, 'Dear Anna.');

  // Where the card keeps its sound, the new one says by itself what it is.
  await changeCanvas(page, ({ nodes }) => ({
    nodes: nodes.map((node) =>
      node.id === sourceNodeId ? { ...node, data: { ...node.data, deriveAudioVoice: true } } : node,
    ),
  }));
  // It names a source but no voice, and the reply still gets Anna's. The two calls differ only in
  // the seed, so the refusal of the first is due to that alone.
  const ben = { sourceNodeId, prompt: 'Dear Ben.', speed: 1.2 };
  endpoint.play(
    toolCall('audio.generate', { ...ben, seed: 4 }, 'seeded'),
    toolCall('audio.generate', ben, 'derived'),
    { pieces: ['Ben has a letter, too.'] },
  );
  await sayInChat(page, '用同样的声音读“Dear Ben.”');
  await sees('Ben has a letter, too.');
  assert.match(heardOf(endpoint, 'seeded').errorMessage, /^不支持此参数：seed。/);
  const derived = resultOf('derived');
  // Deriving adds a card and leaves the source as it was named; the new one points back to it by
  // sourceNodeId.
  assert.notEqual(derived.nodeId, sourceNodeId);
  assert.ok(derived.audioSettingsRevision > 0);
  const reply = (await nodesOf(page)).find(({ id }) => id === derived.nodeId)!.data;
  assert.partialDeepStrictEqual(reply, { text: 'Dear Ben.', speakerVoice: 'Anna', speed: 1.2, sourceNodeId });
  const query = { projectId: 'default', kind: 'agent-action' };
  const runs = await page.evaluate((given) => window.localBackend!.projectAgentRuns!(given), query);
  const action = (runs as AgentActionRecord[]).find(({ identity }) => isCalled('derived')(identity));
  assert.deepEqual([action!.status, action!.canonicalState], ['succeeded', 'completed']);

  // A card without text and without sound: generating from it has nothing to speak and must be
  // refused.
  const data = { title: 'Silent', status: 'idle', duration: 0 } as const;
  const size = { width: 350, height: 240 };
  const silent = { id: 'silent', type: 'audio', position: { x: 0, y: 900 }, size, data };
  await changeCanvas(page, ({ nodes }) => ({ nodes: [...nodes, silent] }));
  // The second and third calls are meant to fail. A refusal goes back to the model as an answer
  // and doesn't end the request, so the last call is still carried out.
  endpoint.play(
    toolCall('model.voice_catalog', { modelId: 'voice-library' }, 'voices'),
    toolCall('audio.generate', { sourceNodeId: 'silent' }, 'silent'),
    toolCall('audio.voice_change', { sourceNodeId, voiceId: 'nobody' }, 'nobody'),
    toolCall('audio.voice_change', { sourceNodeId, voiceId }, 'changed'),
    { pieces: ['My friend says it now.'] },
  );
  await sayInChat(page, '用我朋友的音色把这段录音换音色');
  await sees('My friend says it now.');
  // The recording saved at the start is found in the voice library under the id it was given then.
  assert.equal(resultOf('voices').voices[0].id, voiceId);
  const { error, errorMessage } = heardOf(endpoint, 'silent');
  assert.deepEqual(
    [error, errorMessage],
    ['MEDIA_PROMPT_REQUIRED', '请为音频节点填写口播正文或连接可读取的文本。'],
  );
  assert.equal(heardOf(endpoint, 'nobody').error, 'AUDIO_CONVERSION_VOICE_NOT_REGISTERED');
  assert.notEqual(resultOf('changed').nodeId, sourceNodeId);
});

test('a dialogue is written, spoken by its roles, and mended', async () => {
  await changeCanvas(page, () => ({ nodes: [], edges: [] }));
  const node = { id: 'talk', type: 'audio', position: { x: 0, y: 0 }, title: 'Talk' };
  // The same card, but with an address for its sound that no tool has made. It is refused whole,
  // so the next call can still add a card with the id 'talk'.
  const stolen = { ...node, data: { url: 'file:///etc/hostname', status: 'ready' } };
  // A basis from somebody who hasn't looked yet. With validateOnly it is accepted and the current
  // basis is answered; saving a document under it is refused.
  const any = '0'.repeat(64);
  const target = { sourceNodeId: 'talk' };
  endpoint.play(
    toolCall('canvas.edit', { operations: [{ op: 'addNode', node: stolen }] }, 'made-up'),
    toolCall('canvas.edit', { operations: [{ op: 'addNode', node }] }, 'card'),
    toolCall('audio.dialogue.save', { ...target, expectedBasis: any, validateOnly: true }, 'look'),
    { pieces: ['There is no script yet.'] },
  );
  await sayInChat(page, '加一个音频节点，准备多角色对白配音');
  await sees('There is no script yet.');
  assert.equal(heardOf(endpoint, 'made-up').error, 'CANVAS_AUDIO_ASSET_URL_MISMATCH');

  const line = (id: string, roleId: string, text: string) => ({
    id,
    roleId,
    text,
    direction: '',
    pauseMs: 300,
  });
  // Both roles speak with one voice, so the lines are told apart by their ids and texts.
  const document = {
    modelId: 'local:cosyvoice',
    roles: [
      { id: 'anna', name: 'Anna', voiceId: 'model:Anna' },
      { id: 'ben', name: 'Ben', voiceId: 'model:Anna' },
    ],
    lines: [line('one', 'anna', 'Good morning.'), line('two', 'ben', 'Good morning to you.')],
  };
  // Two saves of the same roles and lines: the one with an unread basis is refused, the one with
  // the basis from 'look' is written. After that each step uses the basis that the step before it
  // answered: 'script', then 'speak', then 'mend'.
  endpoint.play(
    toolCall('audio.dialogue.save', { ...target, expectedBasis: any, document }, 'blind'),
    toolCall(
      'audio.dialogue.save',
      { ...target, expectedBasis: resultOf('look').basis, document: { ...document, monitorText: PROSE } },
      'script',
    ),
    { pieces: ['It is written.'] },
  );
  await sayInChat(page, '写两句对白，两个角色');
  await sees('It is written.');
  assert.equal(heardOf(endpoint, 'blind').error, 'DIALOGUE_BASIS_CHANGED');
  const script = resultOf('script');
  // Saving a script speaks nothing yet; generating moves both ids from the silent to the spoken
  // lines.
  assert.deepEqual(script.silentLineIds, ['one', 'two']);

  endpoint.play(toolCall('audio.dialogue.generate', { ...target, expectedBasis: script.basis }, 'speak'), {
    pieces: ['They talk.'],
  });
  await sayInChat(page, '把对白配音生成出来');
  await sees('They talk.');
  const talk = resultOf('speak');
  assert.deepEqual([talk.spokenLineIds, talk.silentLineIds, talk.problem], [['one', 'two'], [], undefined]);

  // Only the stretch from 0 to 0.3 of the second line is replaced, so the speech program is asked
  // for the one word and not for the whole line.
  const mending = { lineId: 'two', text: 'evening', start: 0, end: 0.3 };
  endpoint.play(
    toolCall('audio.dialogue.repair', { ...target, expectedBasis: talk.basis, ...mending }, 'mend'),
    { pieces: ['It is mended.'] },
  );
  await sayInChat(page, '修补第二句对白的开头');
  await sees('It is mended.');
  assert.deepEqual(resultOf('mend').spokenLineIds, ['two']);
  assert.equal(speech.requests().at(-1)!.text, 'evening');

  // By a script without them, lines that were spoken would be gone.
  const { basis: expectedBasis } = resultOf('mend');
  // Only line 'one' is left, so the spoken line 'two' would go. The question has to count this one
  // loss and quote its text.
  const shorter = { ...document, lines: document.lines.slice(0, 1) };
  // No closing sentence is queued here, so the test waits for the question itself.
  endpoint.play(toolCall('audio.dialogue.save', { ...target, expectedBasis, document: shorter }, 'shorter'));
  await sayInChat(page, '对白说了什么？');
  const question = await page.waitForSelector('.chat-approval');
  assert.match(await question!.evaluate((shown) => shown.textContent), /确认删除 1 项.*Good morning to you/);
  // After the refusal the card of the second line must still be there, recognised by the words in
  // its title.
  await page.locator('.chat-approval ::-p-text(不通过)').click();
  await page.waitForSelector('.chat-approval', { hidden: true });
  assert.ok((await nodesOf(page)).some(({ data }) => /to you/.test(String(data.title))));

  // Who writes only the lines leaves the prose around them.
  endpoint.play(toolCall('audio.dialogue.save', { ...target, expectedBasis, document }, 'lines'), {
    pieces: ['The lines are there.'],
  });
  await sayInChat(page, '再写一次对白');
  await sees('The lines are there.');
  // Called only for its assertion that the save succeeded.
  resultOf('lines');
  assert.ok((await nodesOf(page)).some(({ data }) => data.text === PROSE));
});
