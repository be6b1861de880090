/*
 * Checks which failures speech recognition gives when something it needs is missing or altered,
 * and how the Python worker cleans the segments it has heard. The first test leads one runtime
 * through a sequence that spoils its installation step by step, so its steps can't change places.
 * The second test calls the worker's own function in a real Python process.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { installListener } from '../../../stand-ins/listeners/listening-installation.ts';
import { createVideoSubtitleRuntime } from './whisper-subtitles.ts';

test('nobody listens without a program, or with weights that are not the reviewed ones', async (t) => {
  const { root, env, starts, remove } = installListener();
  t.after(remove);
  const folders = { workerRoot: join(root, 'workers'), configRoot: join(root, 'config') };
  const { resolveRuntime, transcribe } = createVideoSubtitleRuntime({ ...folders, env });
  const { model, settings } = await resolveRuntime();
  assert.equal(settings.model.fileName, 'ears.pt');

  const job = { audio: join(root, 'nothing.wav'), workDir: root, language: 'en', duration: 1 };
  await assert.rejects(transcribe(job), ({ message, cause }: Error) => {
    assert.match(String(cause), /CalledProcessError/);
    return message === '字幕识别失败，请检查本地 Whisper 环境和权重。';
  });
  // The count is still one at the end: altered weights, absent weights and a bad configuration are
  // refused before a program starts.
  assert.equal(starts().length, 1);
  // The same runtime accepted this file a moment ago, so an earlier proof must not outlast a
  // change of the content.
  writeFileSync(model, 'other weights');
  await assert.rejects(transcribe(job), {
    message: '字幕识别权重不完整或与配置不一致，请检查原模型文件。',
  });
  rmSync(model);
  await assert.rejects(transcribe(job), {
    message: '字幕识别需要本地 Whisper 环境和模型，请配置语音识别 Python 与权重路径。',
  });
  const unset = createVideoSubtitleRuntime({ ...folders, env, config: { engine: 'whisper' } });
  await assert.rejects(unset.resolveRuntime(), { message: '字幕识别配置无效。' });
  assert.equal(starts().length, 1);
});

test('what a model takes the silence after the end for is no part of a transcript', () => {
  const heard = [
    { start: 0, end: 2, text: ' Hello ' },
    { start: 4, end: 7, text: 'there' },
    { start: 7, end: 9, text: 'Thanks for watching' },
  ];
  const workers = join(import.meta.dirname, '../../../workers/video-subtitles');
  const program =
    'import json, sys; import transcribe; print(json.dumps(transcribe.clean_segments(*json.load(sys.stdin))))';
  // With a duration of 5, the segment from 4 to 7 is cut to end at 5, and the one that begins at 7
  // is dropped.
  const written = execFileSync('python3', ['-B', '-c', program], {
    cwd: workers,
    input: JSON.stringify([heard, 5]),
    encoding: 'utf8',
  });
  assert.deepEqual(JSON.parse(written), [
    { start: 0, end: 2, text: 'Hello' },
    { start: 4, end: 5, text: 'there' },
  ]);
});
