/*
 * Checks how sample videos get from a message to the agent: which references and links count as
 * examples, what is asked of the backend for each, and what text and pictures come out. Fake
 * backends record the requests and answer or throw by source. A video that can't be analysed has
 * to end up as an entry with a message, without spoiling the others. Only a single analysis asked
 * for directly rejects.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ComposerReference } from '../../../../config/contracts/agents/composer-references.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  analyzeAgentVideo,
  linkedStyleExamples,
  prepareAgentVexloVideoInput,
  vexloVideoTurnInputs,
} from './agentVexloVideoInput.ts';

/**
 * The members come last, so an explicit undefined takes the purpose away again.
 */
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
  // The asset 'a' is there twice and gives one example, in the place of the first and with the
  // label of the second. 'c' has no purpose and 'd' belongs to another project, so both are left
  // out.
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
  // The message asks for no tools to be called, so there is nothing to analyse, although the
  // references are the same.
  assert.deepEqual(vexloVideoTurnInputs('不要调用任何工具，说说这个风格', 'p', references), []);

  const stop = new AbortController();
  const languages: unknown[] = [];
  const backend = {
    async mediaAnalyzeVideo({ assetId, lang }: { assetId?: string; lang?: string }) {
      languages.push(lang);
      // One of the two fails, to show that its error becomes an entry and doesn't reject the
      // whole.
      if (assetId === 'b') throw failure('VEXLO_VIDEO_ASSET_CHANGED');
      return { ok: true, engine: 'vexlo-video', shotCount: 3, frames: [], contentItems: [] };
    },
  };
  const host = { projectId: 'p', backend: backend as never, signal: stop.signal, shown: { change() {} } };
  const { context: told, media } = await prepareAgentVexloVideoInput(
    examples,
    'Like https://a.example/b',
    host,
  );
  assert.deepEqual(media, []);
  // The third line of the context is the JSON, with one entry for each example in their order.
  // Empty frames and contentItems don't appear in it.
  assert.deepEqual(JSON.parse(told.split('\n')[2]!), [
    { label: 'Ink again', ok: true, engine: 'vexlo-video', shotCount: 3 },
    { label: 'Paper', ok: false, message: '视频文件已变动，请重新选择视频。' },
  ]);
  await prepareAgentVexloVideoInput(examples.slice(0, 1), 'https://a.example/b', host);
  // The words around the link decide the language: 'Like' gives 'en' for both examples. A message
  // that is nothing but a link gives 'zh'.
  assert.deepEqual(languages, ['en', 'en', 'zh']);
  stop.abort();
  // A stopped turn gets an empty context and no error.
  assert.equal((await prepareAgentVexloVideoInput(examples, '', host)).context, '');
});

const PICTURE = { type: 'inputImage', imageUrl: 'data:image/png;base64,AAAA' };
const REPORT = { ok: true, engine: 'vexlo-video', shotCount: 2 };
const SEEN = { ...REPORT, frames: [{ atSec: 1 }], contentItems: [PICTURE], sourceSha256: 'a'.repeat(64) };

test('the first link that can be seen is shown, and each gap says what to do', async () => {
  const asked: { url?: string; includeFrames?: boolean }[] = [];
  // An object is returned as the answer, a string is thrown as the message of an error. The order
  // of the keys is the order in which the examples are passed.
  const answers: Record<string, object | string> = {
    'https://a.example/unseen.mp4': { ...REPORT, frameError: 'VEXLO_VIDEO_FRAMES_UNAVAILABLE' },
    'https://a.example/seen.mp4': SEEN,
    'https://a.example/next.mp4': REPORT,
    'https://www.douyin.com/video/1': 'VEXLO_VIDEO_PLATFORM_UNAVAILABLE',
    'https://www.tiktok.com/@a/video/1': 'VEXLO_VIDEO_PLATFORM_UNAVAILABLE',
    'https://a.example/large.mp4': 'BROWSER_IMPORT_MEDIA_TOO_LARGE: 2 GB',
    'https://a.example/odd.mp4': 'socket hang up',
  };
  const backend = {
    async mediaAnalyzeVideo(request: { url?: string; includeFrames?: boolean }) {
      asked.push(request);
      const answer = answers[request.url!]!;
      if (typeof answer === 'string') throw new Error(answer);
      return answer;
    },
  } as never;
  const host = { projectId: 'p', backend, signal: new AbortController().signal, shown: { change() {} } };
  const examples = Object.keys(answers).map((url) => ({ url, label: url }));
  const { context, media } = await prepareAgentVexloVideoInput(examples, 'Like these', host);
  // Frames are asked for until a video brings a picture. The first answers with a frameError, so
  // the second is asked too; that one has a picture, and the other five are analysed without.
  assert.deepEqual(
    asked.map(({ includeFrames }) => includeFrames === true),
    [true, true, false, false, false, false, false],
  );
  assert.equal(media.length, 1);
  assert.match(media[0]!.callId, /^public-video:/);
  // The picture is handed over with its source, so it can be told which video it shows.
  assert.deepEqual(JSON.parse(String(media[0]!.content)).source, {
    url: 'https://a.example/seen.mp4',
    sha256: 'a'.repeat(64),
  });
  const told: { message?: string; frames?: unknown }[] = JSON.parse(context.split('\n')[2]!);
  // Pictures travel in media alone, so the text of the context stays free of them.
  assert.ok(told.every((each) => !('frames' in each) && !('contentItems' in each)));
  const gaps = ['抖音未向', '平台暂时无法', '链接视频超过', '未能取得或分析'];
  // The first three were answered, so the gaps begin at the fourth. The first two of these fail
  // with the same code and still get different messages, because their links lead to different
  // platforms.
  told.slice(3).forEach(({ message }, index) => {
    assert.ok(message!.startsWith(gaps[index]!), message);
  });

  // The link ends before the Chinese full stop, and its fragment '#t=3' is dropped.
  const sample = '风格示例视频：https://a.example/seen.mp4#t=3。用视频分析工具';
  assert.deepEqual(
    linkedStyleExamples(sample).map((example) => 'url' in example && example.url),
    ['https://a.example/seen.mp4'],
  );
});

test('a film is analysed by one source, and its link without what only tracks people', async () => {
  const asked: object[] = [];
  const backend = {
    async mediaAnalyzeVideo(request: object) {
      asked.push(request);
      return SEEN;
    },
  } as never;
  const result = await analyzeAgentVideo('p', { url: 'https://a.example/seen.mp4#x' }, backend);
  assert.equal(result.url, 'https://a.example/seen.mp4');
  assert.equal('contentItems' in result, false);
  // Without a message to go by, the language is 'zh', and frames are asked for.
  assert.partialDeepStrictEqual(asked[0], { lang: 'zh', includeFrames: true });
  // No source, two sources at once, and a link that isn't to a video file.
  const refused = [{}, { assetId: 'a', url: 'https://a.example/b.mp4' }, { url: 'https://a.example/page' }];
  for (const params of refused) {
    await assert.rejects(analyzeAgentVideo('p', params, backend), { code: 'VEXLO_VIDEO_SOURCE_INVALID' });
  }
  // Still the one request from above: the refused calls never reached the backend.
  assert.equal(asked.length, 1);
});
