/*
 * Runs the guard for editor messages over a table of messages, each paired with whether it is to
 * be taken. A row goes through twice: on the right channel, and on another one, where even a whole
 * message must be refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { BREVLO_MESSAGE_CHANNEL, isBrevloEditorMessage } from './clip-editor-messages.ts';

test('only whole messages of the clip editor are taken', () => {
  const blob = new Blob(['x']);
  const size = { width: 640, height: 360, fps: 24 };
  const ask = (request: object) => ({ type: 'editor.export', sessionId: 's', requestId: 'r', request });
  const state = { type: 'editor.state', sessionId: 's', project: {}, reason: 'user.edit', dirty: true };
  // "toString" is a name that every plain object inherits, so the guard must look for types among
  // own members.
  const cases: [object, boolean][] = [
    [{ type: 'editor.ready' }, true],
    [{ type: 'editor.unknown' }, false],
    [{ type: 'toString' }, false],
    [state, true],
    [{ ...state, sessionId: '' }, false],
    [{ ...state, project: [] }, false],
    [ask({ format: 'mp4', renderedBlob: blob, ...size }), true],
    // Only films and sounds are made by the editor itself.
    [ask({ format: 'srt', renderedBlob: blob, ...size }), false],
    [ask({ format: 'srt', ...size }), true],
    [ask({ format: 'mp4', ...size, fps: Number.NaN }), false],
    [{ type: 'editor.asset', sessionId: 's', mediaId: 'm', name: 'n', mediaType: 'image', blob: 'x' }, false],
  ];
  for (const [message, isTaken] of cases) {
    const sent = { channel: BREVLO_MESSAGE_CHANNEL, ...message };
    // The message names the failing row, though JSON prints NaN as null and a Blob as {}.
    assert.equal(isBrevloEditorMessage(sent), isTaken, JSON.stringify(message));
    assert.equal(isBrevloEditorMessage({ ...sent, channel: 'other' }), false);
  }
});
