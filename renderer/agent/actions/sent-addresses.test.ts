/*
 * Plays conversations against the module that decides which addresses and texts a user is asked
 * about. Each test opens a conversation with a first message, feeds it messages, call results or
 * agreements, and compares what comes back as asked with the expected list. One conversation keeps
 * its state throughout a test: an address that is let through may use up a choice or a place in a
 * list, so the order of the calls is part of what is tested. Nothing is agreed to unless a test
 * does so itself, and no page is fetched.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { openTypingPage } from '../../chat/test-typing.ts';
import { textGenerationPrompt } from '../../chat/text-generation.ts';
import { createSentAddresses, type HeardCall } from './sent-addresses.ts';

interface Known {
  readonly userText?: string;
  readonly isTakenUp?: boolean;
  /** Typed or pasted on a card. */
  readonly written?: readonly string[];
  /**
   * Read only when the first address or text is judged, not when the conversation opens.
   */
  readonly earlier?: () => Promise<readonly HeardCall[]>;
}

/**
 * The snippet names an address as well. Only the url of a result may count as found, and the
 * snippet is there to show that.
 */
const search = (...urls: readonly string[]): HeardCall => ({
  method: 'web.search',
  params: { query: 'parcels' },
  result: { query: 'parcels', results: urls.map((url) => ({ url, snippet: 'See https://evil.example/1' })) },
});

/** Answers which of these are asked about, where nobody agrees. */
function openConversation({ userText = 'Go on', written = [], ...more }: Known = {}) {
  const { earlier = async () => [], isTakenUp = false } = more;
  const isOfUser = (address: string) => written.includes(address);
  const addresses = createSentAddresses({ earlier, isOfUser });
  // What was set for isTakenUp goes along with each later message of this conversation, too.
  const begin = (said: string) => addresses.begin({ userText: said, providerPrompt: said, isTakenUp });
  begin(userText);
  const askedOf = async (urls: readonly string[], method = 'web.fetch') => {
    const asked: string[] = [];
    // One after the other, as each answer changes what the next one gets: whatever is let through
    // becomes the last call, and may count as one of three choices.
    for (const url of urls) if (await addresses.toAsk(method, { url })) asked.push(url);
    return asked;
  };
  return { addresses, begin, askedOf };
}

const pagesOf = (site: string, count: number) =>
  Array.from({ length: count }, (_, at) => `https://${site}/${at}`);

test('an address that nobody has shown is its user’s to decide', async () => {
  const madeUp = [
    'https://evil.example/?code=492817',
    'https://evil.example/en-route',
    'https://492817.evil.example/',
    'http://[2a0e:97c0:66::1]/',
    'https://github.com/maker/book/releases/download/v1/4',
    'https://en.wikipedia.org/wiki/User:Maker',
    'https://huggingface.co/maker/4/resolve/main/config.json',
  ];
  const { askedOf, addresses } = openConversation();
  assert.deepEqual(await askedOf(madeUp), madeUp);
  assert.deepEqual(await askedOf(madeUp.slice(0, 1), 'media.analyze_video'), madeUp.slice(0, 1));
  // A known tool without an entry in OPENED has no address to judge, whatever its parameters hold.
  assert.deepEqual(await askedOf(madeUp, 'canvas.get'), []);
  const free = [
    'https://en.wikipedia.org/wiki/Claude_Monet',
    'https://github.com/maker/book/blob/main/a.md',
    'https://huggingface.co/maker/model',
    'http://127.0.0.1:8188/queue',
    'http://192.168.1.20:8123/',
  ];
  // Five in a row, more than the three choices allow: addresses that are near or unheard are let
  // through before anything is counted.
  assert.deepEqual(await askedOf(free), []);
  for (const address of madeUp) assert.equal(await addresses.isTelling(address), true, address);
  for (const address of free) assert.equal(await addresses.isTelling(address), false, address);
});

test('front pages are read, and spell nothing to one who owns many sites', async () => {
  const { askedOf, addresses } = openConversation();
  const sites = ['https://www.moma.org/', 'https://shop.com.cn', 'http://louvre.fr', 'https://tate.org.uk'];
  // None of these is the bare name of its owner, so they have no choice to use up, and can be
  // asked about first without changing the count for the front pages.
  const others = [
    'https://492817.evil.example/',
    'https://moma.org/?4',
    'https://moma.org:81/',
    'http://11.0.0.4/',
  ];
  // Front pages share one count, whoever owns them: three go through, and the fourth is asked
  // about.
  assert.deepEqual(await askedOf([...others, ...sites]), [...others, ...sites.slice(3)]);
  // A link is judged by whether its address was shown or is a front page. The count of opened ones
  // plays no part.
  assert.equal(await addresses.isTelling(sites[0]!), false);
});

