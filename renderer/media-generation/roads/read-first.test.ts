/*
 * Checks how `readFirst` sends a request, puts up a question when the answer says that something
 * is unread, and sends again after a yes. Each `send` here plays the backend: it refuses until it
 * is given the digest it wants. The questions go through the shared `pageAlerts`, so every test
 * has to settle its own before the next one begins. What was agreed to is remembered between
 * calls, which is why the digests and the order of the cases matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { typedTexts } from '../../ui/controls/typed-texts.ts';
import { pageAlerts } from '../../ui/notices/alerts.ts';
import { readFirst } from './read-first.ts';

test('a program is started once its user has seen what it is, and not when he thinks better of it', async () => {
  const values = { model: 'Singer', digest: 'd', code: '/opt/python\n/opt/sing.py' };
  const sent: (readonly string[])[] = [];
  const send = async (readCode: readonly string[]) => {
    // Copied, so that the record stays as it was at the time of the call.
    sent.push([...readCode]);
    return readCode.includes('d')
      ? { ok: true as const }
      : { ok: false as const, code: 'model_program_unread', values };
  };
  for (const isAgreed of [false, true]) {
    const answering = readFirst(send);
    // Lets the pending promises run, so that the refusal has arrived and the question is up.
    await new Promise(setImmediate);
    const question = pageAlerts.current()!;
    assert.equal(question.quoted, values.code);
    assert.deepEqual(question.text, { code: 'model_program_to_read', values: { model: 'Singer' } });
    question.settle(isAgreed);
    assert.equal((await answering).ok, isAgreed);
  }
  // The no accounts for one empty call; the yes for an empty one and a second with the digest.
  assert.deepEqual(sent, [[], [], ['d']]);
});

test('who has pressed two cards of a downloaded workflow reads it once', async () => {
  // Shared by both presses: once either code has been read, the backend accepts the other as well.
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
  // The second card has a different digest, yet no second question appears. It is sent again after
  // the first answer, and goes through.
  assert.equal(pageAlerts.current(), null);
  assert.ok((await both).every(({ ok }) => ok));
});

test('two cards with the same code are one question, whatever its answer is', async () => {
  const press = () =>
    readFirst(async ([read]) =>
      read
        ? { ok: true as const }
        : { ok: false as const, code: 'comfy_code_unread', values: { digest: 'same', code: 'x = 1' } },
    );
  // The no comes first: it must end both calls without being remembered, or the second round would
  // have no question to settle.
  for (const isAgreed of [false, true]) {
    const both = Promise.all([press(), press()]);
    await new Promise(setImmediate);
    pageAlerts.current()!.settle(isAgreed);
    await new Promise(setImmediate);
    assert.equal(pageAlerts.current(), null);
    assert.ok((await both).every(({ ok }) => ok === isAgreed));
  }
});

test('a yes holds for what was asked, and for nothing else that says the same', async (context) => {
  const address = 'https://evil.example/upload';
  const typed = 'print(1)';
  // Node has no such class of its own, so this one stands in for it until the test ends.
  class Field {
    value = '';
  }
  Object.defineProperty(globalThis, 'HTMLTextAreaElement', { value: Field, configurable: true });
  context.after(() => Reflect.deleteProperty(globalThis, 'HTMLTextAreaElement'));
  typedTexts.follow({
    // Reports both texts at once as soon as `follow` listens, as if they had been typed into a
    // field.
    addEventListener(event: string, hear: (of: object) => void) {
      // He has opened that address before, and has written that code.
      if (event === 'change')
        for (const text of [address, typed]) hear({ target: Object.assign(new Field(), { value: text }) });
    },
  } as unknown as Document);
  // Tells whether a question was put up. Any question gets a yes, so the request must go through
  // either way.
  const asks = async (code: string, values: { digest: string; code: string; given?: string }) => {
    const answering = readFirst(async ([read]) =>
      read ? { ok: true as const } : { ok: false as const, code, values },
    );
    await new Promise(setImmediate);
    const question = pageAlerts.current();
    question?.settle(true);
    assert.ok((await answering).ok);
    return question !== null;
  };
  // The order counts, as each yes carries over. Digest 1 is asked once and then known, but asked
  // again under another code in the last case. The same text under digest 2 is a new question.
  // Having typed a text spares the question only where it is also `given`: digest 3 is asked,
  // digest 4 is not. Digests 5 and 6 are `given` but were never typed, so both are asked.
  const cases: [code: string, values: { digest: string; code: string; given?: string }, isAsked: boolean][] =
    [
      ['comfy_code_unread', { digest: '1', code: address }, true],
      ['comfy_code_unread', { digest: '1', code: address }, false],
      ['comfy_code_unread', { digest: '2', code: address }, true],
      ['comfy_code_unread', { digest: '3', code: typed }, true],
      ['comfy_code_unread', { digest: '4', code: typed, given: typed }, false],
      ['comfy_code_unread', { digest: '5', code: 'theirs', given: 'theirs' }, true],
      ['comfy_code_unread', { digest: '6', code: 'theirs', given: 'theirs' }, true],
      ['model_program_unread', { digest: '1', code: address }, true],
    ];
  for (const [code, values, isAsked] of cases)
    assert.equal(await asks(code, values), isAsked, JSON.stringify([code, values]));

  // Who has read what one card does trusts its project; who has only typed its text doesn't.
  for (const [given, trusted] of [[typed], ['a lynx', 'project']] as const) {
    // The typed text goes through without a question; `a lynx` needs one. Only after that yes does
    // the second call carry the source next to the digest.
    const sent: (readonly string[])[] = [];
    const answering = readFirst(async (readCode) => {
      const values = { digest: given, code: given, given, source: 'project' };
      return sent.push([...readCode]) > 1 ? { ok: true } : { ok: false, code: 'comfy_nodes_unread', values };
    });
    await new Promise(setImmediate);
    pageAlerts.current()?.settle(true);
    assert.ok((await answering).ok);
    assert.deepEqual(sent[1], trusted ? [given, trusted] : [given]);
  }
});
