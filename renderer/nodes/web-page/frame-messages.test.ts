/*
 * Checks which messages from the frame of a saved page are let through. Each case starts from a
 * message in order and changes a little of it, so that a refusal can be traced to that change.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { validateWebPageFrameMessage } from './frame-messages.ts';

/**
 * The given fields come last, so that a case can replace the source or the channel too.
 */
const accepts = (message: object) =>
  validateWebPageFrameMessage({ source: 'fbo-web-frame', channel: 'c', ...message }, 'c') !== undefined;
const candidate = { kind: 'image', tagName: 'img', url: 'https://site.test/a.png' };
const accepted = (given: object) => accepts({ type: 'candidate', candidate: { ...candidate, ...given } });

test('only messages of the own frame in the right form are heard', () => {
  assert.ok(accepts({ type: 'ready' }));
  assert.ok(!accepts({ type: 'ready', channel: 'former' }));
  assert.ok(!accepts({ type: 'ready', source: 'fbo-web-host' }));
  // A name that every object inherits must not pass for a known type.
  assert.ok(!accepts({ type: 'constructor' }));
  const changes = (style: object) =>
    accepts({ type: 'html-change', adjustments: [{ at: 9, elementId: 'a', style }] });
  assert.ok(changes({ translate: '10.5px -3px', opacity: '0.5' }));
  for (const style of [{ color: 'red' }, { width: '"><script>' }, { width: 'url(a)' }, { width: 9 }])
    assert.ok(!changes(style), JSON.stringify(style));
  assert.ok(accepts({ type: 'selection', selection: null }));
  // An element may lie partly outside the viewport and have no width, hence the negative y and the
  // 0.
  const rect = { x: 1, y: -1, width: 0, height: 2 };
  assert.ok(accepts({ type: 'selection', selection: { elementId: 'a-1', tagName: 'H1', rect } }));
  assert.ok(!accepts({ type: 'selection', selection: { elementId: 'a"]', tagName: 'H1', rect } }));
  // Only the opacity is out of range here.
  const style = { width: 1, height: 1, rotate: 0, opacity: 1.5 };
  assert.ok(!accepts({ type: 'selection', selection: { elementId: 'a', tagName: 'p', rect, style } }));
});

test('a candidate holds what its kind needs, and no more than the server takes', () => {
  assert.ok(accepted({}));
  assert.ok(accepted({ dataUrl: 'DATA:image/png;base64,AA', url: undefined }));
  // Each is laid over a valid image. The film in `dataUrl` is refused although the valid `url` is
  // still there, and the long texts are one character over their limits of 40 and 12,000.
  const refused = [
    { url: 'ftp://site.test/a' },
    { url: 'https://me:it@site.test/a' },
    { url: '/a.png' },
    { dataUrl: 'data:video/mp4;base64,AA' },
    { tagName: 'x'.repeat(41) },
    { kind: 'text', text: ' ' },
    { kind: 'text', text: 'x'.repeat(12_001) },
    { textRange: { start: 2, end: 1 } },
    { kind: 'file' },
  ];
  for (const given of refused) assert.ok(!accepted(given), JSON.stringify(given).slice(0, 80));
  assert.ok(accepted({ kind: 'text', text: 'x', textRange: { start: 0, end: 1 } }));
});
