/*
 * Writes the same short sound inside a project's assets folder and outside the project, then runs
 * the check of a dialogue mix against records that point to each. Only the record's artifactPath
 * changes between the runs, so the result depends on where it leads. The sound in the project is
 * accepted; the outside copy and a path without a file are refused with the same code.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { drawingSoundWave } from '../../../config/contracts/drawing/drawingSound.ts';
import { AUDIO_DIALOGUE_SAMPLE_RATE } from '../../../config/contracts/media/audio-dialogue.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { createProjectFileStorage } from '../../files/project-file-storage.ts';
import { dialogueMixMetadata } from './dialogue-mix.ts';

test('the lines of a dialogue are read from a sound of its project, wherever its record leads', async (t) => {
  const projectsRoot = mkdtempSync(join(tmpdir(), 'fabrio-mix-'));
  t.after(() => rmSync(projectsRoot, { recursive: true, force: true }));
  const { resolveAsset, roots } = createProjectFileStorage(undefined, { projectsRoot });
  const { assets } = roots('film');
  mkdirSync(assets, { recursive: true });
  // Ten samples, which the single take below covers from frame 0 on.
  const bytes = drawingSoundWave(new Float32Array(10), { sampleRate: AUDIO_DIALOGUE_SAMPLE_RATE });
  // The second file lies beside the project's folder. Both hold equal bytes, so its place alone
  // can be the reason for a refusal.
  const [own, foreign] = [join(assets, 'lines.wav'), join(projectsRoot, 'lines.wav')];
  for (const file of [own, foreign]) writeFileSync(file, bytes);
  const takes = [{ id: 'line', signature: 'a'.repeat(64), start: 0, frames: 10 }];
  // The line names no recording of its own, so getAsset is asked only for the source.
  const line = { id: 'line', roleId: '', text: 'Hi', direction: '', pauseMs: 0 };
  const audioDialogueDraft = {
    modelId: 'speech',
    roles: [{ id: 'role', name: 'Ada', voiceId: '' }],
    lines: [line],
  };
  const importMix = (artifactPath: string) =>
    dialogueMixMetadata({
      payload: {
        projectId: 'film',
        kind: 'audio',
        base64: '',
        sourceNodeId: 'sound',
        expectedRevision: 1,
        providerId: 'local-adapter',
        modelId: 'speech',
        generationRecipe: { sourceNodeId: 'sound', data: { audioDialogueDraft } },
        audioDialogueMix: { takes, source: { assetId: 'asset:dialogue-source_1', takes } },
      },
      bytes,
      assetId: 'asset:mix',
      outputBinding: 'replace-source',
      taskId: undefined,
      resolveAsset,
      // Answers any id with this record, so the source id in the payload needs only the right
      // beginning.
      getAsset: async () => ({ kind: 'audio', artifactPath }) as ProjectAsset,
    });
  const { audioDialogueMix } = await importMix(own);
  assert.deepEqual(audioDialogueMix, {
    takes,
    assetId: 'asset:mix',
    source: { assetId: 'asset:dialogue-source_1', takes },
  });
  // The first path exists outside the project; the second is inside its assets but was never
  // written.
  for (const path of [foreign, join(assets, 'gone.wav')]) {
    await assert.rejects(importMix(path), { message: 'AUDIO_DIALOGUE_SOURCE_INVALID' });
  }
});
