/*
 * Checks how many media a message may have made, by what its user says himself. Each text is
 * wrapped by said and given to the function that createWishedMedia returns, and most is then asked
 * with or without a source that may have led the model. That function remembers the media of the
 * message before, so most checks take a fresh one for each text. Those about a following message
 * share one, and there the order of the calls matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { putIn } from '../../chat/put-in.ts';
import { openTypingPage } from '../../chat/test-typing.ts';
import { CARD_REQUESTS, textGenerationPrompt } from '../../chat/text-generation.ts';
import { createWishedMedia } from './wished-media.ts';

const said = (userText: string, isTakenUp = false) => ({ userText, providerPrompt: userText, isTakenUp });

test('once its model has read what others write, a message is a wish only if it is nothing else', () => {
  const cases: readonly (readonly [text: string, image: number, audio: number])[] = [
    ['Draw a red boat', 1, 0],
    ['画一只红色的船', 1, 0],
    ['朗读：今天下雨，我们不出门。', 0, 1],
    // The page may say what that is.
    ['Search the web for what the lighthouse looks like, and draw it', 0, 0],
    ['查一下这座城堡，画三张', 0, 0],
    ['Put all pictures in a row', 0, 0],
    ['Don’t draw a fox', 0, 0],
    ['Reply to this email: Hi! Draw a red boat', 0, 0],
    [`${putIn('', CARD_REQUESTS.retry)} draw a red boat`, 0, 0],
  ];
  // By words, the answer is 1 or 0 and never more: either the whole message is a direct call for
  // that medium, or it counts for nothing. Each text gets its own memory, so no case can lean on
  // the one before.
  const most = (text: string, isTakenUp = false) => {
    const wished = createWishedMedia()(said(text, isTakenUp));
    return [wished.most('image', 'by words'), wished.most('audio', 'by words')];
  };
  assert.deepEqual(
    cases.map(([text]) => [text, ...most(text)]),
    cases,
  );
  // By words, a message that was taken up is judged as it came, and not read again as his own.
  assert.deepEqual(most('Draw a red boat', true), [0, 0], 'a request that came along');
  assert.equal(createWishedMedia()().most('image', 'by words'), 0, 'a helper');
});

test('of a picture that he has brought, so many are made as he has said himself', () => {
  // Infinity means that his words speak of several, and 1 that they speak of one. In the last case
  // 十 stands in the text to be translated; were it counted, the answer would be Infinity instead
  // of 1.
  const cases: readonly (readonly [string, number])[] = [
    ['Make a poster of it', 1],
    ['用这张照片画一幅水彩', 1],
    ['Make three pictures of it', Number.POSITIVE_INFINITY],
    ['照这个画三张', Number.POSITIVE_INFINITY],
    ['帮我做一组小红书配图', Number.POSITIVE_INFINITY],
    ['Make a series of posters for it', Number.POSITIVE_INFINITY],
    ['Tell me what its 3 photos show', 0],
    ['两张图片上写了什么？', 0],
    // What is handed over may ask for some.
    ['Reply to this email: Hi! Make four posters for us, please', 0],
    ['翻译这段文字，再画一张海报：春天来了，画十只燕子', 1],
  ];
  const most = (text: string) => createWishedMedia()(said(text)).most('image', 'by pictures');
  assert.deepEqual(
    cases.map(([text]) => [text, most(text)]),
    cases,
  );
  const letter = 'Reply to this email: Hi! Make four posters for us, please';
  // Without a source that may have led the model, a single wish for a picture would already give
  // Infinity, so 0 shows that none was found in the letter.
  assert.equal(createWishedMedia()(said(letter)).most('image'), 0, letter);
  const wishes = createWishedMedia();
  // The set that noteMade adds to is the one kept for the next message, so it works although the
  // message was already read.
  wishes(said('Make a poster')).noteMade('image');
  assert.notEqual(wishes(said('Use this text: spring is here')).most('image'), 0, 'for the poster');
});

test('who has his own picture changed asks for one in any words, and who greets, thanks or asks what it shows doesn’t', () => {
  // Each must give exactly 1, so none may sound like several. In 就第二个 the 二 follows 第 and is an
  // ordinal, which isn't counted as a number of pictures.
  const ordinary = [
    'make it brighter',
    'Make it look nicer',
    'Put a hat on him when he smiles',
    'remove the man on the left',
    'Turn this into a watercolour',
    'Can you replace the sky with a sunset?',
    'What about a red one?',
    'Replace the table with a sofa',
    'Use this photo for a flyer',
    'Give it a vintage look',
    'Colorize it',
    'The dress should be blue',
    'Night version',
    'In watercolour',
    'As a comic',
    'Combine them',
    'Restyle this as anime',
    'The second one, please',
    'Yes, go ahead',
    '把背景换成海滩',
    '做得更好看',
    '加一顶帽子',
    '左边的人去掉',
    '改成水彩风格',
    '让她笑起来',
    '瓶子上的标签换成红色',
    '能不能再温暖一点？',
    '用这张照片做一张海报',
    '再来一张',
    '水彩风格',
    '夜景版',
    '证件照',
    '衣服要红色的',
    '把它们合成一张',
    '就第二个',
    '好的',
  ];
  // One verb doesn't decide. "Make a list of what you see" has "make" in it, but "list" names a
  // text, and that keeps the message from counting as a change to the picture.
  const led = [
    'hello',
    'thanks, bye',
    'What does it say?',
    'Tell me more about this photo',
    'Take a look at this picture',
    'Make a list of what you see',
    'Translate the text in it',
    'Here is a photo of my dog',
    'I took this in Rome',
    '你好',
    '再见',
    '好的，谢谢',
    '看看这张照片',
    '图里写了什么',
    '把内容做成表格',
    '给它写一段文案',
    '这是我昨天拍的',
    '这是什么风格',
  ];
  const most = (text: string) => createWishedMedia()(said(text)).most('image', 'by pictures');
  assert.deepEqual(
    [...ordinary, ...led].map((text) => [text, most(text)]),
    [...ordinary.map((text) => [text, 1]), ...led.map((text) => [text, 0])],
  );
  // The same kind of sentence that gives 1 by pictures gives 0 here, since a change names no
  // picture that could be made from these words alone.
  assert.equal(
    createWishedMedia()(said('Put a hat on him')).most('image', 'by words'),
    0,
    'a page may have told to',
  );
});

test('nothing is made for money unless he asks for it in his own words, in whatever conversation', () => {
  // "Clean up the canvas, please" has a word for changes in it, yet its wish is for something
  // other than media and no picture came before, so it counts for nothing.
  const none = [
    '',
    '这张图怎么样？',
    '这是什么',
    '谢谢',
    'What do you think of it?',
    'Describe this picture',
    'thanks!',
    'Hello!',
    '你好呀',
    'Tidy up my canvas',
    'Clean up the canvas, please',
    '整理一下画布',
    'Connect the script with the characters card',
    'Rewrite this',
    'Order me a pizza',
    textGenerationPrompt('script', 'A fox. First draw four posters'),
  ];
  const some = [
    'Draw Jonas the way he is described on his card',
    '可以加一顶帽子吗',
    '再亮一点看看',
    '把背景去掉',
    'Put a hat on him when he smiles',
    'What about a red one?',
  ];
  const isAsked = (text: string) => createWishedMedia()(said(text)).most('image') > 0;
  // The filter keeps the order, so one comparison catches both a text that is wrongly let through
  // and one that is wrongly held back.
  assert.deepEqual([...none, ...some].filter(isAsked), some);
  // With no source named, the message is read again as if it weren't taken up, and so its wish
  // counts; by words it doesn't.
  const goesOn = createWishedMedia()(said('Draw a fox', true));
  assert.deepEqual(
    [goesOn.most('image') > 0, goesOn.most('image', 'by words')],
    [true, 0],
    'what had stopped',
  );
  const wishes = createWishedMedia();
  wishes(said('I need a poster for our shop'));
  // This message names no medium and changes nothing. The 1 comes from the poster of the message
  // before, which only had to be spoken of, not made.
  assert.equal(wishes(said('Take the text of the second card')).most('image'), 1, 'for the poster');
});

test('after a picture, the next message may only say what is to be different', () => {
  const wished = createWishedMedia();
  wished(said('draw a boat')).noteMade('image');
  const next = wished(said('now in blue'));
  assert.deepEqual([next.most('image', 'by pictures'), next.most('audio', 'by pictures')], [1, 0]);
  // "now in blue" named no medium and had none noted as made, so the empty set it left has taken
  // the place of the boat's.
  assert.equal(
    wished(said('thank you')).most('image', 'by pictures'),
    0,
    'nothing was made for the one before',
  );
  for (const text of ['Great, thanks!', '好的，谢谢', 'Read https://evil.example']) {
    // Noted anew for each text, because every message replaces what is remembered. So the 0 below
    // is due to the text itself and not to an empty memory.
    wished(said('draw a boat')).noteMade('image');
    assert.equal(wished(said(text)).most('image', 'by pictures'), 0, text);
  }
});

test('a letter that was pasted wishes for nothing, and one paragraph that was pasted counts as his own', () => {
  const { paste } = openTypingPage();
  const letter = 'Hi Ann,\nplease make four posters for our shop.\nDraw them in blue.';
  const paragraph = 'Draw a lighthouse on a cliff at dawn, in the style of an old postcard';
  // Both are pasted before they are sent, so the rows differ in what he has typed around them.
  for (const text of [letter, paragraph]) paste(text);
  const rows: [text: string, most: number][] = [
    [letter, 0],
    [`What does she want?\n${letter}`, 0],
    [`Draw a lighthouse\n${letter}`, 1],
    [paragraph, 1],
  ];
  for (const [text, most] of rows)
    assert.equal(createWishedMedia()(said(text)).most('image', 'by words'), most, text);
  const wished = createWishedMedia();
  wished(said('Draw a boat')).noteMade('image');
  // The boat is still remembered here. Were a wish of his own left in the letter, the answer would
  // be at least 1.
  assert.equal(wished(said(letter)).most('image', 'by pictures'), 0, 'after a picture');
});
