import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  branchTitle,
  cleanConversationTitle,
  conversationTitleRequestId,
  fallbackConversationTitle,
  forbidsConversationTitle,
} from './conversation-title.ts';

test('a conversation is called by its first words, or by what a model makes of them', () => {
  const source = '给春天的短片想三个不同的开头和结尾，再选一个';
  assert.equal(fallbackConversationTitle(source), '给春天的短片想三个不同的开头和结尾，…');
  assert.equal(fallbackConversationTitle(' \n '), '新建对话');
  const answers: [answer: string, title: string][] = [
    ['标题：春天的开头', '春天的开头'],
    ['\n# “A spring film”\nand more', 'A spring film'],
    ['```text "Spring" ```', 'Spring'],
    ['```\n```', fallbackConversationTitle(source)],
    ['x'.repeat(30), 'x'.repeat(24)],
  ];
  for (const [answer, title] of answers) assert.equal(cleanConversationTitle(answer, source), title, answer);
  assert.equal(conversationTitleRequestId('chat_1:2'), 'title-chat_1-2');
  assert.equal(conversationTitleRequestId(''), 'title-conversation');
});

test('who wants no title gets none', () => {
  const texts: [text: string, isForbidden: boolean][] = [
    ['不要自动生成标题', true],
    ['画一张图，无标题', true],
    ["Don't rename the chat title", true],
    ['Please, no automatic titles', true],
    ['不要标题党', false],
    ['Make a title card', false],
  ];
  for (const [text, isForbidden] of texts) assert.equal(forbidsConversationTitle(text), isForbidden, text);
});

test('each branch has a name of its own', () => {
  const taken = new Set(['Trip（分支）', 'Trip（分支 2）']);
  assert.equal(branchTitle('Trip（分支）', taken), 'Trip（分支 3）');
  assert.equal(branchTitle('Trip', new Set()), 'Trip（分支）');
});