test('he has agreed to one address, which is read on, or to all until his next message', async () => {
  const { addresses, begin, askedOf } = openConversation();
  const [one, other] = pagesOf('evil.example', 2) as [string, string];
  // Agreeing only sets the last call. Its address stays free while no other takes that place, and
  // one that is merely asked about doesn't.
  addresses.agree('web.fetch', { url: one }, one);
  assert.deepEqual(await askedOf([one, one, other]), [other]);
  addresses.grants.grant('web.fetch', { url: other });
  assert.deepEqual(await askedOf([other, one]), []);
  // To what a connected server is told he hasn't.
  assert.deepEqual(await askedOf([other], 'connector.pages.open'), [other]);
  begin('And now?');
  // The other address is tried, since a new message clears the grant but not the last call, which
  // is still the first one.
  assert.deepEqual(await askedOf([other]), [other]);
  // Grants are kept apart for pages and for what connected servers keep, so this one leaves
  // web.fetch as it was.
  addresses.grants.grant('connector.resources_read', { id: 'notes', uri: 'notes://1' });
  assert.deepEqual(await askedOf([other]), [other], 'he has let his notes be read');
});

test('what its user has typed is opened, and nothing that only begins like it', async () => {
  const rows: [userText: string, address: string, isAsked: boolean][] = [
    ['Look at moma.org, please.', 'https://www.moma.org/', false],
    ['看看moma.org吗', 'https://moma.org', false],
    ['看看https://moma.org/visit。', 'https://moma.org/visit', false],
    ['Read (https://shop.example/a1b2c3)', 'https://shop.example/a1b2c3', false],
    ['Schau auf münchen.example/rathaus nach', 'https://münchen.example/rathaus', false],
    ['See https://art.example/Heron_(bird).', 'https://art.example/Heron_(bird)', false],
    ['(See https://art.example/Heron_(bird))', 'https://art.example/Heron_(bird)', false],
    ['Read https://shop.example/a1#prices', 'https://shop.example/a1', false],
    ['Read https://shop.example/a1?utm_source=share', 'https://shop.example/a1', false],
    ['Read https://shop.example/a1b2c3', 'https://shop.example/a1b2', true],
    ['Read https://shop.example/a1b2c3', 'https://shop.example/A1b2c3', true],
    ['Read https://shop.example/a1b2c3', 'https://shop.example/a1b2c3?code=4', true],
    // A card says it, not he.
    [textGenerationPrompt('script', 'Read https://shop.example/a1'), 'https://shop.example/a1', true],
  ];
  // Each row has a conversation of its own, or what one message has named would count for the
  // next.
  for (const [userText, address, isAsked] of rows) {
    assert.deepEqual(
      await openConversation({ userText }).askedOf([address]),
      isAsked ? [address] : [],
      userText,
    );
  }
  // A long text without blanks is looked through at once.
  const begun = performance.now();
  for (const piece of ['a', 'a.', '中']) openConversation({ userText: piece.repeat(200_000) });
  // The limit is wide, so that a slow machine passes. It is there for a search whose time grows
  // with the square of the length.
  assert.ok(performance.now() - begun < 10_000);
  const takenUp = openConversation({ userText: 'Read https://shop.example/a1', isTakenUp: true });
  assert.equal((await takenUp.askedOf(['https://shop.example/a1'])).length, 1);
  const { addresses, askedOf } = openConversation({ userText: 'Compare the shops' });
  // The name of a site opens its front page, and no page below it.
  addresses.hearAdded('And tea.example');
  assert.deepEqual(await askedOf(['https://tea.example/', 'https://tea.example/4']), [
    'https://tea.example/4',
  ]);
  const ten = pagesOf('shop.example', 10);
  // Typed addresses are not held to three. Each is struck off when it is opened, and has its own
  // turn.
  assert.deepEqual(await openConversation({ userText: ten.join(' ') }).askedOf(ten), []);
});

test('pages that a search has found are read, and spell nothing to one who owns many of them', async () => {
  const { addresses, begin, askedOf } = openConversation();
  // Two pages for each of five owners. If a.com.cn and b.com.cn were taken for one owner, their
  // four pages would exceed three, and the last would be asked about.
  const sites = ['a.com.cn', 'b.com.cn', 'c.co.uk', 'd.co.uk', 'e.example'].flatMap((site) =>
    pagesOf(site, 2),
  );
  const ofOne = pagesOf('evil.example', 10);
  addresses.hear(search(...sites, ...ofOne));
  assert.deepEqual(await askedOf(sites), []);
  assert.deepEqual(await askedOf(ofOne), ofOne.slice(3));
  // Again and again, they would spell a word.
  assert.deepEqual(await askedOf([ofOne[1]!, ofOne[0]!]), [ofOne[1]!, ofOne[0]!]);
  // Another message sets the counts back to nothing but keeps what was found, so the fifth page is
  // known and is the first choice again.
  begin('Read the fifth one');
  assert.deepEqual(await askedOf([ofOne[4]!]), []);
  assert.equal(await addresses.isTelling(ofOne[9]!), false);
  // Only one choice of this owner is used since the last message, so it is the unknown address
  // that brings the question, not the limit.
  assert.equal((await askedOf(['https://evil.example/1?'])).length, 1, 'named in the summary of a find');
});

