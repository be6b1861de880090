/*
 * Stages one picture twice, before and after its project folder exists: the first attempt must
 * fail and leave the projects' root empty, the second must succeed.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createSnapshotStagingService } from './snapshot-staging.ts';

test('pictures for a project that is gone leave no folder, which would keep its archive from coming back', async (t) => {
  const projectsRoot = mkdtempSync(join(tmpdir(), 'fabrio-snapshots-'));
  t.after(() => rmSync(projectsRoot, { recursive: true, force: true }));
  const { stage } = createSnapshotStagingService({ projectsRoot });
  // Just the two bytes that open a JPEG and the two that close it, which is the least that the
  // service accepts.
  const dataUrl = `data:image/jpeg;base64,${Buffer.from('ffd8ffd9', 'hex').toString('base64')}`;
  const request = { projectId: 'film', captures: [{ id: 'capture-a-f1', dataUrl }] };
  await assert.rejects(stage(request), { message: /project_id_invalid/ });
  assert.deepEqual(readdirSync(projectsRoot), []);
  mkdirSync(join(projectsRoot, 'film'));
  assert.equal((await stage(request)).ok, true);
});
