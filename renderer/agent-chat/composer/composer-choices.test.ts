/*
 * Checks the rules behind the composer's choices: which model answers, how models are named, and
 * how skills are sorted, named and imported. The import tests run against a test backend and the
 * real page alerts. Each starts an import without awaiting it, waits for the alert, reads what it
 * quotes and settles it, which lets the import finish.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { testBackend } from '../../backend/test-backend.ts';
import { pageAlerts } from '../../ui/notices/alerts.ts';
import { resolveAgentModel, shortenModelLabel } from '../agent-models.ts';
import { agreesToSkill, importSkillFile, skillMatchesCategory, skillNameOf } from './composer-skill-rules.ts';

test('who answers: the chosen one, or a default that may', () => {
  const models = [
    { id: 'codex', tier: 'cli' },
    { id: 'off', tier: 'api', enabled: false },
    { id: 'cloud', tier: 'api' },
  ];
  const reasonOf = (choice: object) => {
    const { providerId, reason } = resolveAgentModel({ models, ...choice });
    return `${providerId} ${reason}`;
  };
  // A model chosen by hand may be of the "cli" tier. A default may be so only with
  // `requireApiTier: false`, and a chosen id that isn't in the list falls back to the default.
  assert.equal(reasonOf({ explicitId: 'codex' }), 'codex explicit');
  assert.equal(reasonOf({ explicitId: 'gone', configuredDefaultId: 'cloud' }), 'cloud configured-default');
  assert.equal(reasonOf({ configuredDefaultId: 'codex' }), 'undefined unavailable');
  assert.equal(reasonOf({ configuredDefaultId: 'codex', requireApiTier: false }), 'codex configured-default');
});

test('models have short names', () => {
  // A label is split at its dot into provider and model; with a model alone the provider is
  // unnamed. Hyphens become blanks, so "4-5" reads "4 5" and not "4.5".
  const cases: [{ label?: string; model?: string }, string, string][] = [
    [{ label: 'Codex · gpt-5.1-codex-mini' }, 'Codex', 'GPT-5.1 Codex Mini'],
    [{ model: 'deepseek-v4.1-flash' }, '未命名服务商', 'DeepSeek V4.1 Flash'],
    [{ model: 'claude-sonnet-4-5' }, '未命名服务商', 'Claude Sonnet 4 5'],
    [{ model: 'gemini-2.5-pro' }, '未命名服务商', 'Gemini 2.5 Pro'],
    [{}, '未命名服务商', '未命名服务商'],
  ];
  for (const [record, provider, model] of cases)
    assert.deepEqual(shortenModelLabel(record), { provider, model });
});

test('a skill is found by its category, named by its head, and installed only when it can be read', async () => {
  const skill = { name: '分镜助手', summary: 'Storyboard ideas', source: 'user' };
  // Nothing in the skill says "短剧漫剧", so that category is met through its words, while "我的" goes
  // by where the skill comes from.
  const found = ['短剧漫剧', '精选', '我的', '全部'].filter((each) => skillMatchesCategory(skill, each));
  assert.deepEqual(found, ['短剧漫剧', '我的', '全部']);
  assert.equal(skillNameOf('---\nname: film-shot\n---\n', 'x.md'), 'film-shot');
  // Without a name in the front matter the file name counts, less its extension; the heading is
  // not used.
  assert.equal(skillNameOf('# Shots', 'My Shots.markdown'), 'My Shots');
  const installed: unknown[] = [];
  const backend = testBackend({ skillImport: async (given: unknown) => void installed.push(given) });
  const unreadable = { name: 'a.md', text: () => Promise.reject(new Error('gone')) };
  // A file that can't be read gives an answer with a reason instead of throwing. It also comes
  // before any question, or this line would wait for an alert that nobody settles.
  assert.equal((await importSkillFile(unreadable, backend)).values.reason, '文件不可读');
  const bring = () => importSkillFile({ name: 'a.md', text: async () => 'Order four films' }, backend);
  // Refusal goes first: the check at the top of the second round then shows that it installed
  // nothing.
  for (const isAgreed of [false, true]) {
    assert.deepEqual(installed, []);
    const answer = bring();
    // The alert comes up only after the file has been read, so each round of waiting has to let
    // other work run.
    while (!pageAlerts.current()) await setImmediate();
    assert.equal(
      pageAlerts.current()!.quoted,
      'a\n\nSKILL.md\nOrder four films',
      'whoever imports it reads it',
    );
    pageAlerts.current()!.settle(isAgreed);
    assert.equal((await answer).isDone, isAgreed);
  }
  assert.equal(installed.length, 1);
});

test('who imports a skill reads each text of it that agents can read', async () => {
  // With latin1 each character becomes one byte, so "\xff" is a byte that can't occur in UTF-8.
  const file = (path: string, bytes: string) => ({
    path,
    dataBase64: Buffer.from(bytes, 'latin1').toString('base64'),
  });
  const files = [file('SKILL.md', 'Order four films\xff'), file('cover.png', '\x89PNG\x00\x00')];
  const answer = agreesToSkill({ name: 'a', files });
  while (!pageAlerts.current()) await setImmediate();
  // The broken byte is shown as a replacement character, and the picture, which is no text, only
  // by its path.
  assert.equal(pageAlerts.current()!.quoted, 'a\n\nSKILL.md\nOrder four films\ufffd\n\ncover.png');
  pageAlerts.current()!.settle(true);
  assert.equal(await answer, true);
  // Whoever installs it would read this all the same.
  const odd = { path: 'SKILL.md', dataBase64: `*${files[0]!.dataBase64}` };
  // The stray "*" makes it fail outright; no alert is settled here, so the refusal can't depend on
  // an answer.
  await assert.rejects(agreesToSkill({ name: 'a', files: [odd] }), { message: 'invalid_skill_package' });
});
