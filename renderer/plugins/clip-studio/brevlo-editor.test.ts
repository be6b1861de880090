/*
 * Runs the clip editor without a browser, against a made-up canvas, backend and frame. The test
 * plays the page in the frame: say() hands messages to the editor, and the fake postMessage
 * answers what the editor sends. Its stages build on each other, from a refused import through a
 * change of the card to a refused save. The variables at the top are switched between stages, so
 * their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pluginStateHash } from '../../../config/canvas-model/plugins/plugin-node-state.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { BREVLO_MESSAGE_CHANNEL } from '../../../config/contracts/plugins/clip-editor-messages.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';
import { createBrevloEditor } from './brevlo-editor.ts';

test('a file that could not come onto the canvas is tried again with the next save, which is told once it is done', async () => {
  const node = { id: 'editor', type: 'file', position: { x: 0, y: 0 }, data: {} } as unknown as CanvasNode;
  // The plug-in state in the store. The baseline hash is taken from it at each call, so it has to
  // change together with the document.
  let held = {};
  let document = { nodes: [node], edges: [] };
  const imported: string[] = [];
  let isFull = true;
  let isRefused = false;
  // What the page reports when asked to persist. Its one clip uses sea, and nothing uses storm.
  let project: object = {
    timeline: { tracks: [{ id: 'v1', type: 'video', clips: [{ id: 'a', mediaId: 'sea' }] }] },
  };
  // While false, the page doesn't echo the project it is given.
  let isFollowing = false;
  const followers: (() => void)[] = [];
  const frame = {
    postMessage({ type, requestId, ...sent }: { type: string; requestId?: string; project?: object }) {
      if (type === 'host.init' && isFollowing) {
        const shown = { type: 'editor.state', project: sent.project, reason: 'host.init', dirty: false };
        // Deferred, because a real page never answers inside the postMessage call.
        queueMicrotask(() => say(shown));
      }
      if (type !== 'host.persistence-request') return;
      // The state goes first, then the confirmation with the same requestId, so the project is
      // there when the request is settled.
      say({ type: 'editor.state', project, reason: 'host.persistence', dirty: false, requestId });
      say({ type: 'editor.persistence-ready', requestId, ok: true });
    },
  } as unknown as Window;
  const editor = createBrevloEditor({
    canvas: {
      projectId: 'film',
      getDocument: () => document,
      subscribe(listener: () => void) {
        followers.push(listener);
        return () => {};
      },
      writeInStore: async (write: (basis: object) => Promise<object>) => ({ document, ...(await write({})) }),
    } as unknown as EditorCanvas,
    backend: {
      runtimeKind: 'web-local-backend',
      offers: () => true,
      pluginStateBaseline: async () => ({ pluginStateHash: await pluginStateHash(held) }),
      async pluginCommitState() {
        if (isRefused) throw new Error('ENOSPC');
        return { ok: true, revision: 2 };
      },
      async projectImportWebFiles({ items }: { items: { file: File }[] }) {
        // Throws before the name is noted, so the list holds successful imports only.
        if (isFull) throw new Error('ENOSPC');
        imported.push(items[0]!.file.name);
        return { ok: true, revision: 2, placements: [] };
      },
    } as unknown as LocalBackend,
    nodeId: 'editor',
    editSessionId: 'session',
    language: 'en',
    look: () => ({}),
    frame: () => frame,
    requestSave: () => {},
    onPrepared: () => {},
  });
  function say(message: object): void {
    const data = { channel: BREVLO_MESSAGE_CHANNEL, sessionId: 'session', ...message };
    // The source must be the very object that frame() returns, and the origin the text 'null';
    // otherwise the message is dropped.
    editor.handleMessage({ source: frame, origin: 'null', data });
  }
  const add = (mediaId: string) => {
    const blob = new Blob(['film']);
    say({ type: 'editor.asset', mediaId, name: `${mediaId}.mp4`, mediaType: 'video', blob });
  };

  say({ type: 'editor.ready' });
  add('sea');
  add('storm');
  // Both imports fail while the canvas is full, so the editor may not claim that all is stored.
  await assert.rejects(editor.flush(), { code: 'clip_editor_unsaved' });
  isFull = false;
  // Both files were refused, but only the one still shown in the project is tried again; storm is
  // let go.
  await editor.flush();
  assert.deepEqual(imported, ['sea.mp4']);
  const told = () => [editor.state.getState().isUnsaved, editor.state.getState().text];
  assert.deepEqual(told(), [false, '剪辑工程已保存']);
  say({ type: 'editor.state', project: { timeline: {} }, reason: 'user.edit', dirty: true });
  // Checked without waiting: the edit counts as unsaved as soon as it is reported.
  assert.deepEqual(told(), [true, '正在保存剪辑更改…']);
  await editor.flush();
  assert.deepEqual(told(), [false, '剪辑工程已保存']);
  // Somebody changes the card while there is an edit that wasn't told yet.
  project = { timeline: { tracks: [] }, name: 'Another' };
  // Subscribed before the change, so the step from unsaved to saved can't slip by.
  const stored = new Promise<void>((tell) =>
    editor.state.subscribe((now, before) => before.isUnsaved && !now.isUnsaved && tell()),
  );
  isFollowing = true;
  held = { brevloProject: { name: 'Theirs' } };
  const data = { model: 'plugin', pluginId: 'clip-studio', legacyPluginState: held };
  document = { ...document, nodes: [{ ...node, data }] };
  // The fake canvas tells nobody by itself, so its listeners are called by hand.
  for (const follow of followers) follow();
  await stored;
  assert.deepEqual(told(), [false, '剪辑工程已保存']);
  // What couldn't be saved is taken back.
  isRefused = true;
  const saves: string[] = [];
  const isOver = new Promise<void>((tell) =>
    editor.state.subscribe(({ save }) => {
      saves.push(save);
      if (save === 'error') tell();
    }),
  );
  say({ type: 'editor.state', project: { timeline: {} }, reason: 'user.edit', dirty: true });
  await isOver;
  // Equal to what the store holds. Commits are still refused, so saved can only mean that nothing
  // is left to write.
  say({ type: 'editor.state', project: { name: 'Theirs' }, reason: 'user.edit', dirty: true });
  assert.deepEqual([...told(), saves.at(-1)], [false, '剪辑工程已保存', 'saved']);
});
