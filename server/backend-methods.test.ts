// Every method of the page's own client, against the real server.
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { after, before, test } from 'node:test';
import type { OfferedBackend } from '../config/contracts/local-backend-api.ts';
import { CANVAS_ROUTES } from '../config/contracts/operations/canvas-edits.ts';
import { requestFor } from '../config/contracts/operations/routes.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { createLocalBackendClient } from '../renderer/backend/local-backend-client.ts';
import { WEB_OPERATIONS } from '../renderer/backend/local-backend-routes.ts';
import { startTestServer, type TestServer } from './test-server.ts';

// biome-ignore lint/suspicious/noExplicitAny: answers of every shape, each checked by its own row
type Answer = any;
/**
 * A check passes by being truthy, since its result goes to assert.ok: the
 * projectUpsertAgentConversation row simply returns the bodyHash it has just stored. The payload
 * is spread over the default projectId and expectedRevision, so a row that names either of them
 * wins.
 */
type Row = [method: string, payload: object, check: (answer: Answer) => unknown];

/**
 * Assigned in `before`, so only hooks and tests may read it: the constants and ROWS are evaluated
 * while it is still undefined.
 */
let server: TestServer;
let backend: OfferedBackend;
/**
 * Looks the method up by name at run time, past the types. A name that the client lacks throws a
 * TypeError here at once instead of giving a rejected promise, because this function isn't async.
 */
const call = (method: string, payload: object): Promise<Answer> =>
  (backend as Record<string, (payload: object) => Promise<Answer>>)[method]!(payload);

// The steps build on each other: the address needs a running server, and the client is created
// only once the globals hold that address. `note` is declared further down, but it is read after
// the first await, when the whole module has been evaluated.
before(async () => {
  server = await startTestServer({ QUILLION_RESOURCE_ROOT: resolve(import.meta.dirname, '..') });
  // Must exist before the first projectImportAsset row. projectFileContentRead expects exactly
  // these two characters back, so changing them here means changing that row too.
  writeFileSync(note, '雨夜');
  // The token sits in the fragment, the part of an address that is not sent along with a request.
  const page = new URL(`${server.origin}/#fabrio-session=${server.token}`);
  // Node has no page, so the few globals of one are put in place. replaceState does nothing, so
  // the address keeps its token, and listeners handed to addEventListener are dropped and never
  // called.
  Object.assign(globalThis, { location: page, history: { replaceState() {} }, addEventListener() {} });
  backend = await createLocalBackendClient();
});
after(() => {
  server.remove();
  // Recursive because note.txt lies inside. Without `force`, a folder that is already gone would
  // throw here.
  rmSync(folder, { recursive: true });
});

/**
 * Also the only root given to modelCatalogConfigure, whose row expects no models: a file put here
 * that counts as a model would fail that row.
 */
const folder = mkdtempSync(join(tmpdir(), 'fabrio-methods-'));
/**
 * Only the path; the content is written in `before`.
 */
const note = join(folder, 'note.txt');
/**
 * Shared by three imports of the same note, each adding its own nodeId. The last one comes after
 * projectAssetPurge and before projectCloneNode, which copies the node `note`.
 */
const imported = { kind: 'file', sourcePath: note, forceCopy: true };
/**
 * The source of the import that makes `asset:film`, on which the mediaTransform rows work.
 */
const film = createTestMedia({ after }).film('film.mp4');
/**
 * Serves both mediaTransform, which answers with its outputs, and mediaTransformStart, which
 * answers with a queued operation. Its asset and node come from the film import just above those
 * rows, so they can't move ahead of it.
 */
const resize = {
  actionId: 'video.resize',
  assetId: 'asset:film',
  sourceNodeId: 'film',
  settings: { longEdge: 64 },
};
/** Filled in by the answer to its start. */
const started: { operationId?: string } = {};
/**
 * The goalCreate row writes the id into this object, and goalGet and goalUpdate send the object
 * itself. The Object.assign in the goalUpdate row already runs while ROWS is built, so goalGet
 * carries status 'done' and expectedRevision 1 as well. The id still arrives in time, because a
 * payload is spread only when its row is called.
 */
