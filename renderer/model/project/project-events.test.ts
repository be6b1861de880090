/*
 * Feeds notices to one handler for the project 'film', with a fake host and page, and compares
 * what each sets off, in order. The fake frames run right after each notice, so a focus put off to
 * the next frame lands in the same result. The table's rows share that handler, so a focus
 * sequence seen in one row still counts in the next; the web case gets a fresh handler.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { ProjectNotice } from '../../backend/project-event-streams.ts';
import { createProjectEventHandler } from './project-events.ts';

function windowOn(canvasId: string, isWeb = false) {
  const told: unknown[] = [];
  const frames = new Map<number, () => void>();
  const page = {
    // push answers the new length, so the comparison makes it the boolean that dispatchEvent has
    // to return.
    dispatchEvent: (event: Event) => told.push(event.type) > 0,
    requestAnimationFrame: (callback: () => void) => {
      frames.set(frames.size + 1, callback);
      return frames.size;
    },
    // The entry is overwritten, not deleted, because handles come from the size of the map: with 1
    // and 2 waiting, deleting 1 would hand out 2 again and overwrite a live frame.
    cancelAnimationFrame: (frame: number) => void frames.set(frame, () => {}),
  };
  const host = {
    projectId: 'film',
    canvasId: () => canvasId,
    nodes: () => [{ id: 'a' }, { id: 'b' }] as CanvasNode[],
    onFocusNodes: (ids: string[]) => told.push(ids),
    onRemoteDocument: ({ revision }: { revision?: number }) => told.push(revision),
    onRunCounts: () => void told.push('counts'),
    refreshConversations: async () => void told.push('conversations'),
  };
  const { receive } = createProjectEventHandler(host, isWeb, page);
  return {
    told,
    receive(event: object, isFromStream = true) {
      receive({ projectId: 'film', kind: 'document', ...event } as ProjectNotice, isFromStream);
      for (const frame of [...frames.values()]) frame();
      frames.clear();
      // splice empties the very array that the fakes push to, so each call answers only for its
      // own notice.
      return told.splice(0);
    },
  };
}

test('what news of a project lead to', () => {
  const focus = (nodeIds: string[], more = {}) => ({ kind: 'canvas.focus', command: { nodeIds }, ...more });
  const { receive } = windowOn('film');
  const document = { nodes: [], edges: [] };
  // A row holds the notice, whether it comes from the stream, and the effects. Sequence 7 works
  // once and then answers nothing, so those two rows must keep their order. 'gone' is no node of
  // the host and drops out; with no node left, not even the navigation is sent.
  const cases: [object, boolean, unknown[]][] = [
    [{ document, revision: 3 }, true, [3]],
    [{ document, revision: 3 }, false, []],
    [{ document, revision: 3, projectId: 'other' }, true, []],
    [{ kind: 'resume-reset', document, revision: 4 }, true, ['conversations', 4]],
    [{ conversationBodyChanged: true }, true, ['conversations']],
    [{ conversationBodyChanged: true }, false, []],
    [{ kind: 'comfy.run.status', status: 'running' }, true, []],
    [{ kind: 'comfy.run.status', status: 'running', progress: { value: 1, max: 8 } }, false, ['counts']],
    [focus(['b', 'gone'], { sequence: 7 }), true, ['quillion:navigate', ['b']]],
    [focus(['b'], { sequence: 7 }), true, []],
    [focus(['gone']), true, []],
    [focus(['a'], { canvasId: 'second' }), true, []],
  ];
  for (const [event, isFromStream, expected] of cases) {
    assert.deepEqual(receive(event, isFromStream), expected, JSON.stringify(event));
  }
  // The same notice led to nothing in the table: outside the stream, a conversation change counts
  // only where isWeb is true.
  assert.deepEqual(windowOn('film', true).receive({ conversationBodyChanged: true }, false), [
    'conversations',
  ]);
});
