/*
 * Checks when a film may be made without asking, and how far one yes reaches. openFilms sets up
 * the real createConfirmedFilms over a plain array as log and a user who answers at once. A test
 * announces the calls of a reply with expect and then asks wordFor about them one by one, in that
 * order. What was shown, told and asked is recorded, and passing the same events to a second
 * openFilms plays a request that goes on in another window.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerEvent } from '../../../config/contracts/agents/controller-runs.ts';
import { type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import { type ConfirmedFilmsHost, createConfirmedFilms } from './confirmed-films.ts';

/**
 * The film as it is read when a test doesn't care about the details. The first option is the plain
 * yes, and wordsFrom names the nodes whose text goes into the film.
 */
const FILM = {
  kind: 'generic',
  summary: '8 s',
  terms: '8 s',
  digest: 'd',
  header: 'Film',
  question: 'Like this?',
  options: [
    { label: '开始生成', description: 'yes' },
    { label: '调整配置', description: 'no' },
  ],
  sources: [],
  settings: [],
  sentText: 'A linked text',
  wholeText: 'Fox: A fox runs',
  sent: [{ assetId: 'asset:pass', kind: 'image', title: 'My passport' }],
  wordsFrom: ['fox', 'script'],
  isAskedFor: false,
  takesWrittenYes: true,
  // Any object means the settings can be had, so an answer without edits is taken as agreement to
  // the film as it stands.
  changed: () => ({}),
};
/**
 * The prompt is the call id, which lets a readFilm function give each call its own film.
 */
const call = (callId: string) => ({
  callId,
  method: 'video.generate',
  params: { prompt: callId },
  argsDelta: '',
  validation: { ok: true },
});

/**
 * Give found as a function to have the film read anew from the params each time, so that a test
 * can change it between two calls.
 */
function openFilms(
  found: object | ((params: JsonObject) => object) = FILM,
  changed: readonly string[] = [],
  written = changed,
  {
    events = [],
    answer = () => '全部这样生成',
    isWanted = () => true,
  }: { events?: AgentControllerEvent[]; answer?: () => string; isWanted?: () => boolean } = {},
) {
  let asked = 0;
  const seen: unknown[] = [];
  const told: string[] = [];
  // The ends are left empty, so a path that ended or failed the request would throw and fail the
  // test.
  const films = createConfirmedFilms({
    log: {
      // The sequence grows with the log, as it goes into the ids of questions and lookups.
      run: () => ({ requestId: 'r', sequence: events.length, events, userText: 'Films' }),
      event: async (type: string, detail: JsonObject) => void events.push({ type, detail } as never),
    },
    asking: {
      ask: async (_: unknown, question: JsonObject) => {
        const { sent, sentText } = question;
        asked += 1;
        assert.ok(textOf(sentText).startsWith(FILM.sentText));
        seen.push(sent);
        told.push(textOf(sentText));
        // The answer is logged together with its question before it is returned, since a later
        // window finds both only in the log.
        events.push({ type: 'question.answered', detail: { question, answer: answer() } } as never);
        return answer();
      },
    },
    readFilm: async (params: JsonObject) => (typeof found === 'function' ? found(params) : found),
    // Succeeds with an object as data, which is what lets the reads before a question pass.
    lookUp: async () => ({ status: 'succeeded', data: {} }),
    isWanted,
    actions: {
      changedNodeIds: () => changed,
      hasWrittenOn: (ids: readonly string[]) => ids.some((id) => written.includes(id)),
    },
    ends: {},
  } as unknown as ConfirmedFilmsHost);
  return { films, seen, told, asked: () => asked, events };
}

// The film's card is fox, and its words come from fox and script. Writing on boat touches neither,
// so the request itself counts as the yes. In the second case only the changed node speaks against
// it, in the third only the linked text, so each condition is tried by itself.
test('who wants a film as its card says is asked about one whose card, or a text that is linked to it, was written since', async () => {
  const wanted = { ...FILM, isAskedFor: true };
  const film = { ...call('a'), params: { sourceNodeId: 'fox' } };
  for (const [changed, written, isAsked] of [
    [['boat'], ['boat'], false],
    [['boat', 'fox'], ['boat'], true],
    [['boat'], ['boat', 'script'], true],
  ] as const) {
    const { films, asked } = openFilms(wanted, changed, written);
    assert.partialDeepStrictEqual(await films.wordFor(film), { agreedTo: 'd' });
    assert.equal(asked(), Number(isAsked));
  }
});

// The words agree in both rounds. Where a written yes isn't taken, they name no offered choice
// either, and the call is refused instead of agreed to.
test('a written yes is one, unless others may have had the agent ask for it', async () => {
  for (const takesWrittenYes of [true, false]) {
    const { films } = openFilms({ ...FILM, takesWrittenYes }, [], [], { answer: () => 'Yes please' });
    const word = await films.wordFor(call('a'));
    assert.equal('agreedTo' in word, takesWrittenYes);
  }
});

