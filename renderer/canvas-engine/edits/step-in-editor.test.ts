/*
 * Holds one canvas with a film card and a text card against five changed copies, and expects
 * editorOfStep to name the film only where its legacyPluginState alone differs, and to return
 * undefined as soon as a title, a missing card or the other card is part of the step.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { editorOfStep } from './step-in-editor.ts';

const node = (id: string, data: object) =>
  ({ id, type: 'file', position: { x: 0, y: 0 }, size: { width: 350, height: 400 }, data }) as CanvasNode;
const canvas = (...nodes: CanvasNode[]): CanvasDocument => ({ version: 1, title: '', nodes, edges: [] });
const film = (words: string, title?: string) =>
  node('film', { pluginId: 'clip-studio', ...(title && { title }), legacyPluginState: { words } });

test('a step that changes nothing but the work in an editor is one of that editor', () => {
  const before = canvas(film('Dawn'), node('notes', { text: 'a' }));
  const stepTo = (...nodes: CanvasNode[]) => editorOfStep(before, canvas(...nodes))?.id;
  const notes = node('notes', { text: 'a' });
  assert.equal(stepTo(film('Dusk'), notes), 'film');
  assert.equal(stepTo(film('Dawn', 'Harbour'), notes), undefined, 'its card has another name');
  assert.equal(stepTo(film('Dusk')), undefined, 'a card went, too');
  assert.equal(stepTo(film('Dusk'), node('notes', { text: 'b' })), undefined, 'another card changed, too');
  // Neither version of the notes has a legacyPluginState, so there is no difference in editor work
  // to report.
  assert.equal(stepTo(film('Dawn'), node('notes', { text: 'b' })), undefined, 'a text is no editor');
});
