/*
 * Checks how a query is brought to one recipe, first by exact names and links, then by whole
 * words, and that the shipped table parses to a list.
 */
import assert from 'node:assert/strict';
import { resolve } from 'node:path';
import { test } from 'node:test';
import { findReviewedModel, type ReviewedModelRecipe, readReviewedRecipes } from './reviewed-recipes.ts';

test('a reviewed model is found by its names and links, and by words that mean no other', () => {
  const recipe = (id: string, repoId: string, aliases: string[]) => ({
    id,
    repoId,
    aliases,
    upstream: `https://github.com/makers/${id}`,
  });
  const recipes = [
    recipe('speaker', 'Some/Speaker-1B', ['clear voice', 'speaker-1.0']),
    recipe('painter', 'some/painter', ['oil-paint']),
  ] as unknown as ReviewedModelRecipe[];
  // A name with a dot matches only as the whole query, so 'speaker-1.0 model' finds nothing; the
  // hyphen also keeps 'speaker' from matching inside it. Two named models give undefined, and a
  // slash rules out the word search.
  const cases: [query: string, id: string | undefined][] = [
    ['speaker-1.0', 'speaker'],
    ['https://www.huggingface.co/some/speaker-1b/tree/main?x=1', 'speaker'],
    ['https://github.com/makers/painter.git', 'painter'],
    ['install the Clear—Voice model', 'speaker'],
    ['an oil paint model', 'painter'],
    ['用speaker朗读', 'speaker'],
    ['the speaker and the painter', undefined],
    ['loudspeaker', undefined],
    ['speaker-1.0 model', undefined],
    ['others/speaker', undefined],
  ];
  for (const [query, id] of cases) assert.equal(findReviewedModel(recipes, query)?.id, id, query);
});

test('the list that ships can be read', () => {
  assert.ok(Array.isArray(readReviewedRecipes(resolve(import.meta.dirname, '../../config'))));
});