const kept: { id?: string } = {};
/**
 * Completed by the check of projectUpsertAgentConversation, which adds bodyHash and
 * expectedRevision from the answer. That revision then takes the place of the project's in
 * projectUpdateAgentConversationView, so the upsert has to come first.
 */
const draft = { conversationId: 'chat', view: { draft: 'x' } };
/**
 * One asset taken through import, read, write, relink, relabelling, hiding, filing in a folder and
 * purge. After the purge no row may use it again, as its id must be gone from the document.
 */
const noteAsset = { assetId: 'asset:note' };
/**
 * A string is encoded as UTF-8 first: '雪' becomes the three bytes E9 9B AA and so the text 6Zuq.
 */
const base64 = (content: string | Uint8Array) => Buffer.from(content).toString('base64');
/**
 * Sixteen bytes: the JPEG start marker, twelve zeros and the end marker. It has the outline of a
 * picture but no image data.
 */
const jpeg = `data:image/jpeg;base64,${base64(Uint8Array.of(0xff, 0xd8, ...Array(12).fill(0), 0xff, 0xd9))}`;
/**
 * A batch of one capture. The two snapshot rows send the same picture and differ only in the id.
 */
const snapshot = (id: string) => ({ captures: [{ id, dataUrl: jpeg }] });

/**
 * The text equals the id, so node 'a' reads 'a' until canvasUpdateNode changes it for the grep and
 * read rows. Without a parentId the spread adds nothing, so the node has no such key at all rather
 * than one that is undefined.
 */
const text = (id: string, parentId?: string) => ({
  id,
  type: 'text',
  position: { x: 0, y: 0 },
  size: { width: 200, height: 100 },
  data: { title: '', text: id },
  ...(parentId && { parentId }),
});
/**
 * Called without nodes it gives an empty canvas. projectBootstrap sends just that and must still
 * answer with node 'a': a project that exists keeps its document.
 */
const graph = (...nodes: object[]) => ({ nodes, edges: [] });
/**
 * Names one text document through all its rows, which count its versions: 'one' is version 1 and
 * 'two' version 2. One more write among them would shift the numbers that the later rows ask for.
 */
const script = { documentId: 'script', nodeId: 'a' };
/**
 * Followed from start through 'running' to finalize. The failing case uses ids of its own, take2
 * and clip2, because this task is finished by then.
 */
const take = { taskId: 'take', assetId: 'clip' };
/**
 * Its projectId replaces the default 'film', so the claim is made under a project id that no other
 * row uses. The release sends the same object, so holder and node match those of the claim.
 */
const claim = { projectId: 'methods', canvasId: 'methods', nodeId: 'a', holder: 'page' };
/**
 * Asks for true itself, not for something truthy. An answer of null throws while it is taken
 * apart, which fails the test as well.
 */
const isOk = ({ ok }: Answer) => ok === true;
const isSecond = ({ canvas }: Answer) => canvas.canvasId === 'second';
/**
 * Compares the ids joined by commas, so order and number count too: 'a,b' is neither 'b,a' nor
 * 'a,b,c'. Without ids it demands an empty canvas. Rows whose answer has another shape wrap it as
 * `{ document }` first.
 */
const hasNodes =
  (...ids: string[]) =>
  ({ document }: Answer) =>
    document.nodes.map(({ id }: Answer) => id).join() === ids.join();

/** What paths name. */
const named = { id: 'x', name: 'x', assetId: 'x', requestId: 'x', pluginId: 'x', runId: randomUUID() };

