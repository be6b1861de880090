/*
 * Saves a choice of timeline authority for a story of 600 shots, through a canvas that just
 * records what is committed, and expects a true answer and a saved document without review issues.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { storyReviewIssues } from '../../../config/canvas-model/story/story-review-issues.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { createStoryDocument } from './story-document.ts';

test('where the times of a story stand can be chosen however long it is', async () => {
  // The shots join without gaps: shot0 runs from 0 to 1, shot599 from 599 to 600.
  const nodes = Array.from({ length: 600 }, (_, at) => ({
    id: `shot${at}`,
    type: 'clip',
    position: { x: 0, y: 0 },
    data: { clipIndex: at + 1, startTime: at, duration: 1, endTime: at + 1 },
  }));
  const saved: CanvasDocument[] = [];
  const canvas = {
    getDocument: () => ({ nodes, edges: [] }) as unknown as CanvasDocument,
    getState: () => ({ status: 'ready' }),
    async commitCanonicalDocument(document: CanvasDocument) {
      saved.push(document);
      return true;
    },
  } as unknown as CanvasStore;
  // With no points given, the shots in the arc get the default one.
  assert.equal(await createStoryDocument(canvas).saveTimelineAuthority('canvas', new Map()), true);
  assert.deepEqual(storyReviewIssues(saved[0]!), []);
});
