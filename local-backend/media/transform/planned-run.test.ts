/*
 * Runs a planned subtitle action whose save is refused, and checks that the error points to a file
 * within the project's staging folder. The real work folders and plan runner are used on a
 * temporary directory; the repository is a stub.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { createWorkFolders } from '../../files/work-folders.ts';
import type { PlannedAction } from './media-action.ts';
import { type PlannedRun, runPlannedAction } from './planned-run.ts';
import { SUBTITLES_TOGETHER } from './saved-together.ts';

const root = mkdtempSync(join(tmpdir(), 'fabrio-planned-run-'));
after(() => rm(root, { recursive: true }));

test('finished subtitles that cannot be saved stay where the project can fetch them', async () => {
  const staging = join(root, 'project', 'staging');
  const output = { kind: 'file', mimeType: 'text/plain', extension: '.srt', suffix: 'subtitles' } as const;
  const action: PlannedAction = {
    source: 'video',
    saves: SUBTITLES_TOGETHER,
    // Lets the stored source be used as it is, so the film file never has to exist.
    takesSubtitlesApart: () => true,
    settings: () => ({}),
    plan({ place }) {
      writeFileSync(place('lines.srt'), '1');
      // A prepared plan skips ffmpeg and is only checked for content, which is why no transcoder
      // is given and the file must not be empty.
      return [{ ...output, output: place('lines.srt'), prepared: true }];
    },
  };
  const run = {
    actionId: 'video.subtitle-generate',
    staging,
    workFolder: createWorkFolders(join(root, 'temp')),
    source: { asset: { assetId: 'asset:film', kind: 'video' }, file: join(root, 'film.mp4') },
    given: { settings: {}, progress() {} },
    target: { projectId: 'film', sourceNodeId: 'film', matchesSource: () => true },
    repository: {
      openProject: async () => ({ revision: 1, document: { nodes: [{}] } }),
      // The refusal that makes the finished file worth keeping.
      importAssets: async () => ({ ok: false, error: 'canvas_locked' }),
    },
    watched: (work: (more: object) => unknown) => work({}),
  } as unknown as PlannedRun;
  await assert.rejects(runPlannedAction(action, run), (error: { recoverableOutputPath?: string }) => {
    // The file lies in a work folder of its own, so staging is two levels up.
    assert.equal(dirname(dirname(error.recoverableOutputPath!)), staging);
    return true;
  });
});