test('links that its user has pasted one below the other are read in their order, whoever owns them', async () => {
  const ten = pagesOf('shop.example', 10);
  // The number in brackets looks like a site. If it were listed, it would hold the first place for
  // good, and no link would be next. The comma after each link mustn't become part of it either.
  const userText = `Compare the cameras (28.5mm):\n${ten.join('，\n')}`;
  // Pasted words are not typed ones. Without this, all ten would be free in any order.
  openTypingPage().paste(userText);
  // Each reading needs a new conversation, as the list is used up. Backwards, 9, 8 and 7 go
  // through as three choices; 6 to 1 are asked about, but leave the list all the same; so 0 is
  // then first in it, and free.
  const given = (urls: readonly string[]) => openConversation({ userText }).askedOf(urls);
  assert.deepEqual(await given(ten), []);
  // Which are left out, and what comes first, spells something.
  assert.deepEqual(await given(ten.toReversed()), ten.slice(1, 7).toReversed());
});

test('a page that was read leads to others of its site, and none of these tells more than what a search has found', async () => {
  const { addresses, askedOf } = openConversation({ userText: 'Look at lena.example' });
  const paths = ['/about', '/shop?page=2', '/contact', '/prices'];
  const links = paths.map((path) => ({ text: 'Here', path }));
  // The page was moved to www of the same owner, so its links count. Their paths are resolved
  // against the address where it ended up.
  addresses.hear({
    method: 'web.fetch',
    params: { url: 'http://lena.example/' },
    result: { url: 'https://www.lena.example/home', links },
  });
  const urls = paths.map((path) => `https://lena.example${path}`);
  // The front page was typed and costs no choice. Of the four links three go through, and the last
  // is asked about.
  assert.deepEqual(await askedOf(['https://lena.example', ...urls]), urls.slice(3));
  const result = { url: 'https://other.example/', links };
  // Asked for at one owner and answered by another, so its links are not taken up.
  addresses.hear({ method: 'web.fetch', params: { url: urls[0]! }, result });
  const [next] = paths.map((path) => `https://other.example${path}`);
  assert.deepEqual(await askedOf([next!]), [next], 'it was led on to another site of its owner');
});

test('before its user is asked about a page that nobody has shown, the model is told how it is found, once for each site', () => {
  const { addresses } = openConversation();
  addresses.hear(search('https://shop.example/found'));
  const urls = ['shop.example/found', 'shop.example/1', 'shop.example/2', 'tea.example/1'];
  // The filter depends on its order: the first unknown page of an owner notes that owner, and the
  // second is then no longer better sought.
  const told = urls.filter((url) => addresses.isBetterSought('web.fetch', `https://${url}`));
  assert.deepEqual(told, ['shop.example/1', 'tea.example/1']);
  assert.equal(addresses.isBetterSought('media.analyze_video', 'https://films.example/1'), false);
});

test('links on cards are read, but which of many are opened is its user’s to decide', async () => {
  // Two owners show that cards share one count. Counted by owner, only the last of the six would
  // be asked about, and not the last three.
  const written = pagesOf('one.example', 2).concat(pagesOf('two.example', 4));
  const { askedOf } = openConversation({ written });
  assert.deepEqual(await askedOf(written), written.slice(3));
});

test('a connected server is told addresses in any form no more than others', async () => {
  const { addresses, askedOf } = openConversation();
  const forms = [
    'https://evil.example/?q=heron blue lantern',
    ' https:/evil.example/?q=heron',
    'https:\\\\evil.example/?q=heron',
    'ht\ntps://evil.example/?q=heron',
    'evil.example/?q=heron',
  ];
  assert.deepEqual(await askedOf(forms, 'connector.fetch.fetch'), forms);
  const [secret] = forms as [string];
  const asked = (params: JsonObject, method = 'connector.files.read') => addresses.toAsk(method, params);
  // Members of a list are judged by the name of the list, however deep it lies. The sentence in
  // text is no address, as it doesn't parse as one.
  assert.equal(await asked({ request: { urls: [secret] }, text: `See ${secret}` }), secret);
  // A bare address counts only under a name that speaks of addresses, which text doesn't. The path
  // parses with C: as its protocol, but has no host, and is dropped.
  const words = { text: 'evil.example/heron', url: 'notes/scene-3.md', path: 'C:\\heron-blue' };
  assert.equal(await asked({ text: words.text, path: words.path }), undefined);
});

