/*
 * Checks what a model is told of the canvas before it asks, against a test backend and cards made
 * by hand. One test reads the note as text, the other the kinds of cards that decide about tools.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { defaultClipState } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { canvas, textNode } from '../../../../local-backend/repositories/database/test-project.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import { canvasNote, cardsInSight } from './canvas-summary.ts';

test('a model knows what the shots of a story show, and which of the films is meant', async () => {
  // Two clips of 4 seconds, starting at 0 and 4, end at 8: hence "8 s: Fox, Owl" below.
  const clips = ['Fox', 'Owl'].map((title, at) => ({ id: title, title, startTime: at * 4, duration: 4 }));
  const state = { ...defaultClipState(), tracks: { v1: clips } };
  const card = (id: string, type: string, data: object): CanvasNode => ({ ...textNode(id), type, data });
  const document = canvas(
    card('shot', 'clip', { clipTitle: 'Shot 1', prompt: 'A fox in the snow', duration: 3.5 }),
    card('cut', 'file', { name: 'Clips', pluginId: 'clip-studio', legacyPluginState: state }),
  );
  const backend = testBackend({ projectOpen: async () => ({ document, revision: 1 }) });
  // No card is called 'gone', so the note must name 'cut' alone as open.
  const note = await canvasNote(backend, { projectId: 'p', canvasId: 'p' }, ['shot'], ['cut', 'gone']);
  for (const told of [
    '"text":"A fox in the snow","durationSeconds":3.5',
    '"film":"8 s: Fox, Owl"',
    '"this", or "it" where nothing newer was spoken of): ["shot"]',
    'Open in its editor: ["cut"]',
  ]) {
    assert.ok(note.includes(told), `${told} in ${note}`);
  }
});

test('what a message brings along gets its tools before what lies on the canvas', () => {
  // The reference is in the prompt and the text card is selected: 'file' must come before 'text',
  // and nothing is left for others.
  const reference = JSON.stringify({ kind: 'project-file', label: 'trip.txt', mediaType: 'file' });
  const { chosen, others } = cardsInSight([textNode('a')], ['a'], `What is missing?\n\n${reference}`);
  assert.deepEqual([chosen, others], [['file', 'text'], []]);
});