/** With the network or the folders that they need. */
const TESTED_ELSEWHERE = [
  'directorModelCompare',
  'modelPackages',
  'modelPackagePrepare',
  'modelPackagePrepareRemote',
  'modelPackagePreflight',
  'modelPackageRemove',
  'comfySchemaStatus',
  'comfySchemaCapture',
  'projectOpenSample',
  'projectPluginState',
  'projectSetPluginEnabled',
  'projectPluginStorageRead',
  'projectPluginStorageWrite',
  'projectPluginDraftRead',
  'projectPluginDraftWrite',
  'pluginList',
  'pluginInstall',
  'pluginRemove',
  'pluginInstantiate',
  'pluginStateBaseline',
  'pluginCommitState',
  'pluginInvoke',
  'codexImageCatalog',
  'codexImageGenerate',
  'codexImageRecover',
  'saveAgentProviderSettings',
  'probeAgentProvider',
  'probeAgentProviderModel',
  'configurationUpdate',
  'comfyProxyRequest',
  'comfyRunPreflight',
  'comfyRunQueue',
  'comfyRunWait',
  'comfyRunStatus',
  'comfyRunList',
  'comfyRunRecover',
  'comfyRunCancel',
  'comfyOutputPromote',
  'canvasExecutionRun',
  'canvasExecutionCancel',
  'canvasExecutionRecover',
  'clipExport',
  'clipExportProgress',
  'clipExportCancel',
  'clipFrame',
  'mediaInspect',
  'mediaDeriveLastFrame',
  'mediaAnalyzeVideo',
  'approveBrowserImport',
  'rejectBrowserImport',
  'browserImportPending',
  'webSearch',
  'webFetch',
  'webPageCreate',
  'webPagePrepareFrame',
  'webPageReleaseFrame',
  'webPagePicture',
  'webPagePrepareSelection',
  'webPageExtractSelection',
  'webPageCancelSelection',
  'projectRestoreDeleted',
  'projectMove',
  'projectCanvasMove',
  'projectArchive',
  'projectRestoreArchive',
  'projectExportFile',
  'projectSaveBackup',
  'projectValidateBackupDirectory',
  'projectImportFile',
  'projectQuarantine',
  'projectCanvasMove',
  'projectMaterializeGeneratedBytes',
  'modelSourceSearch',
  'modelSourceDownload',
  'modelSourceDownloadStatus',
  'downloadStart',
  'canvasExecutionRun',
  'clipExport',
  'audioVoiceCatalog',
  'describeVoiceFiles',
  'projectSaveVoiceRecording',
  'modelAdapterCatalog',
  'modelAdapterGenerate',
  'modelAdapterInspect',
  'modelAdapterPreflight',
  'modelAdapterRegister',
  'modelProductConfigure',
  'modelProductInspect',
  'modelReadText',
  'qwenAudioRuntimeRegister',
  'connectorCreate',
  'connectorToggle',
  'connectorAllowTool',
  'connectorRemove',
  'connectorInvoke',
  'connectorResourcesList',
  'connectorResourcesRead',
  'connectorResourceTemplatesList',
  'skillToggle',
  'skillFiles',
  'skillFileContent',
  'skillImport',
  'skillRemove',
  'skillMarketConfigure',
  'skillMarketInstall',
  'workflowDetail',
  'workflowUpdateGraph',
  'workflowImport',
  'workflowDirectoryAdd',
  'workflowDirectoryRemove',
  'workflowSetAgentEnabled',
  'workflowUpdateMetadata',
  'workflowRemove',
];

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
  [
    'projectCanvasHistoryState',
    { action: 'redo', steps: 1 },
    ({ leadsTo }) => hasNodes('a', 'b', 'c')({ document: leadsTo }),
  ],
  ['projectOpen', {}, hasNodes('a', 'b')],
  ['projectExportDocument', {}, (exported) => hasNodes('a', 'b')({ document: JSON.parse(exported) })],
  ['projectLedger', { limit: 2 }, (entries) => entries.length === 2],
  ['projectReadModels', {}, ({ assets }) => assets['node:a'].kind === 'text'],
  ['projectDiagnostics', {}, ({ projectId }) => projectId === 'film'],
  ['projectCoverAssets', {}, (assets) => assets.length === 0],
  ['projectMemoryPresence', { token: 'window-1', active: true }, isOk],
  ['projectFlush', {}, isOk],

  ['canvasUpdateNode', { nodeId: 'a', patch: { data: { title: '', text: '雨夜' } } }, isOk],
  ['canvasTextGrep', { keyword: '雨' }, ({ matches }) => matches.length === 1],
  ['canvasTextRead', { nodeId: 'a' }, (slice) => JSON.stringify(slice).includes('雨夜')],
  ['canvasTextApplyEdits', { nodeId: 'a', edits: [], expectedRevision: 0 }, ({ ok }) => ok === false],
  ['runtimeStatus', {}, ({ helpers }) => helpers.length > 0],
  ['runtimeEnsure', { kind: 'comfyui', prepareProductIds: [] }, ({ skipped }) => skipped !== undefined],
  ['runtimeRelease', { kind: 'comfyui' }, ({ name }) => name === 'comfyui'],
  [
    'modelCatalogConfigure',
    { roots: [folder] },
    ({ config, models }) => config.roots[0] === folder && !models.length,
  ],
  ['modelProductConfiguration', {}, ({ status }) => status === 'valid'],
  ['modelRuntimeCandidates', {}, ({ candidates }) => Array.isArray(candidates)],
  ['connectorList', {}, ({ connectors }) => connectors.length === 0],
  ['skillCatalog', {}, ({ skills }) => skills.every(({ source }: Answer) => source === 'bundled')],
  ['skillCatalogSaveOperations', { hidden: ['a'] }, ({ hidden }) => hidden.length === 1],
  ['skillCatalogOperations', {}, ({ hidden }) => hidden.length === 1],
  ['skillMarketCatalog', {}, ({ state }) => state === 'not-configured'],
  ['workflowCatalog', {}, ({ workflows }) => workflows.every(({ source }: Answer) => source === 'bundled')],
  ['workflowDirectories', {}, ({ directories }) => directories.length === 1],
  ['comfyConnectionRead', {}, ({ configured }) => configured === false],
  [
    'comfyConnectionWrite',
    { remoteComfyIp: ' 10.0.0.2' },
    ({ remoteComfyIp }) => remoteComfyIp === '10.0.0.2',
  ],
  ['comfyLaunchArgsWrite', { text: '--cpu' }, ({ args }) => args.length === 1],
  ['comfyLaunchArgsRead', {}, ({ text }) => text === '--cpu'],
  ['comfyManagedRootWrite', { root: '' }, ({ root }) => root === ''],
  ['comfyState', {}, ({ folder }) => folder === ''],
  ['comfyManagedRootRead', {}, ({ candidates }) => candidates.length === 0],
  ['localInferenceActivity', {}, ({ tasks }) => tasks.length === 0],
  ['localInferenceCancel', { taskId: 'none' }, ({ alreadySettled }) => alreadySettled],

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

  ['projectImportAsset', { ...imported, ...noteAsset, nodeId: 'note' }, isOk],
  [
    'projectImportAssets',
    { items: [{ ...imported, nodeId: 'more', assetId: 'asset:more', attachOnly: true }] },
    ({ count }) => count === 1,
  ],
  ['projectAssetPromote', { assetId: 'asset:more', nodeId: 'more', nodeType: 'file' }, isOk],
  [
    'canvasLoreAnchor',
    { nodeId: 'a', anchor: { kind: 'scene', canonicalId: 'harbour', assetViews: ['asset:more'] } },
    isOk,
  ],
  ['projectFileContentRead', noteAsset, ({ content }) => content === '雨夜'],
  ['projectFileContentWrite', { ...noteAsset, content: '晴' }, isOk],
  ['projectRelinkAssetBytes', { ...noteAsset, dataBase64: base64('雪'), name: 'snow.txt' }, isOk],
  [
    'projectAssetUpdateMetadata',
    { ...noteAsset, patch: { label: '雪' } },
    ({ asset }) => asset.label === '雪',
  ],
  ['projectAssetSetHidden', { ...noteAsset, hidden: true }, isOk],
  ['projectAssetFolderCreate', { folderId: 'folder:a', name: 'a' }, isOk],
  ['projectAssetFolderRename', { folderId: 'folder:a', name: 'b' }, isOk],
  ['projectAssetSetFolder', { ...noteAsset, folderId: 'folder:a' }, isOk],
  ['projectAssetFolderDelete', { folderId: 'folder:a' }, isOk],
  ['projectAssetPurge', noteAsset, ({ document }) => !JSON.stringify(document).includes('asset:note')],
  ['projectImportAsset', { ...imported, nodeId: 'note' }, isOk],
  ['projectCloneNode', { sourceNodeId: 'note', cloneNodeId: 'copy' }, isOk],
  ['projectCloneNodes', { clones: [{ sourceNodeId: 'a', cloneNodeId: 'copy-a' }] }, isOk],
  ['projectWriteDirectorCapture', { assetId: 'frame', dataUrl: jpeg }, isOk],
  ['stageDirectorSnapshotBatch', snapshot('capture-a-f1'), isOk],
  ['stagePreviewSnapshotBatch', snapshot('page'), isOk],
  ['projectWriteTimelinePreview', { assetId: 'frame', dataUrl: jpeg }, isOk],
  ['projectAssetCreate', { assetId: 'take0' }, isOk],
  ['projectAssetTransition', { assetId: 'take0', status: 'ready' }, isOk],
  ['projectUpsertAsset', { assetId: 'take0', metadata: {} }, isOk],

  ['projectImportAsset', { kind: 'video', sourcePath: film, assetId: 'asset:film', nodeId: 'film' }, isOk],
  ['mediaTransform', resize, ({ outputs }) => outputs.length === 1],
  ['mediaTransformStart', resize, ({ operation }) => Object.assign(started, operation).status === 'queued'],
  ['mediaTransformStatus', started, ({ operation }) => operation.actionId === 'video.resize'],
  ['mediaTransformCancel', started, ({ operation }) => operation.operationId === started.operationId],

  ['mediaToolReadiness', { actionId: 'video.frame' }, ({ problem }) => problem === null],
  ['downloadOffer', { id: 'tool:upscaler' }, ({ files }) => files.length === 1],
  ['downloadStop', { id: 'tool:upscaler' }, ({ stopped }) => stopped === false],
  ['downloadDiscard', { id: 'tool:upscaler' }, ({ discarded }) => discarded === false],
  ['downloads', {}, ({ downloads }) => downloads.length === 0],
  ['generationClaim', claim, isOk],
  ['generationRelease', claim, isOk],

  ['voiceLibraryUpdate', { action: 'upsert', entries: [] }, ({ skipped }) => skipped === 0],
  ['voiceLibraryList', {}, ({ entries }) => entries.length === 0],
  ['scanVoiceDirectory', { directory: import.meta.dirname }, (voices) => voices.length === 0],

  ['goalCreate', { title: 'Cut' }, ({ goal }) => Object.assign(kept, { id: goal.id }).id !== ''],
  ['goalGet', kept, ({ goal }) => goal.title === 'Cut'],
  [
    'goalUpdate',
    Object.assign(kept, { status: 'done', expectedRevision: 1 }),
    ({ goal }) => goal.status === 'done',
  ],
  ['agentProviderSettings', { discoverCli: false }, ({ providers }) => providers.length === 3],
  ['removeAgentProviderSettings', { providerId: 'none' }, ({ providers }) => providers.length === 3],
  ['agentUserMemorySave', { expectedRevision: 0, entries: [] }, ({ revision }) => revision === 1],
  ['agentUserMemoryGet', {}, ({ revision }) => revision === 1],
  ['configurationCatalog', {}, ({ resources }) => resources.length === 11],
  ['configurationRead', { resource: 'market' }, ({ snapshotRef }) => snapshotRef !== ''],
  ['hostApplications', { force: true }, ({ applications }) => applications.length === 5],
  ['saveHostApplicationPath', { hostId: 'blender' }, ({ source }) => source === 'registry'],
  ['goalList', {}, ({ goals }) => goals.length === 1],

  [
    'projectUpsertAgentConversation',
    { conversation: { id: 'chat', projectId: 'film', messages: [] } },
    ({ bodyHash, revision }) => Object.assign(draft, { bodyHash, expectedRevision: revision }).bodyHash,
  ],
  ['projectUpdateAgentConversationView', draft, ({ view }) => view.draft === 'x'],
  ['projectAgentSessionIndex', {}, ({ conversations }) => conversations.length === 1],
  ['projectAgentConversation', { conversationId: 'chat' }, ({ id }) => id === 'chat'],
  ['projectAgentConversations', {}, (conversations) => conversations.length === 1],
  ['projectAgentWorkIsOwn', { of: 'chat', id: 'none' }, (isOwn) => isOwn === false],
  [
    'projectUpsertAgentRun',
    {
      run: {
        kind: 'provider-request',
        requestId: 'turn',
        projectId: 'film',
        provider: 'local',
        threadKey: 'chat',
        status: 'running',
      },
    },
    isOk,
  ],
  ['projectAgentRun', { requestId: 'turn' }, ({ status }) => status === 'running'],
  ['projectAgentRuns', { threadKey: 'chat' }, (runs) => runs.length === 1],
  [
    'projectUpsertAgentRun',
    {
      run: {
        kind: 'provider-request',
        requestId: 'turn',
        projectId: 'film',
        provider: 'local',
        threadKey: 'chat',
        status: 'completed',
      },
    },
    isOk,
  ],
  [
    'projectCheckpointAgentController',
    {
      run: {
        kind: 'agent-controller',
        requestId: 'film-run',
        projectId: 'film',
        threadKey: 'chat',
        provider: 'local',
        userText: 'Cut',
        sequence: 1,
        status: 'completed',
        stage: 'verifier',
        events: [{ sequence: 1, at: 1, type: 'run.completed' }],
      },
      expectedSequence: 0,
    },
    isOk,
  ],
  ['projectDeleteAgentConversation', { conversationId: 'chat' }, ({ deleted }) => deleted],

  ['projectUpsertGenerationTask', { taskId: 'old', state: { status: 'queued' } }, isOk],
  ['projectGenerationCreate', { taskId: 'new', state: {} }, isOk],
  ['projectGenerationTransition', { taskId: 'new', status: 'running' }, isOk],
  ['projectGenerationStart', { ...take, sourceNodeId: 'a' }, isOk],
  ['projectGenerationTransition', { ...take, status: 'running' }, isOk],
  ['projectGenerationFinalize', take, isOk],
  ['projectGenerationStart', { taskId: 'take2', assetId: 'clip2', sourceNodeId: 'a' }, isOk],
  ['projectGenerationFail', { taskId: 'take2', assetId: 'clip2', error: 'x' }, isOk],

  ['projectCanvasCreate', { canvasId: 'second', displayName: '第二幕' }, isSecond],
  ['projectImportOwnedFile', { path: 'canvases/index.json' }, ({ kind }) => kind === 'file'],
  ['projectCanvasList', {}, ({ canvases }) => canvases.length === 2],
  ['projectCanvasOpen', { canvasId: 'second' }, hasNodes()],
  ['projectCanvasRename', { canvasId: 'second', displayName: '第三幕' }, ({ renamed }) => renamed],
  ['projectCanvasPin', { canvasId: 'second', pinned: true }, ({ canvas }) => canvas.pinned],
  [
    'projectCanvasPreviewSet',
    { canvasId: 'second', preview: { blank: true, revision: 1, capturedAt: 1 } },
    isOk,
  ],
  ['projectNoteCardsOf', { sourceProjectId: 'film' }, isOk],
  ['projectHoldsWordsOfOthers', {}, (answer) => answer === false],
  ['projectCanvasPreviewList', {}, (previews) => previews.second.blank === true],
  ['projectCanvasPreviewGet', { canvasId: 'second' }, ({ blank }) => blank === true],
  ['projectCanvasDelete', { canvasId: 'second' }, ({ deleted }) => deleted],
  ['projectListDeleted', {}, (deleted) => Array.isArray(deleted)],
  ['projectDelete', {}, isOk],
];

