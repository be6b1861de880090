/*
 * Fixes how a schema treats values: `holds` answers yes or no, `required` returns the value or
 * throws a code, and `read` saves what it can of damaged data. The first two tests share the card
 * schema; the later ones build small schemas of their own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import * as s from './schema.ts';

const SLOT = s.record({ id: s.text, url: s.optional(s.text) });
/**
 * Only the title has its own code. Faults elsewhere are reported with the code that the caller
 * hands to `required`.
 */
const CARD = s.record({
  title: s.coded('title_invalid', s.textUpTo(5)),
  status: s.optional(s.oneOf('idle', 'ready')),
  slots: s.optional(s.list(SLOT, 0, 2)),
  notes: s.optional(s.byName(s.number)),
});

test('a record holds what was said of it, and whatever else it likes', () => {
  const card = { title: 'Sea', status: 'idle', slots: [{ id: 'a' }], notes: { b: 1 }, later: [1] };
  const cases: [unknown, string?][] = [
    [card],
    [{ title: 'Sea' }],
    [{ ...card, title: 'Seaside' }, 'title_invalid'],
    [{ ...card, status: 'lost' }, 'card_invalid'],
    [{ ...card, slots: [{ id: 'a' }, { id: 'b' }, { id: 'c' }] }, 'card_invalid'],
    [{ ...card, slots: [{ id: 1 }] }, 'card_invalid'],
    [{ ...card, notes: { b: '1' } }, 'card_invalid'],
    [[], 'card_invalid'],
    [undefined, 'card_invalid'],
  ];
  for (const [value, code] of cases) {
    assert.equal(s.holds(CARD, value), code === undefined);
    // The code arrives as the error's message. A sound value has to come back as the same object,
    // not as a copy.
    if (code) assert.throws(() => s.required(CARD, value, 'card_invalid'), { message: code });
    else assert.equal(s.required(CARD, value, 'card_invalid'), value);
  }
});

test('reading keeps all that can be shown, and the very object where nothing is wrong', () => {
  // Longer than the five characters that `required` would allow, yet `read` takes it unchanged.
  const sound = { title: 'A long title', slots: [{ id: 'a', later: 1 }], later: true };
  assert.equal(s.read(CARD, sound), sound);
  // Wrong optional members become undefined, while list items that lack their required `id`, or
  // are null, drop out: of three slots one stays.
  const damaged = { title: 'Sea', status: 4, slots: [{ id: 'a', url: 3 }, { url: 'b' }, null], later: true };
  assert.deepEqual(s.read(CARD, damaged), {
    title: 'Sea',
    status: undefined,
    slots: [{ id: 'a', url: undefined }],
    later: true,
  });
  // Without a usable title, which is required, nothing of the card is left.
  assert.equal(s.read(CARD, { title: 4 }), undefined);
  assert.equal(s.read(s.either(s.text, SLOT), sound.slots[0]), sound.slots[0]);
});

test('a list names the code of the part at fault, and its own when it is too long', () => {
  // Both list and item have a code, and the innermost one at fault wins.
  const ids = s.coded('ids_invalid', s.list(s.coded('id_invalid', s.text), 1, 2));
  assert.throws(() => s.required(ids, ['a', 4], 'other'), { message: 'id_invalid' });
  assert.throws(() => s.required(ids, ['a', 'b', 'c'], 'other'), { message: 'ids_invalid' });
  assert.throws(() => s.required(ids, undefined, 'other'), { message: 'ids_invalid' });
  assert.equal(s.holds(s.loose<string>(), 4), true);
});

test('a closed record refuses names that it does not know', () => {
  // With `end` optional, a misspelt "ende" would go unnoticed in an open record.
  const span = s.closed({ start: s.count, end: s.optional(s.count) });
  assert.equal(s.holds(span, { start: 1 }), true);
  assert.equal(s.holds(span, { start: 1, ende: 2 }), false);
});
