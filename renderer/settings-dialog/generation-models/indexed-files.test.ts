/*
 * Checks order and reasons together: files without a problem come first, and each group keeps the
 * order in which the models were given.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { indexedFiles } from './indexed-files.ts';

test('every file is listed, with why it is of no use unless a product runs on it', () => {
  const models = [
    { id: 'a', name: 'odd.safetensors' },
    { id: 'b', name: 'voice.pth', compatibility: { status: 'runtime-missing' } },
    {
      id: 'e',
      name: 'speech.safetensors',
      compatibility: {
        status: 'adapter-required',
        runtimeConfigurationIssue: 'QWEN_TTS_COMPATIBLE_PYTHON_MISSING',
      },
    },
    { id: 'c', name: 'film.gguf', compatibility: { status: 'adapter-required' } },
    { id: 'd', name: 'talker.pt', compatibility: { status: 'runtime-configured' } },
  ];
  // The status of 'c' alone would give a problem; being named by a dependency, not the primary, is
  // enough to lift it. 'd' is in no product and passes because its status has no text.
  const product = { primary: { modelIds: [] }, dependencies: [{ modelIds: ['c'] }] };
  const listed = indexedFiles(models as never, { products: [product] } as never);
  assert.deepEqual(
    listed.map(({ name, problem }) => [name, problem]),
    [
      ['film.gguf', undefined],
      ['talker.pt', undefined],
      ['odd.safetensors', '没有认出这是什么模型'],
      ['voice.pth', '缺少运行它的程序'],
      ['speech.safetensors', { code: 'QWEN_TTS_COMPATIBLE_PYTHON_MISSING', values: {} }],
    ],
  );
});