// Works in two halves. The rows run against one project, then each remaining name in
// WEB_OPERATIONS must be refused as not available. A method that gets built therefore fails here
// until it has a row or a place in TESTED_ELSEWHERE.
test('each method does its work, and one whose service is still to come says so', async () => {
  // One at a time, never in parallel: a row relies on what the rows before it left behind, and the
  // first failure ends the test.
  for (const [method, payload, check] of ROWS) {
    const isNew = method === 'projectCreate';
    // Asked anew before each row, because the rows themselves move the revision on. Before
    // projectCreate there is no project to open, so it starts from 0. projectDelete has to stay
    // last, since this call would find no project after it.
    const expectedRevision = isNew ? 0 : (await backend.projectOpen!({ projectId: 'film' }))!.revision;
    // The payload comes last so that it can override. canvasTextApplyEdits sends expectedRevision
    // 0 in this way, long after the project has moved past it, and expects ok to be false.
    const answer = await call(method, { projectId: 'film', expectedRevision, ...payload });
    // The message carries the method and its whole answer, as the check alone would only say that
    // something was falsy.
    assert.ok(check(answer), `${method}: ${JSON.stringify(answer)}`);
  }
  // A set, because several rows call the same method: projectImportAsset, for one, appears three
  // times.
  const tested = new Set([...ROWS.map(([method]) => method), ...TESTED_ELSEWHERE]);
  // Given twice in the payload below, once as plain fields and once inside `clones`, to suit
  // methods that take one clone as well as those that take a list.
  const clone = { sourceNodeId: 'a', cloneNodeId: 'b' };
  const ids = { projectId: 'film', nextProjectId: 'next', canvasId: 'film', ...clone };
  // One payload for all remaining methods, so it carries more than a single one needs. The project
  // 'film' has been deleted by now, but the refusal must still be about the service.
  const payload = { ...ids, ...named, expectedRevision: 1, clones: [clone] };
  for (const method of Object.keys(WEB_OPERATIONS).filter((name) => !tested.has(name))) {
    // The async wrapper turns the immediate throw of `call` into a rejection. assert.rejects would
    // otherwise pass such an error on without comparing it with the pattern.
    const asked = async () => call(method, payload);
    // Fails in two cases: when the method answers after all, and when it is refused for another
    // reason, such as a TypeError for a name that the client lacks.
    await assert.rejects(
      asked,
      /_UNAVAILABLE$|_NOT_BUILT:|服务未连接。$/,
      `${method} is built: it needs a row above.`,
    );
  }
});

