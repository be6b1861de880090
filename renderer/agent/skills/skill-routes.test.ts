/*
 * Exercises the steps from a message to a skill without a host: the command parser, the router,
 * the choice of reference files and the check of a file that was read. Most expectations rest on
 * the tables of routes and rules, so a changed trigger, priority or exclusion there can give a
 * request another result here. The tests share no state.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import { explicitSkillCommand } from './skill-commands.ts';
import { pluginSkillReferenceFiles, verifySkillFileRead } from './skill-files.ts';
import { CREATIVE_SKILL_ROUTES, routeCreativeSkill } from './skill-routes.ts';

test('of several commands in a message the last one counts, and what only looks like one is none', () => {
  // A slash command needs a hyphen or underscore inside, so "/mv" is none while "$mv" is one.
  // "$123" fits the pattern but has no letter. A command must also begin its word, which rules out
  // the text with "做" before the slash.
  const cases: readonly (readonly [text: string, named: string | undefined])[] = [
    ['拆解它 /video-deconstruct', 'video-deconstruct'],
    ['$koc-video 然后 $mv', 'mv'],
    ['/mv', undefined],
    ['$123', undefined],
    ['做/video-deconstruct', undefined],
    ['/Video-Deconstruct 它', 'Video-Deconstruct'],
    ['', undefined],
  ];
  for (const [text, named] of cases) assert.equal(explicitSkillCommand(text), named, text);
});

test('a request finds the skill that owns it', () => {
  // An exact name wins even beside a workflow word. "/Video-Deconstruct" differs in case from the
  // route's name and is found by its trigger instead. In "build a motion demo" the "ui" of "build"
  // stands five characters before "motion", within the eight that the pattern allows.
  const cases: readonly (readonly [text: string, status: string, reason: string, who: string])[] = [
    ['做个品牌广告 /video-deconstruct', 'selected', 'explicit-command', 'video-deconstruct'],
    ['$video-deconstruct 工作流', 'selected', 'explicit-command', 'video-deconstruct'],
    ['按分阶段流程做品牌广告', 'none', 'explicit-workflow-intent', ''],
    ['/Video-Deconstruct 拆解', 'selected', 'semantic-match', 'video-deconstruct'],
    ['/mv', 'selected', 'semantic-match', 'cool-music-video'],
    ['开箱', 'selected', 'semantic-match', 'koc-video'],
    ['开箱，官方品牌', 'conflict', 'creator-vs-official-brand-intent', 'koc-video brand-ad'],
    ['品牌广告加测评', 'conflict', 'creator-vs-official-brand-intent', 'koc-video brand-ad'],
    ['拆解这支 MV', 'selected', 'priority', 'video-deconstruct cool-music-video'],
    ['build a motion demo', 'selected', 'semantic-match', 'ui-motion'],
    ['make a prototype for a web app', 'selected', 'semantic-match', 'refactoring-ui'],
    ['去除视频里的水印', 'selected', 'semantic-match', 'video-cleanup'],
    ['今天天气怎么样', 'none', 'no-semantic-match', ''],
  ];
  for (const [text, status, reason, who] of cases) {
    const found = routeCreativeSkill(text);
    assert.deepEqual([found.status, found.reason, found.candidates.join(' ')], [status, reason, who], text);
  }
  assert.equal(routeCreativeSkill('拆解这支 MV').skillId, 'video-deconstruct');
});

test('a skill that is switched off is never replaced by a similar one', () => {
  const others = new Set(CREATIVE_SKILL_ROUTES.map(({ id }) => id));
  others.delete('education-studio');
  others.delete('koc-video');
  assert.deepEqual(routeCreativeSkill('做一节课程', others), {
    status: 'disabled',
    candidates: ['education-studio'],
    reason: 'semantic-skill-disabled',
  });
  // "brand-ad" is on and its trigger matches, yet the named skill is answered first.
  assert.equal(routeCreativeSkill('$koc-video 品牌广告', others).reason, 'explicit-skill-disabled');
});

test('a file of a skill is used only as the catalogue knows it', () => {
  const content = '# 说明';
  const sha256 = sha256Hex(content);
  // Four characters but eight bytes, as each Chinese one takes three in UTF-8. The upper-case hash
  // shows that case is evened out before comparing.
  const read = { name: 'a', path: 'SKILL.md', size: 8, sha256: sha256.toUpperCase(), content };
  assert.equal(verifySkillFileRead(read, read, sha256).sha256, sha256);
  const refused = (change: object, digest = sha256) => {
    const given = { ...read, ...change };
    return () => verifySkillFileRead(given, read, digest);
  };
  assert.throws(refused({ path: 'other.md' }), { message: 'AGENT_SKILL_PATH_INVALID' });
  // Blank content is refused before size and hash are looked at, though neither fits here.
  assert.throws(refused({ content: ' ' }), { message: 'AGENT_SKILL_CONTENT_INVALID' });
  assert.throws(refused({ size: content.length }), { message: 'AGENT_SKILL_SIZE_INVALID' });
  assert.throws(refused({ sha256: sha256Hex('other') }), { message: 'AGENT_SKILL_HASH_INVALID' });
  assert.throws(refused({}, sha256Hex('other')), { message: 'AGENT_SKILL_CATALOG_INTEGRITY_INVALID' });
  // The catalogue's digest is compared for "SKILL.md" only, so another file passes without one.
  const reference = { ...read, path: 'references/x.md' };
  assert.equal(verifySkillFileRead(reference, reference, undefined).path, 'references/x.md');
});

test('the files that go with an editor’s skill follow the words of the request', () => {
  // Results come in the order of the rules, not of the words in the request.
  assert.deepEqual(pluginSkillReferenceFiles('director-stage', '让相机跟着动作走'), [
    'references/camera-language.md',
    'references/motion-craft.md',
  ]);
  assert.deepEqual(pluginSkillReferenceFiles('koc-video', '相机'), []);
});
