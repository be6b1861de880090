// Which server route answers which backend method.
import { failure } from '../../config/contracts/failure.ts';

export interface LocalBackendRequest {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  path: string;
  body?: unknown;
  timeoutMs?: number;
}

type Payload = Record<string, unknown>;

/** Sent as POST with the call's record as the body. */
export const LOCAL_BACKEND_ROUTES: Readonly<Record<string, string>> = Object.freeze({
  projectImportFile: '/api/projects/import-file',
  projectImportOwnedFile: '/api/assets/import-owned-file',
  projectCreate: '/api/projects',
  projectBootstrap: '/api/projects/bootstrap',
  projectRestoreArchive: '/api/projects/restore',
  projectRestoreDeleted: '/api/projects/restore-deleted',
  projectTextDocumentRead: '/api/projects/text-document/read',
  projectTextDocumentVersions: '/api/projects/text-document/versions',
  projectTextDocumentVersionRead: '/api/projects/text-document/version/read',
  projectTextDocumentVersionContent: '/api/projects/text-document/version/content',
  projectTextDocumentVersionDiff: '/api/projects/text-document/version/diff',
  projectTextDocumentVersionMaterialize: '/api/projects/text-document/version/materialize',
  projectTextDocumentVersionRestore: '/api/projects/text-document/version/restore',
  projectTextDocumentWrite: '/api/projects/text-document/write',
  projectTransact: '/api/canvas',
  projectCanonicalPatch: '/api/canvas/patch',
  projectCloneNode: '/api/canvas/clone-node',
  projectCloneNodes: '/api/canvas/clone-nodes',
  projectWriteDirectorCapture: '/api/canvas/director-capture',
  projectWriteTimelinePreview: '/api/canvas/timeline-preview',
  projectUpsertAsset: '/api/assets/upsert',
  projectUpsertGenerationTask: '/api/assets/generation-task',
  projectAssetCreate: '/api/assets/create',
  projectAssetTransition: '/api/assets/transition',
  projectAssetSetHidden: '/api/assets/visibility',
  projectAssetPromote: '/api/assets/promote',
  projectImportAsset: '/api/assets/import',
  projectImportAssets: '/api/assets/import-batch',
  projectAssetPurge: '/api/assets/purge',
  projectAssetFolderCreate: '/api/assets/folders/create',
  projectAssetFolderRename: '/api/assets/folders/rename',
  projectAssetFolderDelete: '/api/assets/folders/delete',
  projectAssetSetFolder: '/api/assets/folders/assign',
  projectGenerationCreate: '/api/generation/create',
  projectGenerationTransition: '/api/generation/transition',
  projectGenerationFinalize: '/api/generation/finalize',
  projectGenerationStart: '/api/generation/start',
  projectGenerationFail: '/api/generation/fail',
  projectUpsertAgentConversation: '/api/agent/conversations/upsert',
  projectUpsertAgentRun: '/api/agent/runs/upsert',
  projectUpdateAgentConversationView: '/api/agent/conversations/view',
  projectCheckpointAgentController: '/api/agent/sessions/checkpoint',
  comfyRunPreflight: '/api/comfyui/runs/preflight',
  comfyRunQueue: '/api/comfyui/runs',
  comfyRunRecover: '/api/comfyui/runs/recover',
  comfyOutputPromote: '/api/comfyui/outputs/promote',
  projectPluginState: '/api/plugins/state',
  projectSetPluginEnabled: '/api/plugins/enabled',
  projectPluginStorageRead: '/api/plugins/storage/read',
  projectPluginStorageWrite: '/api/plugins/storage/write',
  projectPluginDraftRead: '/api/plugins/draft/read',
  projectPluginDraftWrite: '/api/plugins/draft/write',
});

const get = (path: string): LocalBackendRequest => ({ method: 'GET', path });
const post = (path: string, body: Payload): LocalBackendRequest => ({ method: 'POST', path, body });

const project = (payload: Payload): string => `/api/projects/${segment(payload.projectId ?? 'default')}`;
const canvas = (payload: Payload): string => `${project(payload)}/canvases/${segment(payload.canvasId)}`;

const TEXT_VERSION = '/api/projects/text-document/version';

