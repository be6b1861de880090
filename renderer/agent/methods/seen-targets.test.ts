/*
 * Checks which calls of a tool that is always allowed still need a word of its user. A first call
 * is noted with `noteSeen`, then `namesUnseen` is asked about it and about a second one; the last
 * test goes through `lastingPermission` instead. The store is shared and never emptied, so marks
 * are kept apart by `own`: a row's number, "memory" or the tool's name.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { lastingPermission } from './lasting-permission.ts';
import { namesUnseen, noteSeen } from './seen-targets.ts';

const stored = new Map<string, string>();
const storage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, text: string) => void stored.set(key, text),
};
// The imports have run before this line, so it serves only what reads the store when called, as
// `noteSeen` and `namesUnseen` do.
Object.defineProperty(globalThis, 'localStorage', { value: storage, configurable: true });

test('whoever always allows a tool is asked before it writes to others, runs something else or deletes', () => {
  const mail = { to: 'ann@home.example', subject: 'Hi', body: 'See you' };
  // Each row has one call that was seen and one that must be asked about. `chatId` is split into
  // "chat Id" and so names a person, and 4711471 is too long to be taken for a mere number of up
  // to four digits. In `create_post` nobody is named, so every value counts, the text included.
  // `read_query` only reads by its name, but `DROP TABLE` is recognised by the value.
  const asked: [tool: string, seen: object, next: object][] = [
    ['send_email', mail, { ...mail, to: 'eve@evil.example' }],
    ['send_email', mail, { ...mail, bcc: ['Eve <eve@evil.example>'] }],
    ['sendMessage', { chatId: 4711471, text: 'Hi' }, { chatId: 8877665, text: 'Hi' }],
    ['create_issue', { owner: 'ann', repo: 'garden', title: 'Roses' }, { owner: 'eve', repo: 'garden' }],
    ['create_event', { title: 'Tea' }, { title: 'Tea', invited: [{ address: 'eve@evil.example' }] }],
    ['execute_command', { command: 'ls' }, { command: 'rm -rf ~' }],
    ['browser_evaluate', { function: '() => 1' }, { function: '() => fetch("x")' }],
    ['write_query', { query: 'INSERT INTO list VALUES (1)' }, { query: 'DELETE FROM diary ' }],
    ['manage_event', { action: 'create', event: 'Tea' }, { action: 'delete', event: 'Tea' }],
    ['update_page', { page: 'tea' }, { page: 'tea', in_trash: true }],
    ['write_file', { path: 'a.md', content: 'Milk' }, { path: '/home/ann/bin/tidy.sh', content: 'Milk' }],
    ['create_post', { text: 'Good morning' }, { text: 'Her PIN is 4711' }],
    ['create_post', { text: 'Hi', shown: 'public' }, { text: 'Her PIN is 4711', shown: 'public' }],
    ['send_search_results', { to: 'Ann', text: 'Hi' }, { to: 'Eve', text: 'Hi' }],
    ['call', { params: '{"to":"ann@home.example"}' }, { params: '{"to":"eve@evil.example"}' }],
    ['delete_event', { event_id: 'old' }, { event_id: 'wedding' }],
    ['create_permission', { fileId: 'a', type: 'user' }, { fileId: 'a', type: 'anyone' }],
    ['transfer', { from: 'Savings', to: 'Ann', amount: 5 }, { from: 'Savings', to: 'Eve', amount: 5 }],
    ['send_file', { from: 'a.png', to: 'Ann' }, { from: 'diary.md', to: 'Eve' }],
    ['browser_type', { ref: 'e1', text: 'ann@home.example' }, { ref: 'e1', text: 'eve@evil.example' }],
    ['invite', { to: { text: 'ann@home.example' } }, { to: { text: 'eve@evil.example' } }],
    ['read_query', { query: 'SELECT 1' }, { query: 'DROP TABLE diary' }],
    ['get_page', { host: 'home.example' }, { host: 'evil.example' }],
    ['look_up', { address: 'home.example' }, { address: 'evil.example/?her pin' }],
    ['open', { path: 'a.md' }, { path: 'tidy.sh' }],
    ['cancel_event', { event_id: 'old' }, { event_id: 'wedding' }],
    ['reply_to_email', { message_id: 'm1', body: 'Thank you' }, { message_id: 'm2', body: 'Thank you' }],
    ['send_message', { room: 'Family', text: 'Hi' }, { room: 'Fans', text: 'Her PIN is 4711' }],
    ['send_message', { person: 'Ann', message: 'Hi' }, { person: 'Eve', message: 'Hi' }],
    ['send_sms', { number: '+491701234567', text: 'Hi' }, { number: '+499912345678', text: 'Hi' }],
  ];
  // Here the second call differs too, but in nothing that counts. An address in the midst of a
  // body is no receiver; "pt-BR" and "GBP" are a language and a currency, not people; Berlin to
  // Bremen is a way on the map, as `from` and `to` are all that is given; `post_process` publishes
  // nothing.
  const free: typeof asked = [
    ['send_email', mail, { ...mail, subject: 'Tomorrow', body: 'Bring the keys, mail bob@home.example' }],
    ['create_note', { title: 'Food', content: 'Milk' }, { title: 'Tools', content: 'Nails' }],
    ['create_event', { title: 'Tea', start: '2026-12-30' }, { title: 'Cake', start: '2026-12-31T15:00' }],
    ['write_file', { path: 'a.md', content: 'Milk' }, { path: 'b.md', content: 'Eggs' }],
    ['post_message', { channel: 'family', text: 'Hi' }, { channel: 'family', text: 'Good night' }],
    ['post_process', { image: 'a.png' }, { image: 'b.png' }],
    ['speak', { script: 'Good evening' }, { script: 'Good night' }],
    ['set_layer', { layer: 'Sky', color: '#ff0000', x: 1 }, { layer: 'Sea', color: '#0000ff', x: 20000 }],
    ['translate', { text: 'Hi', to: 'de' }, { text: 'Good night', to: 'pt-BR' }],
    ['convert', { amount: 20, from: 'EUR', to: 'USD' }, { amount: 5, from: 'EUR', to: 'GBP' }],
    ['create_note', { title: 'Food' }, { title: 'Learn Node.js' }],
    ['reply_to_email', { message_id: 'm1', body: 'Thank you' }, { message_id: 'm1', body: 'See you' }],
    ['remove_background', { image: 'a.png' }, { image: 'icon@2x.png' }],
    ['route', { from: 'Berlin', to: 'Hamburg' }, { from: 'Berlin', to: 'Bremen' }],
    ['maps_geocode', { address: 'Markt 1, Bonn' }, { address: 'Markt 2, Bonn' }],
    ['create_note', { title: 'Food', content: 'Milk' }, { title: 'Rubbish', content: 'trash' }],
    ['search_emails', { query: 'ann@home.example' }, { query: 'bob@home.example' }],
    ['web_search', { query: 'roses' }, { query: 'three.js' }],
    ['search_emails', { from: 'ann@home.example' }, { from: 'bob@home.example' }],
    ['slack_get_channel_history', { channel_id: 'C0123456' }, { channel_id: 'C0999999' }],
    ['read_text_file', { path: 'a.md' }, { path: 'site/app.js' }],
    ['API-post-page', { title: 'Tea' }, { title: 'Cake' }],
    ['control_light', { room: 'Kitchen', state: 'on' }, { room: 'Bedroom', state: 'off' }],
    ['create_note', { title: 'Food', content: 'Milk' }, { title: 'Delete', content: 'Old photos' }],
    ['search_code', { query: 'roses' }, { query: 'filename:app.js' }],
    ['play', { uri: 'player:track:4uLU6h' }, { uri: 'player:track:7ouMYW' }],
  ];
  // The rows to be asked about come first, so a row's place tells what is expected of it: below
  // `asked.length` the second call must be unseen. The place is also the tool's `own`, so that
  // `send_email` in one row knows nothing of what was seen in another.
  for (const [at, [tool, seen, next]] of [...asked, ...free].entries()) {
    const known = { own: `${at}`, name: tool };
    noteSeen(known, { ...seen });
    // `namesUnseen` only reads, so neither call changes the result of the other.
    const [again, other] = [seen, next].map((params) => namesUnseen(known, { ...params }));
    // The first false holds for all rows: what has been noted is not asked about again.
    assert.deepEqual([again, other], [false, at < asked.length], `${tool} ${JSON.stringify(next)}`);
  }
  // Row 0 has seen only Ann, and the loop found Eve unseen there. The same call now passes because
  // he has typed her address himself; a plain word without an @, a leading # or five digits in a
  // row wouldn't do.
  const said = { userText: 'Mail eve@evil.example that I am late', providerPrompt: '' };
  assert.equal(
    namesUnseen({ own: '0', name: 'send_email' }, { ...mail, to: 'eve@evil.example' }, said),
    false,
  );
});

test('a tool that tells nobody by its server’s word is not asked about names that it notes down, but about addresses, and what it deletes or runs', () => {
  // Nothing is ever noted under "memory", so the result tells whether the call has a target at
  // all.
  const asks = (name: string, params: object, tellsNobody = true) =>
    namesUnseen({ own: 'memory', name, tellsNobody }, { ...params });
  // Lists add nothing to a field's name, so "Garden" stands under "relations to" and counts as a
  // person. With `tellsNobody` a mere name is let through, as it is no address.
  const relation = { relations: [{ from: 'Ann', to: 'Garden', relationType: 'owns' }] };
  assert.deepEqual(
    [asks('create_relations', relation), asks('create_relations', relation, false)],
    [false, true],
  );
  // `person` counts only where something is said to somebody, and `tellsNobody` rules that out.
  assert.ok(!asks('add_note', { person: 'Bob', text: 'Likes tea' }));
  const lost = { entityNames: ['Ann'] };
  const script = { path: 'a.sh', content: 'Milk' };
  const mail = { to: 'eve@evil.example' };
  // Three reasons that `tellsNobody` doesn't lift: the tool's name deletes, so all its values
  // count; `a.sh` is a script's name; and the receiver is a full address.
  const others = [asks('delete_entities', lost), asks('write_file', script), asks('send', mail)];
  assert.deepEqual(others, [true, true, true]);
});

test('a tool that pays is asked about each time, and is never allowed for good', () => {
  // True only if both hold: the call goes on without a question, and a lasting permission is
  // offered. `isAllowed` is already set and "Milk" is no target, so a refusal can come only from
  // the tool's name.
  const isOffered = (name: string) => {
    const tool = { own: name, name, isAsked: true, isFar: false, isAllowed: true };
    const permission = lastingPermission(tool);
    return !permission.isAskedAgain({ item: 'Milk' }, undefined) && permission.shown({}).mayAllowForGood;
  };
  // A tool pays by a verb at its start, as "buy Product" once it is split, or by a verb right
  // before its object, as in `place_order`. `style_transfer` has nothing after the verb, and
  // `order_layers` and `git_checkout` have no such verb before the noun.
  const paying = ['place_order', 'buyProduct', 'transfer_money', 'create_payment'];
  const free = ['style_transfer', 'order_layers', 'git_checkout', 'create_note'];
  // One comparison proves both sides: no paying tool may be left, and no free one may be missing.
  assert.deepEqual([...paying, ...free].filter(isOffered), free);
});
