// Every method of the page's own client, against the real server.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import type { LocalBackend } from '../config/contracts/local-backend-api.ts';
import { createLocalBackendClient } from '../renderer/backend/local-backend-client.ts';
import { ROUTED_METHODS } from '../renderer/backend/local-backend-routes.ts';
import { startTestServer, type TestServer } from './test-server.ts';

// biome-ignore lint/suspicious/noExplicitAny: answers of every shape, each checked by its own row
type Answer = any;
type Row = [method: string, payload: object, check: (answer: Answer) => unknown];

let server: TestServer;
let backend: LocalBackend;

before(async () => {
  server = await startTestServer();
  const page = new URL(`${server.origin}/#fabrio-session=${server.token}`);
  Object.assign(globalThis, { location: page, history: { replaceState() {} }, addEventListener() {} });
  backend = await createLocalBackendClient();
});
after(() => server.remove());

const text = (id: string, parentId?: string) => ({
  id,
  type: 'text',
  position: { x: 0, y: 0 },
  size: { width: 200, height: 100 },
  data: { title: '', text: id },
  ...(parentId && { parentId }),
});
const graph = (...nodes: object[]) => ({ nodes, edges: [] });
const script = { documentId: 'script', nodeId: 'a' };
const take = { taskId: 'take', assetId: 'clip' };
const isOk = ({ ok }: Answer) => ok === true;
const isSecond = ({ canvas }: Answer) => canvas.canvasId === 'second';
const hasNodes =
  (...ids: string[]) =>
  ({ document }: Answer) =>
    document.nodes.map(({ id }: Answer) => id).join() === ids.join();

/** Called in this order on one project; `expectedRevision` is always the current one. */
const ROWS: Row[] = [
  ['projectCreate', { initialDocument: graph(text('a')) }, hasNodes('a')],
  ['projectBootstrap', { initialDocument: graph() }, hasNodes('a')],
  ['projectList', {}, (list) => list.some(({ projectId }: Answer) => projectId === 'film')],
  ['projectRename', { displayName: '新片' }, isOk],
  ['projectSetGroup', { groupName: '短片' }, isOk],
  ['projectTransact', { document: graph(text('a'), text('b')) }, hasNodes('a', 'b')],
  [
    'projectCanonicalPatch',
    { patch: [{ op: 'add', path: '/nodes/-', value: text('c') }] },
    hasNodes('a', 'b', 'c'),
  ],
  ['projectCanvasHistoryState', {}, ({ pastCount }) => pastCount === 2],
  ['projectCanvasHistoryStep', { action: 'undo' }, hasNodes('a', 'b')],
  ['projectOpen', {}, hasNodes('a', 'b')],
  ['projectExportDocument', {}, (exported) => hasNodes('a', 'b')({ document: JSON.parse(exported) })],
  ['projectLedger', { limit: 2 }, (entries) => entries.length === 2],
  ['projectReadModels', {}, ({ assets }) => assets['node:a'].kind === 'text'],
  ['projectDiagnostics', {}, ({ projectId }) => projectId === 'film'],
  ['projectCoverAssets', {}, (assets) => assets.length === 0],
  ['projectMemoryPresence', { token: 'window-1', active: true }, isOk],
  ['projectFlush', {}, isOk],

  ['projectTextDocumentRead', script, (document) => document === null],
  ['projectTextDocumentWrite', { ...script, text: 'one' }, isOk],
  ['projectTextDocumentWrite', { ...script, text: 'two' }, ({ version }) => version === 2],
  ['projectTextDocumentRead', script, (document) => document.text === 'two'],
  ['projectTextDocumentVersions', script, ({ versions }) => versions.length === 2],
  ['projectTextDocumentVersionRead', { ...script, version: 1 }, (version) => version.text === 'one'],
  ['projectTextDocumentVersionContent', { ...script, version: 1 }, ({ content }) => content === 'one'],
  ['projectTextDocumentVersionDiff', { ...script, fromVersion: 1, toVersion: 2 }, (diff) => diff !== null],
  ['projectTextDocumentVersionUpdate', { ...script, version: 1, title: 'first' }, isOk],
  ['projectTextDocumentVersionMaterialize', { ...script, version: 1 }, isOk],
  ['projectTextDocumentVersionRestore', { ...script, version: 1 }, isOk],
  ['projectTextDocumentVersionRemove', { ...script, version: 2 }, ({ idempotent }) => !idempotent],

  ['projectUpsertGenerationTask', { taskId: 'old', state: { status: 'queued' } }, isOk],
  ['projectGenerationCreate', { taskId: 'new', state: {} }, isOk],
  ['projectGenerationTransition', { taskId: 'new', status: 'running' }, isOk],
  ['projectGenerationStart', { ...take, sourceNodeId: 'a' }, isOk],
  ['projectGenerationTransition', { ...take, status: 'running' }, isOk],
  ['projectGenerationFinalize', take, isOk],
  ['projectGenerationStart', { taskId: 'take2', assetId: 'clip2', sourceNodeId: 'a' }, isOk],
  ['projectGenerationFail', { taskId: 'take2', assetId: 'clip2', error: 'x' }, isOk],

  ['projectCanvasCreate', { canvasId: 'second', displayName: '第二幕' }, isSecond],
  ['projectCanvasList', {}, ({ canvases }) => canvases.length === 2],
  ['projectCanvasOpen', { canvasId: 'second' }, hasNodes()],
  ['projectCanvasRename', { canvasId: 'second', displayName: '第三幕' }, ({ renamed }) => renamed],
  ['projectCanvasPin', { canvasId: 'second', pinned: true }, ({ canvas }) => canvas.pinned],
  [
    'projectCanvasPreviewSet',
    { canvasId: 'second', preview: { blank: true, revision: 1, capturedAt: 1 } },
    isOk,
  ],
  ['projectCanvasPreviewList', {}, (previews) => previews.second.blank === true],
  ['projectCanvasPreviewGet', { canvasId: 'second' }, ({ blank }) => blank === true],
  ['projectCanvasDelete', { canvasId: 'second' }, ({ deleted }) => deleted],
  ['projectDelete', {}, isOk],
];

test('each method does its work, and one whose service is still to come says so', async () => {
  for (const [method, payload, check] of ROWS) {
    const isNew = method === 'projectCreate';
    const expectedRevision = isNew ? 0 : (await backend.projectOpen!({ projectId: 'film' }))!.revision;
    const answer = await backend[method]({ projectId: 'film', expectedRevision, ...payload });
    assert.ok(check(answer), `${method}: ${JSON.stringify(answer)}`);
  }
  const tested = new Set(ROWS.map(([method]) => method));
  const clone = { sourceNodeId: 'a', cloneNodeId: 'b' };
  const ids = { projectId: 'film', nextProjectId: 'next', canvasId: 'film', ...clone };
  const payload = { ...ids, expectedRevision: 1, clones: [clone] };
  for (const method of ROUTED_METHODS.filter((name) => !tested.has(name))) {
    const call = async () => backend[method](payload);
    await assert.rejects(call, /_UNAVAILABLE$|_NOT_BUILT:/, `${method} is built: it needs a row above.`);
  }
});
