/*
 * Runs the read and write methods for file texts against one text held in memory, which the fake
 * backend serves and replaces. The two methods come from one call of createFileTextMethods, so the
 * write knows how far the read has got. The steps build on each other: refused writes while a part
 * is unread, a changed passage, reading on to the end, and then writes of a whole new text. Their
 * order matters, since each leaves behind the stored text and the reading progress that the next
 * one starts from.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import { canvas } from '../../../local-backend/repositories/database/test-project.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { receiptResultText } from '../turns/receipt-text.ts';
import type { MethodCall } from './agent-method.ts';
import { createFileTextMethods } from './file-text-methods.ts';

test('of a long file one word changes, and the rest stays to the letter', async () => {
  const line = '\uFEFF/home/ada/film.md: the ring bearer $100 密码\r\n';
  // 45 characters times 25,000 and 7 more make 1,125,007, far more than one read returns.
  const long = `${line.repeat(25_000)}the end`;
  let stored = long;
  const backend = testBackend({
    projectOpen: async () => ({ document: canvas(), revision: 1 }),
    projectFileContentRead: async ({ assetId }: JsonObject) => ({
      projectId: 'film',
      assetId,
      content: stored,
      sha256: sha256Hex(stored),
    }),
    projectFileContentWrite: async ({ content, expectedSha256 }: JsonObject) => {
      if (expectedSha256 !== sha256Hex(stored)) return { ok: false, error: 'file_content_changed' };
      stored = String(content);
      return { ok: true, revision: 2, ledgerId: 1, asset: { sha256: sha256Hex(stored) } };
    },
  });
  const [read, write] = createFileTextMethods();
  const place = { projectId: 'film', canvasId: 'film' };
  const call = { place, actionId: 'a', backend } as unknown as MethodCall;
  const told = async (params: JsonObject) => {
    const { data } = await read!.execute({ assetId: 'asset:notes', ...params }, call);
    return JSON.parse(
      receiptResultText({ method: 'file.content.read', status: 'succeeded', data: data as object }),
    );
  };
  // The hash is taken from the text as it stands at the call, so none of these writes is refused
  // for a stale expectedSha256.
  const change = (params: JsonObject) =>
    write!.execute({ assetId: 'asset:notes', expectedSha256: sha256Hex(stored), ...params }, call);

  const first = await told({});
  assert.equal(first.content, long.slice(0, first.end));
  assert.deepEqual(first.nextRead.params, { assetId: 'asset:notes', offset: first.end, length: 10_000 });
  await assert.rejects(change({ content: first.content }), { code: 'FILE_NOT_WHOLLY_READ' });
  await assert.rejects(change({}), { code: 'INVALID_PARAMS' });
  const passage = (oldText: string) => ({ replacements: [{ oldText, newText: 'The End' }] });
  // 'ring' stands in the text 25,000 times, 'the end' once; a passage has to be found as often as
  // expected.
  await assert.rejects(change(passage('ring')), { code: 'WORKSPACE_PATCH_OCCURRENCE_CONFLICT' });
  await change(passage('the end'));
  // Compared inside assert.ok, so that a failure doesn't print a diff of a million characters.
  assert.ok(stored === long.replace('the end', 'The End'));

  let next: JsonObject | undefined = {};
  // Starts at the beginning again and follows nextRead until an answer comes without one, which is
  // the end of the text.
  while (next) next = (await told(next)).nextRead?.params;
  await change({ content: 'short' });
  assert.equal(stored, 'short');
  // Needs no new read: the write of 'short' carried the reading progress over to its hash.
  await change({ content: 'shorter' });
  assert.equal(stored, 'shorter');
});