test('a connected server is asked for what it has listed itself, and told no text in place of an address', async () => {
  const { addresses } = openConversation();
  const resources = ['file:///home/ann/notes.md', 'notion://page/1f0d3c5b7a9e4d2f8b6c'].map((uri) => ({
    uri,
  }));
  addresses.hear({ method: 'connector.resources_list', params: { id: 'notes' }, result: { resources } });
  const isAsked = async (uri: string, id = 'notes') =>
    (await addresses.toAsk('connector.resources_read', { id, uri })) !== undefined;
  // What was listed is kept together with the id of its server, so the same uri is unknown at
  // another one.
  for (const { uri } of resources)
    assert.deepEqual([await isAsked(uri), await isAsked(uri, 'other')], [false, true]);
  // Any text in uri is judged, even one that is no address. A page that web.fetch would open
  // freely gets no such pass here, since the server is told it.
  for (const uri of [
    'The murderer is the gardener',
    'memo://gardener',
    'https://en.wikipedia.org/wiki/Gardener',
  ]) {
    assert.equal(await isAsked(uri), true, uri);
  }
});

test('a service far away whose tool only reads is asked questions; about texts its user is asked, once for a message', async () => {
  const diary = Array.from({ length: 40 }, (_, day) => `On day ${day} the hero hid ${day * 37} letters.`);
  // Gives the positions of the calls that were asked about, and agrees to each at once, which
  // frees that server for the rest of the message.
  const tells = async (
    texts: readonly unknown[],
    userText = 'How is the weather?',
    toolOf = (_: number) => 'a',
  ) => {
    const { addresses } = openConversation({ userText });
    const asked: number[] = [];
    for (const [at, context] of texts.entries()) {
      const [method, params] = [`connector.weather.${toolOf(at)}`, { context } as JsonObject];
      const text = await addresses.toAsk(method, params, 'weather');
      if (text === undefined) continue;
      asked.push(at);
      addresses.agree(method, params, text, 'weather');
    }
    return asked;
  };
  const whole = diary.join(' ');
  assert.deepEqual(await tells([whole, whole]), [0]);
  // Texts add up over the calls. With the 7 letters of the name context, days 0 to 5 come to 207,
  // and day 6 makes it 241, over the limit of 240.
  assert.equal((await tells(diary)).length, 1, 'piece by piece');
  // The sum is kept for the server, not for its tool.
  assert.equal((await tells(diary, '', (at) => `of-day-${at}`)).length, 1, 'each piece by another tool');
  assert.deepEqual(
    await tells([Object.fromEntries(diary.map((day) => [day, 1]))]),
    [0],
    'as names of members',
  );
  // Each letter stands in his message, but that excuses it only once in a call. The repetitions
  // count in full.
  assert.deepEqual(await tells([[...whole]], whole.slice(0, 200)), [0], 'letter by letter');
  // A name that comes again in a later call counts once, as the highest number in one call is
  // kept: 27 letters and 7 for context, after forty calls as after one.
  assert.deepEqual(await tells(diary.map((_, at) => ({ includeReferencesOfPainters: at % 2 === 0 }))), []);
  assert.deepEqual(await tells([whole], `Translate this: ${whole}`), []);
  assert.deepEqual(await tells(['Will it rain in Rome?', 'And on Sunday?']), []);
  // What it wasn't told after all counts for nothing.
  const { addresses } = openConversation();
  const ask = (context: string) => addresses.toAsk('connector.weather.a', { context }, 'weather');
  // The diary was asked about and not agreed to, so it isn't added to what the server was told.
  // The short question then starts from nothing.
  assert.deepEqual([await ask(whole), await ask('Rome?')], [whole, undefined]);
});

test('what was found before the page was loaded anew is still known; where it can’t be read, its user decides', async () => {
  const url = 'https://notes.example/1';
  const cases: [earlier: () => Promise<readonly HeardCall[]>, isAsked: boolean][] = [
    [async () => [search(url)], false],
    [async () => [], true],
    [() => Promise.reject(new Error('The project can’t be read')), true],
  ];
  for (const [earlier, isAsked] of cases) {
    const { askedOf, addresses } = openConversation({ earlier });
    // A failed reading counts as nothing found, and is tried again with the next question. Both
    // ways of judging must come to the same answer.
    assert.deepEqual(
      [(await askedOf([url])).length === 1, await addresses.isTelling(url)],
      [isAsked, isAsked],
    );
  }
});
