/*
 * Calls the motion method with one thing wrong at a time and compares the code of the error. The
 * fake backend opens a canvas and, unless the case takes the desktop away, offers to film; it is
 * given nothing that writes. A shared set of good parameters and a plain drawing are the starting
 * point, and each case overrides just what it is about.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { canvas, textNode } from '../../../../local-backend/repositories/database/test-project.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import type { MethodCall } from '../agent-method.ts';
import { MOTION_METHODS, motionTitle } from './agentMotionRender.ts';

const [method] = MOTION_METHODS;
const drawing: CanvasNode = {
  ...textNode('drawing', { customNodeTypeId: 'builtin-drawing-animation' }),
  type: 'file',
};
const WANTED = {
  sourceNodeId: 'drawing',
  runtime: 'script',
  title: 'Green',
  source: 'export default () => ({})',
  width: 64,
  height: 64,
  fps: 10,
  duration: 1,
};

test('a script that can’t be filmed is refused before anything is written', async () => {
  // The same drawing with a script already bound to it, for the cases in which the caller has to
  // name that script.
  const bound = { ...drawing, data: { ...drawing.data, motionProject: { assetId: 'old', name: 'old' } } };
  const filmed = (params: object, { canvasLocked = false, node = drawing, isDesktop = true } = {}) => {
    const document = { ...canvas(node, textNode('text')), canvasLocked };
    const backend = testBackend({
      // Leaving renderMotionScript out stands for a place without the desktop.
      projectOpen: async () => ({ document, revision: 1 }),
      ...(isDesktop && { renderMotionScript: async () => ({ ok: true }) }),
    });
    const place = { projectId: 'film', canvasId: 'film' };
    const call = { place, actionId: 'a', signal: new AbortController().signal, backend };
    return method!.execute({ ...WANTED, ...params }, call as unknown as MethodCall);
  };
  // A title of blanks is long enough for the schema and is refused by motionTitle, whereas an
  // unknown runtime and a blank source already fail as parameters. The binding is wrong both ways:
  // a script that the caller doesn't name, and a named one that the drawing doesn't have.
  const cases: [code: string, params: object, members?: object][] = [
    ['CANVAS_LOCKED', {}, { canvasLocked: true }],
    ['MOTION_RENDER_DRAWING_NODE_REQUIRED', { sourceNodeId: 'text' }],
    ['MOTION_RENDER_DESKTOP_REQUIRED', {}, { isDesktop: false }],
    ['MOTION_RENDER_INPUT_INVALID', { title: '  ' }],
    ['INVALID_PARAMS', { runtime: 'flash' }],
    ['INVALID_PARAMS', { source: ' ' }],
    ['MOTION_RENDER_BINDING_CHANGED', {}, { node: bound }],
    ['MOTION_RENDER_BINDING_CHANGED', { expectedMotionProjectAssetId: 'old' }],
  ];
  for (const [code, params, members] of cases) {
    // The last argument names the case in a failure, as all of them share this line.
    await assert.rejects(filmed(params, members), { code }, JSON.stringify([code, params]));
  }
  // The messages matter as well: they tell the agent which id to pass in its next call.
  await assert.rejects(filmed({}, { node: bound }), /expectedMotionProjectAssetId "old"/);
  await assert.rejects(filmed({ sourceNodeId: 'text' }), new RegExp(`There are ${drawing.id}`));
  // The outer blanks go first, then the slash and the colon each become an underscore.
  assert.equal(motionTitle(' a/b:c '), 'a_b_c');
});
