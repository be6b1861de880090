/*
 * Checks the messages for tool lines that can't be parsed, and the result of one that can.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { messageFor } from '../../../../../config/contracts/messages/message-for.ts';
import { parseCliToolLines } from './cli-tool-lines.ts';

test('a line that can not be understood is named by its number', () => {
  // In the second case the blank line is dropped before counting, so the line typed third is
  // reported as number 2.
  const cases: [text: string, said: string][] = [
    ['text.count | x | …', '第 1 行的权限只能是“读”或“写”'],
    ['text.count | 读 | 数字\n\ntext | 读 | 数字', '第 2 行应为“工具名 | 读/写 | 说明”'],
    ['text.count | 读 | a\ntext.count | 写 | b', 'CLI 工具名不能重复。'],
    [' \n', 'CLI 插件至少需要声明一个 Agent 工具。'],
  ];
  for (const [text, said] of cases) {
    assert.throws(
      () => parseCliToolLines(text),
      (error) => messageFor(error, 'zh') === said,
      text,
    );
  }
  // Permission words ignore case, and bars after the second one stay in the description.
  const [tool] = parseCliToolLines('file.save | WRITE | Saves | all of it');
  assert.deepEqual(
    [tool?.mutates, tool?.requiresApproval, tool?.description],
    [true, true, 'Saves | all of it'],
  );
});