// Sends unusable bodies straight to the routes, past the client, and looks only at the form of the
// error text, not at the status.
test('a body that is missing, empty or no record is refused with a code', async () => {
  const { origin, token } = server;
  const headers = { 'X-Quillion-Token': token, 'Content-Type': 'application/json' };
  // Collected rather than asserted one by one, so that a single run shows each route and body that
  // fails.
  const faults: string[] = [];
  // Where both tables have the same name, the entry from CANVAS_ROUTES is the one that is tried.
  for (const [name, operation] of Object.entries({ ...WEB_OPERATIONS, ...CANVAS_ROUTES })) {
    // `named` fills the other parts of a path. It has no projectId or canvasId, so the two given
    // here stay as they are.
    const { method, path } = requestFor(operation, { projectId: 'empty', canvasId: 'x', ...named });
    // fetch throws when a GET is given a body.
    if (method === 'GET') continue;
    // undefined sends no body at all. The other four are valid JSON: an empty record, then a list,
    // null and a string, which are no records.
    for (const body of [undefined, '{}', '[]', 'null', '"text"']) {
      const answer = await fetch(origin + path, { method, headers, ...(body && { body }) });
      // Spreading null gives an empty object, so an answer of null counts as one without an error.
      // An answer that isn't JSON rejects here and ends the test.
      const { error = '' } = { ...((await answer.json()) as { error?: string } | null) };
      // Accepts no error at all, a code such as project_document_invalid with at most one `:word`
      // after it, or one of two fixed Chinese messages. An English sentence has spaces and doesn't
      // match, so the text of an exception that slipped through, like "Cannot read properties of
      // undefined", is reported.
      if (!/^(?:[A-Za-z][A-Za-z0-9_]*(?::\w+)?|.*服务未连接。|音色库请求无效。)?$/.test(error))
        faults.push(`${name} ${body}: ${error}`);
    }
  }
  // Compared with an empty list, so that a failure prints the faults themselves.
  assert.deepEqual(faults, []);
  // A proper record this time, but without an initialDocument: it must be refused with exactly
  // this code, where the loop above would accept any.
  const created = await fetch(`${origin}/api/projects`, {
    method: 'POST',
    headers,
    body: '{"projectId":"new"}',
  });
  assert.deepEqual(await created.json(), { ok: false, error: 'project_document_invalid' });
});
