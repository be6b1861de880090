/*
 * Checks that generationHere fixes project, canvas and document when it is called, not when the
 * function it answers is run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type CanvasCards, generationHere } from './canvas-cards.ts';

test('what takes a while to prepare is generated on the canvas that it was asked for on', async () => {
  const canvas = { projectId: 'film', canvasId: 'one', document: { nodes: ['of one'] } };
  const asked: unknown[] = [];
  const cards = {
    editing: {
      // Getter and getDocument read `canvas` afresh each time, so the Object.assign below acts
      // like the user moving to another canvas between asking and generating.
      get canvasId() {
        return canvas.canvasId;
      },
      projectId: 'film',
      getDocument: () => canvas.document,
    },
    host: { onGenerateMedia: async (...request: unknown[]) => asked.push(...request) },
  } as unknown as CanvasCards;
  const generate = generationHere(cards);
  Object.assign(canvas, { canvasId: 'two', document: { nodes: ['of two'] } });
  await generate!('picture');
  const scope = { projectId: 'film', canvasId: 'one' };
  assert.deepEqual(asked, ['picture', undefined, { nodes: ['of one'] }, { scope }]);
});
