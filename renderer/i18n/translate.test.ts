import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { ENGLISH_DICTIONARY } from './english-dictionary.ts';
import { availabilityReasonLabel, translateShown, translateText } from './translate.ts';

/** Tests, the page of pieces, the dictionary itself, what is said to agents, and how the ledger names edits. */
const NOT_SHOWN =
  /\.test\.ts$|^renderer\W(?:gallery|i18n)\W|(?:agent|canvas)-edits\.ts$|shell\Wmodel-adaptation|nodes\W\w+\W(?:text-generation|output-settings)/;
const COMMENT = /\/\*[\s\S]*?\*\/|(?<=^|\s)\/\/.*$/gm;
/** The names of languages stand in their own. */
const CHINESE_TEXT = /'(?!简体中文')([^'\n]*[\u4e00-\u9fff][^'\n]*)'/g;

test('a text without an English entry stays Chinese', () => {
  assert.equal(translateText('en', '取消'), 'Cancel');
  assert.equal(translateText('en', '没有译文'), '没有译文');
  assert.equal(translateText('en', 'constructor'), 'constructor');
  assert.equal(translateText('zh', '取消'), '取消');
  const reasons = [' disabled ', ' unknown ', '', 3, null].map((reason) => availabilityReasonLabel(reason));
  assert.deepEqual(reasons, ['已停用', '当前不可用', '当前不可用', '当前不可用', '当前不可用']);
});

test('every text that the page shows has an English one', () => {
  const root = join(import.meta.dirname, '../..');
  const files = globSync('{renderer,config/canvas-model}/**/*.{ts,tsx}', { cwd: root }).filter(
    (file) => !NOT_SHOWN.test(file),
  );
  const missing = files.flatMap((file) => {
    const code = readFileSync(join(root, file), 'utf8').replaceAll(COMMENT, '');
    const texts = [...code.matchAll(CHINESE_TEXT)].flatMap(([, text]) => text ?? []);
    return texts.filter((text) => !ENGLISH_DICTIONARY.has(text)).map((text) => `${file}: ${text}`);
  });
  assert.ok(files.length > 100);
  assert.deepEqual(missing, []);
});

test('a sentence with a name in it is English around the name', () => {
  const cases = [
    [
      '节点「开场」的位置有两份不同修改。当前修改仍保留。',
      'The node “开场” was changed here and elsewhere (Position). Your changes are kept.',
    ],
    [
      '画布更改尚未保存。项目目录无法写入，画布修改仍保留。恢复写入权限后可再次保存。',
      /^The canvas is not saved yet\. [^\u4e00-\u9fff]+$/,
    ],
  ] as const;
  for (const [chinese, english] of cases) {
    const shown = translateShown('en', chinese);
    if (typeof english === 'string') assert.equal(shown, english);
    else assert.match(shown, english);
  }
});
