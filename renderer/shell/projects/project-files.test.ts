/*
 * Runs createProjectFiles against a stub backend and a stub canvas, and checks what reaches the
 * backend and what the user is told. Each test records calls in arrays and compares them at the
 * end or after each export. The stubs read mutable variables when they are called, so a test
 * changes the open project or the backend's answer between steps; the order of those steps
 * therefore matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { translateText } from '../../i18n/translate.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { createProjectFiles } from './project-files.ts';

test('an import reads no file that is too large, and makes nothing once another project is open', async () => {
  const told: string[] = [];
  const imported: unknown[] = [];
  const opened: string[] = [];
  // Runs inside the canvas flush, which lets a step change the open project in the middle of an
  // import.
  let afterFlush = () => {};
  const project = (projectId: string) =>
    ({
      projectId,
      // The canvas id equals the project id here; the test of the draft below keeps them apart.
      getState: () => ({ status: 'ready', canvasId: projectId }),
      getDocument: () => ({ nodes: [], edges: [] }),
      flushPendingChanges: async () => afterFlush(),
    }) as unknown as CanvasStore;
  const [one, other] = [project('one'), project('other')];
  let open = one;
  const files = createProjectFiles({
    backend: () =>
      testBackend({
        async projectImportFile({ content }: { content: string }) {
          imported.push(content);
          if (content === 'old') throw new Error('project_file_version_unsupported');
          return {
            ok: true,
            projectId: 'new',
            revision: 1,
            document: { nodes: [] },
            currentCanvasId: 'scene',
          };
        },
      }),
    canvas: () => open,
    confirmProjectTransition: async () => true,
    openImported: async (...place) => void opened.push(place.join('/')),
    say: (text) => translateText('en', text),
    alert: async (text) => void told.push(messageFor(text, 'zh')),
    download: () => {},
  });
  const bringIn = (content: string, size = content.length) =>
    files.importFile({ size, text: async () => content });
  // The text has five characters but the stated size is 33 MB, above the limit of 32, so only the
  // size can cause the refusal.
  await bringIn('large', 33 * 1024 * 1024);
  await bringIn('old');
  // The import starts while one is open, and the flush puts other in its place. The import must
  // notice this afterwards and stop before it sends the content.
  afterFlush = () => {
    open = other;
  };
  await bringIn('late');
  // Both are set back, or the next imports would meet a switched project again.
  open = one;
  afterFlush = () => {};
  // Two imports start without waiting for each other. Only the first reaches the backend, and the
  // second is dropped without a message.
  await Promise.all([bringIn('good'), bringIn('at the same time')]);
  assert.deepEqual(told, [
    '工程导入失败：工程文件超过 32 MB，请减少文字内容后重试。',
    '工程导入失败：此工程文件版本暂不支持，请使用兼容版本。',
    '工程导入失败：当前工程已切换，请重新导入。',
  ]);
  // Of five attempts only two contents were sent: old, which the backend refused, and good. The
  // single opened place joins the project id and the current canvas id of the backend's answer.
  assert.deepEqual([imported, opened], [['old', 'good'], ['new/scene']]);
});

test('a draft is made from the canvas that this window shows, whatever another window opened last', async () => {
  const asked: unknown[] = [];
  const canvas = {
    projectId: 'film',
    // Differs from the project id, so passing the wrong one of the two would show in the recorded
    // call.
    getState: () => ({ status: 'ready', canvasId: 'film-c2' }),
    getDocument: () => ({ nodes: [{ id: 'cut', data: { pluginId: 'clip-studio' } }], edges: [] }),
    flushPendingChanges: async () => {},
  } as unknown as CanvasStore;
  const backend = {
    async clipExport({ canvasId, nodeId }: { canvasId?: string; nodeId: string }) {
      asked.push([canvasId, nodeId]);
      return { draftDirectory: '/drafts/film', outputPath: '/drafts/film/draft.json' };
    },
    revealPath: async () => ({ ok: true }),
  };
  const files = createProjectFiles({
    backend: () => testBackend(backend),
    canvas: () => canvas,
    confirmProjectTransition: async () => true,
    openImported: async () => {},
    say: (text) => translateText('en', text),
    // Any alert fails the test, since this export is meant to succeed.
    alert: async (text) => assert.fail(messageFor(text, 'zh')),
    download: () => {},
  });
  // The caller gives only the node id; the canvas id has to come from the canvas that is open
  // here.
  await files.exportJianying('cut');
  assert.deepEqual(asked, [['film-c2', 'cut']]);
});

test('who exports a project is told of the media and chats that the file leaves out', async () => {
  const canvas = {
    projectId: 'film',
    getState: () => ({ status: 'ready', canvasId: 'film' }),
    getDocument: () => ({ nodes: [], edges: [] }),
    flushPendingChanges: async () => {},
  } as unknown as CanvasStore;
  // Spread last into the backend's answer, so a fileName in it replaces film.fbos. Each assignment
  // below replaces the whole object, and counts from an earlier step don't carry over.
  let left: object = { missingAssetCount: 2, unreadableChatCount: 1 };
  const projectExportFile = async () => ({ ok: true, fileName: 'film.fbos', content: '{}', ...left });
  const told: string[] = [];
  const files = createProjectFiles({
    backend: () => testBackend({ projectExportFile }),
    canvas: () => canvas,
    confirmProjectTransition: async () => true,
    openImported: async () => {},
    say: (text) => translateText('en', text),
    alert: async (text) => assert.fail(messageFor(text, 'en')),
    // Nothing is downloaded; the stub calls tell with the name at once and keeps the English
    // message.
    download: (name, _content, tell) => void told.push(messageFor(tell(name), 'en')),
  });
  await files.exportProject();
  // With nothing missing, the notice is only the sentence with the name, and the Chinese default
  // title in it is told in English.
  left = { missingAssetCount: 0, fileName: '我的项目.fbos' };
  await files.exportProject();
  assert.match(told[0]!, /film\.fbos\. Damaged chats left out: 1\. Media files not in it: 2\./);
  assert.equal(told[1], 'In your downloads now: My project.fbos');
  left = { missingAssetCount: 0, holdsChats: true };
  await files.exportProject();
  assert.equal(told[2], 'In your downloads now, with what you wrote in its chats: film.fbos');
  // The notice must name the text files themselves, not only count them.
  left = { missingAssetCount: 0, unseenTexts: ['passwords.txt'] };
  await files.exportProject();
  assert.match(
    told[3]!,
    /: film\.fbos\. Text files that no canvas shows any more are in it, too: passwords\.txt/,
  );
});
