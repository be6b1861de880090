/*
 * Checks the parts of a canvas picture that need no browser: the crop, the choice of an address,
 * and storing. The second test gets through without a DOM because a canvas with nothing visible is
 * answered before any surface is made.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { cropAround, publishCanvasPreview } from './canvas-preview.ts';
import { pictureAddress } from './preview-drawing.ts';

const node = (x: number, y: number): CanvasNode => ({
  id: `n${x}`,
  type: 'text',
  position: { x, y },
  size: { width: 100, height: 100 },
  data: {},
});

test('a picture shows all nodes undistorted, and takes only addresses of pictures', () => {
  // Left to right the margins give -48 to 1148, so width is 1196 and height 1196 / 1.6 = 747.5,
  // centred on the nodes.
  const { x, y, width, height } = cropAround([node(0, 0), node(1000, 50)]);
  assert.ok(x <= 0 && y <= 0 && x + width >= 1100 && y + height >= 150);
  assert.equal(width / height, 1.6);
  // The ending is judged without its query, so the film is passed over; a local path is no
  // loadable address, so the slot is taken.
  const cases: [data: object, address: string | undefined][] = [
    [{ url: 'https://a.b/film.mp4?x=1', imageUrl: 'https://a.b/still' }, 'https://a.b/still'],
    [{ url: '/home/x.png', slots: [{ url: 'data:image/png;base64,xx' }] }, 'data:image/png;base64,xx'],
    [{ url: 'data:text/html,x' }, undefined],
  ];
  for (const [data, address] of cases) assert.equal(pictureAddress({ data: { ...data } }), address);
});

test('an empty canvas is stored as blank, and a wrong id not at all', async () => {
  const stored: unknown[] = [];
  const authority = testBackend({
    projectCanvasPreviewSet: async (given: unknown) => void stored.push(given),
  });
  const hidden = { ...node(0, 0), hidden: true };
  const publish = (canvasId?: string) =>
    publishCanvasPreview({ projectId: 'film', canvasId, nodes: [hidden], revision: 7, authority });
  assert.deepEqual(await publish(), { ok: true, blank: true });
  assert.deepEqual(await publish('-bad'), { ok: false, reason: 'canvas-preview-id-invalid' });
  // The wrong id was turned down before the backend was called.
  assert.equal(stored.length, 1);
});
