import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pageAlerts } from '../../ui/notices/alerts.ts';
import { readFirst } from './read-first.ts';

test('a program is started once its user has seen what it is, and not when he thinks better of it', async () => {
  const values = { model: 'Singer', digest: 'd', code: '/opt/python\n/opt/sing.py' };
  const sent: (readonly string[])[] = [];
  const send = async (readCode: readonly string[]) => {
    sent.push([...readCode]);
    return readCode.includes('d')
      ? { ok: true as const }
      : { ok: false as const, code: 'model_program_unread', values };
  };
  for (const isAgreed of [false, true]) {
    const answering = readFirst(send);
    await new Promise(setImmediate);
    const question = pageAlerts.current()!;
    assert.equal(question.quoted, values.code);
    assert.deepEqual(question.text, { code: 'model_program_to_read', values: { model: 'Singer' } });
    question.settle(isAgreed);
    assert.equal((await answering).ok, isAgreed);
  }
  assert.deepEqual(sent, [[], [], ['d']]);
});

test('who has pressed two cards of a downloaded workflow reads it once', async () => {
  let isRead = false;
  const press = (code: string) =>
    readFirst(async (readCode) => {
      isRead ||= readCode.includes(code);
      return isRead
        ? { ok: true as const }
        : { ok: false as const, code: 'comfy_nodes_unread', values: { digest: code, code } };
    });
  const both = Promise.all([press('a fox'), press('an owl')]);
  await new Promise(setImmediate);
  pageAlerts.current()!.settle(true);
  await new Promise(setImmediate);
  assert.equal(pageAlerts.current(), null);
  assert.ok((await both).every(({ ok }) => ok));
});
