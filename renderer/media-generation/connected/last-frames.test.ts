import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { DerivedLastFrameRequest } from '../../../config/contracts/media/media-inspection.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { withLastFrames } from './last-frames.ts';

const film = (id: string, data: object) => ({ id, type: 'video', data });
const link = (sourceNodeId: string, sourcePortId: string, targetPortId: string) => ({
  id: `${sourceNodeId}-${targetPortId}`,
  sourceNodeId,
  sourcePortId,
  targetNodeId: 'next',
  targetPortId,
});

test('only films that hand their last frame to a frame of the next one are asked for it', async () => {
  const nodes = [
    film('a', { assetId: 'asset:a' }),
    film('b', { assetId: 'asset:b' }),
    film('empty', {}),
    film('next', {}),
  ];
  const document = (...edges: object[]) => ({ nodes, edges }) as unknown as CanvasDocument;
  const stored = document();
  const asked: DerivedLastFrameRequest[] = [];
  const backend = testBackend({
    mediaDeriveLastFrame: async (request: DerivedLastFrameRequest) => void asked.push(request),
    projectOpen: async () => ({ document: stored }),
  });
  const others = document(
    link('a', 'out_video_stream', 'in_first_frame'),
    link('b', 'out_last_frame', 'in_source_frame'),
    link('empty', 'out_last_frame', 'in_first_frame'),
  );
  assert.equal(await withLastFrames(others, 'next', 'films', backend), others);
  const linked = document(link('a', 'out_last_frame', 'in_first_frame'));
  assert.equal(await withLastFrames(linked, 'next', 'films', backend), stored);
  const request = { projectId: 'films', assetId: 'asset:a', sourceNodeId: 'a', targetNodeId: 'next' };
  assert.deepEqual(asked, [request]);
});