/** Methods whose route names the project or canvas in its path, or that are no POST. */
const PATH_ROUTES: Readonly<Record<string, (payload: Payload) => LocalBackendRequest>> = Object.freeze({
  projectList: () => get('/api/projects'),
  projectListDeleted: () => get('/api/projects/deleted'),
  projectOpen: (payload) => get(project(payload) + query({ canvasId: payload.canvasId })),
  projectCoverAssets: (payload) => get(`${project(payload)}/cover-assets`),
  projectMemoryPresence: (payload) => post(`${project(payload)}/memory-presence`, payload),
  projectRename: (payload) => post(`${project(payload)}/rename`, payload),
  projectSetGroup: (payload) => post(`${project(payload)}/group`, payload),
  projectDelete: (payload) => post(`${project(payload)}/delete`, payload),
  projectMove: (payload) => post(`${project(payload)}/move`, payload),
  projectArchive: (payload) => post(`${project(payload)}/archive`, payload),
  projectQuarantine: (payload) => post(`${project(payload)}/quarantine`, payload),
  projectFlush: (payload) => post(`${project(payload)}/flush`, payload),
  projectExportDocument: (payload) => get(`${project(payload)}/export`),
  projectExportFile: (payload) => post(`${project(payload)}/export-file`, payload),
  projectSaveBackup: (payload) => post(`${project(payload)}/save-backup`, payload),
  projectValidateBackupDirectory: (payload) => post('/api/projects/backup/validate-directory', payload),
  projectDiagnostics: (payload) => get(`${project(payload)}/diagnostics`),
  projectReadModels: (payload) => get(`${project(payload)}/read-models`),
  projectLedger: (payload) => get(`${project(payload)}/ledger${query({ limit: payload.limit })}`),
  projectCanvasList: (payload) => get(`${project(payload)}/canvases`),
  projectCanvasCreate: (payload) => post(`${project(payload)}/canvases`, payload),
  projectCanvasOpen: (payload) => post(canvas(payload), payload),
  projectCanvasRename: (payload) => post(`${canvas(payload)}/rename`, payload),
  projectCanvasDelete: (payload) => post(`${canvas(payload)}/delete`, payload),
  projectCanvasPin: (payload) => post(`${canvas(payload)}/pin`, payload),
  projectCanvasMove: (payload) => post(`${canvas(payload)}/move`, payload),
  projectCanvasPreviewSet: (payload) => post(`${canvas(payload)}/preview`, payload),
  projectCanvasPreviewList: (payload) => get(`${project(payload)}/canvas-previews`),
  projectCanvasPreviewGet: (payload) =>
    get(`${project(payload)}/canvas-previews/${segment(payload.canvasId)}`),
  projectCanvasHistoryState: (payload) =>
    get(`/api/canvas/history${query({ projectId: payload.projectId, canvasId: payload.canvasId })}`),
  projectCanvasHistoryStep: (payload) => post('/api/canvas/history', payload),
  projectTextDocumentVersionUpdate: (body) => ({ method: 'PATCH', path: TEXT_VERSION, body }),
  projectTextDocumentVersionRemove: (body) => ({ method: 'DELETE', path: TEXT_VERSION, body }),
});

export const ROUTED_METHODS: readonly string[] = Object.freeze([
  ...Object.keys(LOCAL_BACKEND_ROUTES),
  ...Object.keys(PATH_ROUTES),
]);

export function routeFor(method: string, payload: Payload = {}): LocalBackendRequest {
  const path = Object.hasOwn(LOCAL_BACKEND_ROUTES, method) ? LOCAL_BACKEND_ROUTES[method] : undefined;
  if (path) return post(path, payload);
  const route = Object.hasOwn(PATH_ROUTES, method) ? PATH_ROUTES[method] : undefined;
  if (!route) throw failure('local_backend_method_unknown', { method });
  return route(payload);
}

/** A query string of the values that are present, or nothing. */
export function query(values: Record<string, unknown>): string {
  const search = new URLSearchParams();
  for (const [name, value] of Object.entries(values)) {
    if (value !== undefined && value !== null) search.set(name, String(value));
  }
  return search.size ? `?${search}` : '';
}

/** One path segment. Dots alone would climb when the address is parsed, so such an id never leaves the page. */
function segment(value: unknown): string {
  const text = encodeURIComponent(String(value ?? ''));
  if (!text || /^\.+$/.test(text)) throw new Error('local_backend_path_invalid');
  return text;
}
