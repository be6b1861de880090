/*
 * Follows style films from the references of a message to the text for the agent, with a stub as
 * the analysing backend. The order matters: the examples chosen first feed the later calls, and
 * the signal is aborted last, since nothing is analysed after that.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ComposerReference } from '../../../config/contracts/agents/composer-references.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { prepareAgentVexloVideoInput, vexloVideoTurnInputs } from './style-examples.ts';

const film = (assetId: string, label: string, members: object = {}): ComposerReference => ({
  id: `asset:${assetId}`,
  kind: 'project-asset',
  projectId: 'p',
  label,
  assetId,
  purpose: 'motion-style-example',
  ...members,
});

test('films that show a style are told with their shots, and a gap as one', async () => {
  // The map keeps a film where it first stood but takes its last label, so "a" stays first as "Ink
  // again". "c" lacks the purpose, and "d" belongs to another project.
  const references = [
    film('a', 'Ink'),
    film('b', 'Paper'),
    film('a', 'Ink again'),
    film('c', 'Mine', { purpose: undefined }),
    film('d', 'Other', { projectId: 'q' }),
  ];
  const examples = vexloVideoTurnInputs('照这个风格做动画', 'p', references);
  assert.deepEqual(examples, [
    { assetId: 'a', label: 'Ink again' },
    { assetId: 'b', label: 'Paper' },
  ]);
  assert.deepEqual(vexloVideoTurnInputs('不要调用任何工具，说说这个风格', 'p', references), []);

  const stop = new AbortController();
  const languages: unknown[] = [];
  const backend = {
    async mediaAnalyzeVideo({ assetId, lang }: { assetId?: string; lang?: string }) {
      // Noted before the failure, so the unreadable film counts among the languages, too.
      languages.push(lang);
      if (assetId === 'b') throw failure('VEXLO_VIDEO_ASSET_CHANGED');
      return { ok: true, engine: 'vexlo-video', shotCount: 3, frames: [], contentItems: [] };
    },
  };
  const host = { projectId: 'p', backend: backend as never, signal: stop.signal, shown: { change() {} } };
  const told = await prepareAgentVexloVideoInput(examples, 'Like https://a.example/b', host);
  // The JSON is the third line, after heading and advice.
  assert.deepEqual(JSON.parse(told.split('\n')[2]!), [
    { label: 'Ink again', ok: true, engine: 'vexlo-video', shotCount: 3 },
    { label: 'Paper', ok: false, message: '视频文件已变动，请重新选择视频。' },
  ]);
  // Links are removed before looking for English letters; nothing is left here, so the language is
  // 'zh'.
  await prepareAgentVexloVideoInput(examples.slice(0, 1), 'https://a.example/b', host);
  assert.deepEqual(languages, ['en', 'en', 'zh']);
  stop.abort();
  assert.equal(await prepareAgentVexloVideoInput(examples, '', host), '');
});
