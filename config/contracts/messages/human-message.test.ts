/*
 * Errors and bare strings go through the same check: plain Chinese comes back trimmed, and the
 * rest becomes the fallback '-'.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { humanMessage } from './human-message.ts';

test('only plain Chinese sentences are shown', () => {
  const shown = ['等待工作区操作写入超时。', 'JSON 与 ComfyUI 的 SRT（第 2 段）…', '  未能保存。 '];
  for (const text of shown) assert.equal(humanMessage(new Error(text), '-'), text.trim());
  const hidden = [
    '',
    'write failed',
    '写入 C:\\a 失败',
    '写入 /home/a 失败',
    '无法打开 https://a.test',
    '失败 EACCES',
    '失败 E_NOT_1',
    '<b>失败</b>',
    '字'.repeat(801),
  ];
  // The 801 characters are plain Chinese and fail by length alone.
  for (const text of hidden) assert.equal(humanMessage(text, '-'), '-', text);
});
