/*
 * Checks which extra reading a request brings and how it is written out, against the real agent
 * profile on disk. Manifest and documents are read while the module loads, so a listed path
 * without its file fails before a test is even registered. Choosing by role and request is tried
 * on these texts, the wording for skills and references on small made-up ones, and at the end each
 * stage of the staged workflows must find its documents in the profile.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { STAGED_WORKFLOWS } from '../intent/staged-workflows.ts';
import { onDemandContext, selectKnowledgeProfiles } from './on-demand-context.ts';
import { loadWorkflowStageReferences } from './plans/stage-references.ts';

const PROFILE = join(import.meta.dirname, '../../../agent-profiles/v0.1');
const manifest = JSON.parse(readFileSync(join(PROFILE, 'manifest.json'), 'utf8'));
/**
 * Members of the manifest that are plain strings or numbers drop out here; what is left maps ids
 * to paths, and each of those paths is read below.
 */
const groups = Object.values(manifest).filter((group) => typeof group === 'object') as Record<
  string,
  string
>[];
const documents = Object.fromEntries(
  groups.flatMap(Object.values).map((path) => [path, readFileSync(join(PROFILE, path), 'utf8').trim()]),
);
const texts = { knowledge: manifest.knowledge, documents };

test('only what a request speaks of is there to read', () => {
  const ids = (role: Parameters<typeof selectKnowledgeProfiles>[0], request: string) =>
    selectKnowledgeProfiles(role, request, texts).map(({ id }) => id);
  // 重试 is a failure word, 视频 a media word, and 生成 stands under both media and models. The order is
  // that of SUBJECTS, not of the words in the request.
  assert.deepEqual(ids('executor', '重试生成这段视频'), [
    'provider-failures',
    'media-evidence',
    'model-routing',
  ]);
  assert.deepEqual(ids('executor', '导出'), ['media-evidence']);
  assert.deepEqual(ids('executor', '把标题改成冬天'), []);
  assert.deepEqual(ids('router', '重试生成这段视频'), []);
  assert.throws(
    () => selectKnowledgeProfiles('executor', '导出', { ...texts, documents: {} }),
    /AGENT_KNOWLEDGE_PROFILE_MISSING:media-evidence/,
  );
  const [known] = selectKnowledgeProfiles('executor', '导出', texts);
  assert.match(
    onDemandContext({ knowledge: [known!] }),
    /^On-demand knowledge knowledge\/media-evidence\.md:\n# /,
  );
});

test('whoever works reads the references of his stage, and the skill that he works by', () => {
  const skills = [
    { id: 'skills/comic', content: 'Draw.' },
    { id: 'skills/film/references/light.md', content: 'Light.' },
    { id: 'skills/poster' },
  ];
  const references = [{ path: 'agent-workflows/mv/references/post.md', content: 'Cut.' }];
  const read = onDemandContext({ skills, references, creativeSkill: 'comic' });
  assert.match(read, /On-demand skill skills\/comic:\nDraw\./);
  assert.match(read, /On-demand skill skills\/film\/references\/light\.md:\nLight\./);
  assert.match(read, /On-demand skill skills\/poster: .*"poster".*skill\.read_file/);
  assert.match(read, /Current-stage reference agent-workflows\/mv\/references\/post\.md:\nCut\.$/);
  // With no skill chosen the comic merely fits, so a pointer takes the place of its content.
  assert.doesNotMatch(onDemandContext({ skills }), /Draw\./);
  // A verifier is no worker, and no knowledge was given, so not even a heading remains.
  assert.equal(onDemandContext({ skills, references }, 'verifier'), '');
});

test('each stage of a longer film has something to read', () => {
  for (const { id, stages } of STAGED_WORKFLOWS) {
    for (const stage of stages) {
      const [own, plan] = loadWorkflowStageReferences(documents, id, stage.id, '');
      assert.equal(own?.path, `agent-workflows/${id}/references/${stage.id}.md`);
      assert.equal(plan?.path, 'agent-workflows/_shared/stage-execution-plan.md');
    }
  }
  const post = loadWorkflowStageReferences(documents, 'mv', 'post', '加上字幕').map(({ path }) => path);
  // The first two are the stage's own reference and the shared plan, as checked above.
  assert.deepEqual(post.slice(2), [
    'agent-workflows/_shared/video-merge.md',
    'agent-workflows/_shared/subtitle-pipeline.md',
  ]);
});
