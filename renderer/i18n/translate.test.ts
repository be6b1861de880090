/*
 * Checks that Chinese texts which people read have an English counterpart, and that translateText
 * puts values and reasons into the right sentence. Some tests translate fixed sentences and
 * failures directly. The others gather texts from source code, JSON files or imported tables, look
 * each one up, and compare the list of those without English with an empty one, so that a failing
 * run names the very texts that still need an entry.
 */
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import { failure, failureOf, finding } from '../../config/contracts/failure.ts';
import {
  nativeImageActionIds,
  nativeImageActionSettingsDefinition,
} from '../../config/contracts/media/image-action-settings.ts';
import { MEDIA_ACTIONS } from '../../config/contracts/media/media-actions.ts';
import { soundLibrary } from '../media/sound-library.ts';
import { canvasConflict } from '../model/saving/canvas-conflict.ts';
import { canvasSaveFailure } from '../model/saving/canvas-save-failure.ts';
import { ENGLISH_DICTIONARY } from './english-dictionary.ts';
import { translateText } from './translate.ts';

/**
 * Tests, the page of pieces, the dictionary itself, what is said to agents and models, how the ledger names edits, and the
 * texts of failures that people read by their codes.
 */
const NOT_SHOWN =
  /\.test\.ts$|^renderer\W(?:gallery|i18n)\W|(?:agent|canvas)-edits\.ts$|agent\W(?:methods|intent|controller\Wprompt-guide|turns\Wturn-calls|prompts|skills\Wskill-routes|learning\Wlearning\.ts)|comfy-workflow-surface|source-nodes|stored-message|cell-places|shot-marks|message-settings|revision-prompt|boot\Wpage-boundary|model-routes\Wnode-parameters|multi-angle-view|media-action-instruction|motion-agent-handoff|skill-requests|agent\Wadaptation\Winstructions|(?:nodes\W\w+|renderer\Wchat)\W(?:text-generation|output-settings|put-in)|media-generation\W(?:failures|clips\Wgeneration-model|connected\Wreference-prompt|executor\W(?:generation-run|run-prepared|prepare-edit)|roads\W(?:codex-image|painted-part))/;
/**
 * A line comment counts only at the start of a line or after white space. Two slashes straight
 * after a colon within a string therefore stay, and the rest of that line is still searched.
 */
const COMMENT = /\/\*[\s\S]*?\*\/|(?<=^|\s)\/\/.*$/gm;
/** The names of languages stand in their own. */
const CHINESE_TEXT =
  /'(?!简体中文')([^'\n]*[\u4e00-\u9fff][^'\n]*)'|(?<==)"([^"\n]*[\u4e00-\u9fff][^"\n]*)"/g;
/** Where a code comes first, its sentence stands in a table. */
const REFUSAL = /new Error\(\s*'([\u4e00-\u9fff][^'\n]*)'/g;

test('a text without an English entry stays Chinese', () => {
  assert.equal(translateText('en', '取消'), 'Cancel');
  assert.equal(translateText('en', '没有译文'), '没有译文');
  // This is the name of a member that every plain object inherits. A dictionary looked up as a
  // plain object would return a function here instead of the text.
  assert.equal(translateText('en', 'constructor'), 'constructor');
  assert.equal(translateText('zh', '取消'), '取消');
});

test('a reason that comes as a Chinese sentence is English, too, within another sentence', () => {
  const reason = failureOf('整理记忆超时');
  // The reason lies two levels down, so this passes only while withEnglishReasons calls itself for
  // the reason of a reason.
  const named = finding('agent_memory_failed', { reason: finding('agent_skill_failed', { reason }) });
  assert.equal(
    translateText('en', finding('agent_memory_failed', { reason })),
    'Nothing was remembered: Learning took too long',
  );
  assert.doesNotMatch(translateText('en', named), /[\u4e00-\u9fff]/);
  assert.match(translateText('zh', named), /整理记忆超时$/);
});

