/*
 * Checks that a file node counts as a web page by the ending of its name, and that a `pluginId`
 * rules this out even with the type `text/html`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isWebPage } from './web-page-card.ts';

test('a page on the canvas is a web page, the editor of a plug-in is none', () => {
  const file = (data: object) => ({ id: 'a', type: 'file', position: { x: 0, y: 0 }, data }) as CanvasNode;
  assert.equal(isWebPage(file({ name: 'harbour.html' })), true);
  assert.equal(isWebPage(file({ name: '剪辑台', mimeType: 'text/html', pluginId: 'clip-studio' })), false);
});