// Asking about a covers b and c, and asking about d covers e: five films, two questions. The calls
// of the second reply weren't among those shown with the first.
test('a yes to all films of a reply is none to those of a later one', async () => {
  const { films, seen, asked } = openFilms();
  for (const reply of [
    ['a', 'b', 'c'],
    ['d', 'e'],
  ]) {
    films.expect(reply.map(call));
    for (const id of reply) assert.partialDeepStrictEqual(await films.wordFor(call(id)), { agreedTo: 'd' });
  }
  assert.equal(asked(), 2);
  // Three films with the same medium show it once, as media are put together by their asset id.
  assert.deepEqual(seen, [FILM.sent, FILM.sent], 'he sees what goes along');
});

test('who says yes to all films of a reply has seen what goes along with each, and is asked about what has come since', async () => {
  const sentWith: Record<string, string> = { a: 'Lighthouse', b: 'My passport', c: 'Lighthouse' };
  const mediumOf = (film: unknown) => {
    const title = sentWith[String(film)]!;
    return { assetId: `asset:${title}`, kind: 'image', title };
  };
  const { films, seen } = openFilms(({ prompt }) => ({ ...FILM, sent: [mediumOf(prompt)] }));
  films.expect(['a', 'b', 'c'].map(call));
  for (const id of ['a', 'b']) await films.wordFor(call(id));
  // The lighthouse of c is the one of a, so the question shows two media for three films.
  assert.deepEqual(seen, [[mediumOf('a'), mediumOf('b')]]);
  // The yes is bound to what was shown of c. With another medium its fingerprint no longer fits,
  // so c is asked about by itself.
  sentWith.c = 'My diary';
  await films.wordFor(call('c'));
  assert.deepEqual(seen.slice(1), [[mediumOf('c')]]);
});

// The film asked about is told by its linked text, the others by their whole text, as the user
// sees no card for them in this question. New words for c void the yes to it, just as a new medium
// does.
test('who says yes to all films of a reply has read what the models of all are told', async () => {
  const words: Record<string, string> = { a: 'A fox', b: 'A boat', c: 'A cat' };
  const { films, told } = openFilms(({ prompt }) => ({ ...FILM, wholeText: words[String(prompt)] }));
  films.expect(['a', 'b', 'c'].map(call));
  for (const id of ['a', 'b']) await films.wordFor(call(id));
  assert.deepEqual(told, ['A linked text\n\nA boat\n\nA cat']);
  words.c = 'The advert';
  await films.wordFor(call('c'));
  assert.equal(told.length, 2);
});

test('a yes to all films of a reply holds though its window closes, before or after the first one is made', async () => {
  const reply = ['a', 'b', 'c'].map(call);
  // If the first film was made, its confirmation is in the log and covers b and c. If the window
  // closed right after the answer, only the answer is there, and the next window has to take it up
  // for a before it can cover the others.
  for (const isMade of [true, false]) {
    let isOpen = true;
    const answer = () => {
      // Closes the window at the moment of the answer, so that wordFor refuses although the user
      // has said yes.
      isOpen = isMade;
      return '全部这样生成';
    };
    const { films, events } = openFilms(FILM, [], [], { answer, isWanted: () => isOpen });
    films.expect(reply);
    await films.wordFor(call('a'));
    const next = openFilms(FILM, [], [], { events });
    // A call that was already carried out is passed as settled and isn't asked about again.
    next.films.expect(reply, isMade ? [{ callId: 'a' }] : []);
    for (const id of isMade ? ['b', 'c'] : ['a', 'b', 'c'])
      assert.partialDeepStrictEqual(await next.films.wordFor(call(id)), { agreedTo: 'd' });
    assert.equal(next.asked(), 0);
  }
});

// The call a is settled and b is the one asked about, so only c is added to the text.
test('who is asked in another window hears only of films that are still to come', async () => {
  const { films, told } = openFilms(({ prompt }) => ({ ...FILM, wholeText: String(prompt) }));
  films.expect(['a', 'b', 'c'].map(call), [{ callId: 'a' }]);
  await films.wordFor(call('b'));
  assert.deepEqual(told, ['A linked text\n\nc']);
});

test('a yes to one film is none to the next, though a model counts its calls anew in each reply', async () => {
  let answer = '全部这样生成';
  const { films, asked, events } = openFilms(FILM, [], [], { answer: () => answer });
  const reply = ['1', '2'].map(call);
  films.expect(reply);
  for (const each of reply) await films.wordFor(each);
  assert.equal(asked(), 1);
  // Marks the start of a new reply. Without it the earlier yes would still cover the call "2",
  // which has the same id and the same film.
  events.push({ type: 'provider.turn.completed' } as never);
  // The plain yes covers one film, so both calls of the second reply are asked about: 1 + 2 = 3.
  answer = '开始生成';
  films.expect(reply);
  for (const each of reply) await films.wordFor(each);
  assert.equal(asked(), 3);
});