test('every text that the page shows has an English one', () => {
  const root = join(import.meta.dirname, '../..');
  // The pattern is matched against paths relative to the root. Its \W stands for the separator, be
  // it a slash or a backslash.
  const files = globSync('{renderer,config/canvas-model}/**/*.{ts,tsx}', { cwd: root }).filter(
    (file) => !NOT_SHOWN.test(file),
  );
  const missing = files.flatMap((file) => {
    const code = readFileSync(join(root, file), 'utf8').replaceAll(COMMENT, '');
    // A match fills just one of the two groups: the first for a text in single quotes, the second
    // for an attribute in double quotes. The empty array is there for the types, and flatMap would
    // drop it.
    const texts = [...code.matchAll(CHINESE_TEXT)].flatMap(([, text, ofElement]) => text ?? ofElement ?? []);
    return texts.filter((text) => !ENGLISH_DICTIONARY.has(text)).map((text) => `${file}: ${text}`);
  });
  // Without a lower bound a wrong folder or pattern would find no files, leave nothing missing,
  // and let the test pass without having checked a text. The other bounds on counts below serve
  // the same end.
  assert.ok(files.length > 100);
  assert.deepEqual(missing, []);
});

test('what the page of a composition says has an English sentence, also with a name at its end', () => {
  const root = join(import.meta.dirname, '../..');
  // The first group is the fixed sentence. One placeholder part may follow it, but it must reach
  // up to the closing quote.
  const thrown = globSync('motion-runtime/**/*.ts', { cwd: root }).flatMap((file) => [
    ...readFileSync(join(root, file), 'utf8').matchAll(
      /Error\(['`]([^'`$]*[\u4e00-\u9fff][^'`$]*)(?:\$\{.*\})?['`]\)/g,
    ),
  ]);
  // A sentence with a placeholder gets the word "name" in its place, as no real value is known
  // here. englishReason then splits at the last space after a Chinese character and looks up the
  // sentence with {name}. A plain dictionary lookup would miss these, so a text counts as missing
  // when its translation still has Chinese in it.
  const missing = thrown
    .map(([all, sentence]) => (all.includes('${') ? `${sentence}name` : sentence!))
    .filter((text) => /[\u4e00-\u9fff]/.test(translateText('en', failure('motion_script_said', { text }))));
  assert.ok(thrown.length > 80);
  assert.deepEqual(missing, []);
});

test('the settings of picture tools that are shown as they are declared have English names', () => {
  // Colours have a panel of their own.
  const shown = nativeImageActionIds.filter((id) => id !== 'image.color-adjust');
  const controls = shown.flatMap((id) => nativeImageActionSettingsDefinition(id)!.controls);
  // A control with neither choices nor a maximum is left out. For the others the label, the unit
  // and the label of each choice are gathered, and whatever has no Chinese in it is dropped.
  const texts = controls
    .filter(({ choices, maximum }) => choices ?? maximum)
    .flatMap(({ label, unit, choices = [] }) => [label, unit, ...choices.map((choice) => choice.label)])
    .filter((text) => text !== undefined && /[\u4e00-\u9fff]/.test(text));
  assert.ok(texts.length > 5);
  assert.deepEqual(
    texts.filter((text) => !ENGLISH_DICTIONARY.has(text!)),
    [],
  );
});

test('the models that come along have English names, and so have their settings', () => {
  const folder = join(import.meta.dirname, '..', '..', 'config', 'model-products');
  // The raw text is searched instead of the parsed JSON, so labels count at whatever depth they
  // stand. The pattern expects exactly one space after the colon, as the files are formatted.
  const texts = globSync('*.json', { cwd: folder }).flatMap((name) =>
    [
      ...readFileSync(join(folder, name), 'utf8').matchAll(
        /"(?:label|unit)": "([^"]*[\u4e00-\u9fff][^"]*)"/g,
      ),
    ].map(([, text]) => text!),
  );
  assert.ok(texts.length > 20);
  assert.deepEqual(
    texts.filter((text) => !ENGLISH_DICTIONARY.has(text)),
    [],
  );
});

test('the sounds that come along have English names', () => {
  // Categories may come up repeatedly, which does no harm, as each name is only looked up.
  const names = soundLibrary.flatMap(({ name, category }) => [name!, category]);
  assert.ok(names.length > 0);
  assert.deepEqual(
    names.filter((name) => !ENGLISH_DICTIONARY.has(name)),
    [],
  );
});

test('what is refused in a sentence has an English one too', () => {
  const root = join(import.meta.dirname, '../..');
  // This leaves out a path with "test" anywhere in it, folders included.
  const files = globSync('{config,desktop,local-backend,server}/**/*.ts', { cwd: root }).filter(
    (file) => !/test/.test(file),
  );
  // Only a sentence that is the first argument, in single quotes, and begins with a Chinese
  // character is taken. The white space allowed before it covers calls that are broken over two
  // lines.
  const refusals = files.flatMap((file) =>
    [...readFileSync(join(root, file), 'utf8').matchAll(REFUSAL)].map(([, text]) => text!),
  );
  assert.ok(files.length > 100);
  assert.deepEqual(
    refusals.filter((text) => !ENGLISH_DICTIONARY.has(text)),
    [],
  );
});

// A key repeated within one table has already become a single key once the module is loaded, so
// what shows up here are texts that stand in two tables, or in a table and among the labels of the
// media actions.
test('no text has two English ones, of which one would be lost', async () => {
  const files = globSync('english/*.ts', { cwd: import.meta.dirname });
  const areas = await Promise.all(files.map((file) => import(join(import.meta.dirname, file))));
  // Actions may share a label, so the labels are made unique among themselves first. Only a clash
  // with a table then counts.
  const texts = [
    ...areas.flatMap((area) => Object.values(area as object).flatMap(Object.keys)),
    ...new Set(MEDIA_ACTIONS.map(({ label }) => label)),
  ];
  const seen = new Set<string>();
  // Set.add returns the set, so its negation is false: the first sight of a text is recorded and
  // filtered out, and a second one is kept. From a, b, a only the last a remains.
  assert.deepEqual(
    texts.filter((text) => seen.has(text) || !seen.add(text)),
    [],
  );
});

test('a text gets its values, and a failure its sentence, in the language', () => {
  assert.equal(
    translateText('en', '从版本 {number} 创建新文本节点', { number: 3 }),
    'New text card from version 3',
  );
  assert.equal(
    translateText('zh', '从版本 {number} 创建新文本节点', { number: 3 }),
    '从版本 3 创建新文本节点',
  );
  // The title looks like a place for a value on purpose. It has to come out as it is, braces
  // included, in both languages.
  const node = { id: 'a', type: 'text', data: { title: '{开场}' } };
  const film = { nodes: [node], edges: [] } as unknown as CanvasDocument;
  const conflict = canvasConflict({ collection: 'nodes', id: 'a', field: 'position.x' }, film);
  const told = [translateText('zh', conflict), translateText('en', conflict)];
  assert.deepEqual(told, [
    '节点「{开场}」的位置有两份不同修改。当前修改仍保留。',
    'The card “{开场}” was changed here and elsewhere (Position). Your changes are kept.',
  ]);
  // The fault is a finding of its own within the failure, so both its sentence and the one around
  // it have to be in the language asked for.
  const drawn = (fault: string, values = {}) =>
    failure('DRAWING_SCENE_INVALID', { reason: finding(fault, values) });
  assert.equal(translateText('en', drawn('drawing_sides_odd')), 'Drawing: width and height must be even.');
  assert.equal(
    translateText('zh', drawn('drawing_layer_changed', { layer: 'layer_a1' })),
    '绘图动画：图层 layer_a1 已变化，请重新读取。',
  );
  const denied = canvasSaveFailure(new Error('SQLITE_READONLY: attempt to write'));
  const unsaved = failure('canvas_still_unsaved', { reason: denied });
  // After the first sentence the reason must follow, and without a Chinese character up to the
  // end.
  assert.match(translateText('en', unsaved), /^The canvas is not saved yet\. [^\u4e00-\u9fff]+$/);
});
