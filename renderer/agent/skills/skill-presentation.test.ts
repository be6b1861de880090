/*
 * Checks how a skill's title, summary and cover are chosen from the built-in texts, the catalogue
 * and the package, and that the catalogue's clean-up entries can be used for routing.
 */
import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { test } from 'node:test';
import { mediaCleanupDeclaration, mediaCleanupSkillRoutes } from '../intent/media-cleanup.ts';
import { presentSkill, SKILL_CATALOG } from './skill-presentation.ts';

test('a skill nobody knows looks like what its package says', () => {
  assert.deepEqual(presentSkill('of-a-friend', 'Cuts on the beat.'), {
    title: 'of-a-friend',
    summary: 'Cuts on the beat.',
    cover: '',
  });
  assert.equal(
    presentSkill('brand-ad', 'Cuts on the beat.').summary,
    '制作基于品牌与产品素材的官方宣传短片。',
  );
  assert.equal(presentSkill('constructor').title, 'constructor');
});

test('skills that come along speak the language of the page, not that of their instructions', () => {
  // The folder is looked up from the working directory. A name in it without a built-in summary
  // would fall back to the package's text and fail here.
  for (const name of readdirSync('skills'))
    assert.notEqual(presentSkill(name, 'Of its package').summary, 'Of its package', name);
});

test('what cleans up media declares actions that there are, and words that find them', () => {
  for (const kind of ['image', 'video', 'audio'] as const) {
    assert.ok(mediaCleanupDeclaration(SKILL_CATALOG.skills, kind).tasks.length > 0);
  }
  assert.equal(mediaCleanupSkillRoutes(SKILL_CATALOG.skills).length, 3);
  for (const { cleanup } of SKILL_CATALOG.skills) {
    // An invalid pattern throws in the constructor, which is what fails the test.
    for (const trigger of cleanup?.triggers ?? []) assert.ok(new RegExp(trigger, 'i'));
  }
});
