/*
 * Checks how a film is named by calling filmName and filmFileName on small literal timelines. A
 * title given by the user wins over the single source, and that over the place; the language of
 * the shown captions follows in brackets. filmFileName then numbers a name that is already taken.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { filmFileName, filmName } from './film-name.ts';

const said = (...lines: string[]) => lines.map((subtitle, index) => ({ startTime: index * 3, subtitle }));

test('films with subtitles in several languages are called after the one that they show', () => {
  const tracks = {
    t1: said('Good morning, fox.', 'Where do you live?'),
    t2: said('Guten Morgen, Fuchs.', 'Wo wohnst du?'),
    t3: said('早上好，狐狸。', '你住在哪里？'),
    t4: said('Xyzzy.', 'Plugh.'),
  };
  const showing = (shown: string, title = '剪辑台') => {
    // One track stays visible at a time, so the version must come from its captions. For t4 no
    // language is found, and the number in its key is used.
    const trackStates = Object.fromEntries(
      Object.keys(tracks).map((key) => [key, { hidden: key !== shown }]),
    );
    return filmName({ title, tracks, trackStates });
  };
  assert.deepEqual(
    Object.keys(tracks).map((key) => showing(key)),
    ['成片 (English)', '成片 (Deutsch)', '成片 (中文)', '成片 (4)'],
  );
  assert.equal(showing('t1', 'The fox'), 'The fox (English)');
  // A title alone is no version.
  assert.equal(
    filmName({ tracks: { t1: said('The sea'), t2: [] }, trackStates: { t2: { hidden: true } } }),
    '成片',
  );
});

test('what is cut of one recording alone keeps its name', () => {
  const [first, later] = [{ title: 'Grandma.mp3' }, { title: 'Grandma.mp3', startTime: 3 }];
  assert.equal(filmName({ tracks: { a1: [first, later], t1: said('Hello') } }), 'Grandma');
  assert.equal(filmName({ tracks: { v1: [{ title: 'sea.mp4' }], a1: [first] } }), '成片');
});

test('a film that is made anew is told from the one before', () => {
  // Only titles with the wanted extension count as taken: for .mp4 that is 成片 and 成片 2, so the
  // next is 成片 3.
  const titles = ['成片.mp4', '成片 2.mp4', '成片.wav', undefined];
  assert.equal(filmFileName({}, '.mp4', titles), '成片 3.mp4');
  assert.equal(filmFileName({}, '.wav', ['成片.mp4']), '成片.wav');
});

test('a film of several pictures is called after the place where it is made', () => {
  const tracks = { v1: [{ title: 'fox.png' }, { title: 'owl.png' }] };
  assert.equal(
    filmFileName({ tracks }, '.mp4', ['The little fox.mp4'], 'The little fox'),
    'The little fox 2.mp4',
  );
  assert.equal(filmName({ tracks, title: 'Good night' }, 'The little fox'), 'Good night');
});
