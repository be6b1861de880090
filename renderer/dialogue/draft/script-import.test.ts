/*
 * Checks the way from a chosen file or a pasted script to roles and lines. Most tests hand a
 * string straight to the import and look at the speakers, texts and directions that come out, or
 * at the bounds beyond which it throws. The last one stops a step earlier, at the text read from a
 * file, with archives built in memory.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { zipSync } from 'fflate';
import { validAudioDialogueDraft } from '../../../config/contracts/media/dialogue-draft.ts';
import { newDialogueDraft, newLine } from './script-edits.ts';
import { readDialogueScriptFile } from './script-file.ts';
import { importDialogueScriptText, importScript } from './script-import.ts';

const NONE: ReadonlySet<string> = new Set();
const imported = (script: string) => importDialogueScriptText(newDialogueDraft(), script, NONE);

test('whoever stands before a colon speaks, also later on', () => {
  // Mixes a byte order mark, both kinds of line end, indentation and both widths of colon. '12:30
  // 出发' is read as a speaker named 12. Without a name before the colon or words behind it, a line
  // stays whole and has no role.
  const draft = imported('\uFEFF甲：你好。\r\n\n  B: hi there\n甲:走吧\n12:30 出发\n：空的\n乙：\n他走了。');
  assert.ok(validAudioDialogueDraft(draft));
  const nameOf = (roleId: string) => draft.roles.find(({ id }) => id === roleId)?.name ?? '';
  assert.deepEqual(
    draft.lines.map(({ roleId, text }) => [nameOf(roleId), text]),
    [
      ['甲', '你好。'],
      ['B', 'hi there'],
      ['甲', '走吧'],
      ['12', '30 出发'],
      ['', '：空的'],
      ['', '乙：'],
      ['', '他走了。'],
    ],
  );
  // A name may have 32 characters. With 33 the colon no longer marks a speaker.
  const long = `${'名'.repeat(33)}：话`;
  assert.deepEqual(imported(long).lines[0]?.text, long);
});

test('a shot is nobody who speaks, what happens in it is no line, and a name keeps its direction out', () => {
  // Brackets before the colon are a direction, those behind it are speech, as in '(Yes)'.
  const draft = imported('【镜头 1 00:00-00:05】\n安娜（小声）：走吧。\n镜头 2：雨\n安娜: (Yes)\nShot 3');
  assert.deepEqual(
    draft.roles.slice(1).map(({ name }) => name),
    ['安娜'],
  );
  assert.deepEqual(
    draft.lines.map(({ text, direction }) => [text, direction]),
    [
      ['走吧。', '小声'],
      ['(Yes)', ''],
    ],
  );
  const spoken = (script: string) => imported(script).lines.map(({ text }) => text);
  assert.deepEqual(spoken('甲：好。\n（他走了）\n天黑了。'), ['好。', '天黑了。']);
  // Without the shot marks no line has a speaker, so nothing is dropped as mere action.
  assert.deepEqual(spoken('Shot 1: It was a dark night.\nShot 2: It rained.'), [
    'It was a dark night.',
    'It rained.',
  ]);
});

test('a script that doesn’t fit changes nothing, and blank lines make room for one that does', () => {
  // The first line is blank and gives way, the second is blank but kept by its id, and the third
  // has a direction, which keeps it from being blank.
  const draft = { ...newDialogueDraft(), lines: [newLine(), newLine(), newLine({ direction: '轻声' })] };
  assert.equal(importDialogueScriptText(draft, ' \n\n', NONE), draft);
  const kept = importDialogueScriptText(draft, '话', new Set([draft.lines[1]!.id]));
  assert.deepEqual(
    kept.lines.map(({ text, direction }) => text || direction),
    ['', '轻声', '话'],
  );
  // The role that the draft starts with counts too: 15 speakers make 16 roles, which still fit,
  // and one more is refused.
  const speakers = (count: number) => Array.from({ length: count }, (_, at) => `人${at}：话`).join('\n');
  assert.equal(imported(speakers(15)).roles.length, 16);
  assert.throws(() => imported(speakers(16)), /角色或台词数量超出范围/);
  assert.throws(() => imported('话\n'.repeat(81)), /角色或台词数量超出范围/);
  assert.throws(() => imported('话'.repeat(160_001)), /正文过长/);
});

test('the first script brings its own roles', () => {
  const rolesOf = (script: string) => importScript(newDialogueDraft(), script).roles.map(({ name }) => name);
  assert.deepEqual(rolesOf('甲：好。\n乙：走。'), ['甲', '乙']);
  assert.deepEqual(rolesOf('只是一句话。'), ['角色一']);
  // A chosen voice makes the first role the user's own, so it stays beside the new one.
  const cast = { ...newDialogueDraft(), roles: [{ id: 'role-1', name: '角色一', voiceId: 'default' }] };
  assert.equal(importScript(cast, '甲：好。').roles.length, 2);
});

/**
 * The ending in capitals checks that case doesn't matter.
 */
const word = (members: Record<string, Uint8Array>) => new File([zipSync(members)], '剧本.DOCX');

test('a text is read as it was written, and a file that can’t be one is refused', async () => {
  // The same kind of text in different encodings, the last with a byte order mark. Line ends come
  // through unchanged; the import deals with them.
  const texts: [bytes: number[], text: string][] = [
    [[...new TextEncoder().encode('甲：好\r\n')], '甲：好\r\n'],
    [[0xbc, 0xd7, 0xa3, 0xba, 0xba, 0xc3], '甲：好'],
    [[0xff, 0xfe, 0x32, 0x75], '甲'],
  ];
  for (const [bytes, text] of texts) {
    const file = new File([new Uint8Array(bytes)], '剧本.txt');
    assert.deepEqual(await readDialogueScriptFile(file), { format: 'text', text });
  }
  const body = 'word/document.xml';
  // The oversized body is all zeros and packs small, so it passes the bound of the archive and
  // fails on its unpacked size.
  const refused: [file: File, message: RegExp][] = [
    [new File([new Uint8Array(1024 ** 2 + 1)], 'a.txt'), /剧本文件过大/],
    [new File(['no archive'], 'a.docx'), /Word 正文过大或格式无效/],
    [word({ 'word/other.xml': new Uint8Array(1) }), /没有可读取的正文/],
    [word({ [body]: new Uint8Array(8 * 1024 ** 2 + 1) }), /Word 正文过大或格式无效/],
  ];
  for (const [file, message] of refused) await assert.rejects(readDialogueScriptFile(file), message);
});
