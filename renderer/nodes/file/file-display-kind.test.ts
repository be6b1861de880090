/*
 * Checks the choice of a file's card against a table of node data in which name and MIME type
 * agree, disagree or are missing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { fileNodeDisplayKind } from './file-display-kind.ts';

test('a file has its card by type and name', () => {
  // The type may carry parameters, as in "application/zip; x=1", and application/octet-stream must
  // leave the choice to the name.
  const cases: [Record<string, string>, string][] = [
    [{ model: 'plugin', pluginId: 'clip-studio' }, 'plugin'],
    [{ name: 'a.ZIP' }, 'zip'],
    [{ name: 'a.bin', mimeType: 'application/zip; x=1' }, 'zip'],
    [{ name: 'a.zip', mimeType: 'application/octet-stream' }, 'zip'],
    [{ title: 'a.glb' }, 'model'],
    [{ name: 'a.obj', mimeType: 'text/plain' }, 'model'],
    [{ name: 'notes.md', mimeType: 'text/plain' }, 'text'],
    [{ name: 'a.pdf', mimeType: 'application/octet-stream' }, 'pdf'],
    [{ name: 'page', mimeType: 'text/html; charset=utf-8' }, 'html'],
    [{ name: 'a.png', mimeType: 'image/png' }, 'image'],
    [{ name: 'a.docx' }, 'binary'],
  ];
  // The data serves as the message, so a failure shows its row.
  for (const [data, kind] of cases) assert.equal(fileNodeDisplayKind(data), kind, JSON.stringify(data));
});
