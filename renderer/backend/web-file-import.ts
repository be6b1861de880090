// Files picked in a browser: staged one by one, then committed together, so that an import is whole or not there.
import { MAX_UPLOAD_BYTES } from '../../config/contracts/limits.ts';
import { randomUUID } from '../../config/contracts/values/random-uuid.ts';
import { utf8LengthExceeds } from '../../config/contracts/values/utf8-length.ts';
import { pause } from '../persistence/pause.ts';
import { toBase64 } from './binary-read.ts';
import type { LocalBackendRequest } from './local-backend-routes.ts';

type Fields = Record<string, unknown>;

export interface WebFileItem extends Fields {
  file: File;
  /** Stores the content again although the project has it. */
  forceCopy?: boolean;
  replaceEmptyNode?: boolean;
  attachOnly?: boolean;
  bindGeneratedClip?: boolean;
}

export interface WebFileImport extends Fields {
  projectId?: string;
  canvasId?: string;
  expectedRevision: number;
  /** Only for files that get no node. */
  onAnyRevision?: true;
  isStep?: true;
  items: WebFileItem[];
}

/** What a server takes of a file's name, in UTF-8. */
const LONGEST_NAME = 240;
/** However many bytes each of them takes. */
const SHORTENED_LENGTH = 60;

const RESTS_MS = [0, 200, 1000, 2000, 4000, 8000];
const UNKNOWN_PAGE = 401;

type Send = (request: LocalBackendRequest) => Promise<unknown>;

const post = (path: string, body: Fields): LocalBackendRequest => ({ method: 'POST', path, body });

export async function importWebFiles(
  send: Send,
  payload: WebFileImport,
  fromPhone: boolean,
): Promise<unknown> {
  for (const { file } of payload.items) requireUploadable(file);
  const [first] = payload.items;
  if (fromPhone && first && payload.items.length === 1 && (first.replaceEmptyNode || first.attachOnly)) {
    return importFromPhone(send, payload, first);
  }
  const projectId = payload.projectId ?? 'default';
  const operationId = randomUUID();
  const paths: unknown[] = [];
  try {
    const staged: Fields[] = [];
    for (const { file } of payload.items) {
      const answer = (await send(
        post('/api/upload', { projectId, ...(await fileFields(file)), staging: true }),
      )) as Fields;
      staged.push(answer);
      paths.push(answer.path);
    }
    const commit = post('/api/upload/commit', commitBody(payload, projectId, operationId, staged));
    const answer = (await commitOnce(send, commit)) as Fields;
    if (answer.ok) {
      // The files are in the project by now; finalising only forgets a receipt, so its failure changes nothing.
      await send(post('/api/upload/commit/finalize', { projectId, operationId })).catch(() => undefined);
    }
    return answer;
  } catch (error) {
    if (paths.length) {
      await send(post('/api/upload/commit/abort', { projectId, operationId, paths })).catch(() => undefined);
    }
    throw error;
  }
}

/** Told before anything is read: what the server would refuse may take minutes to get there. */
export function requireUploadable({ size }: File): void {
  if (size === 0) throw new Error('upload_size_invalid');
  if (size > MAX_UPLOAD_BYTES) throw new Error('upload_too_large_for_browser');
}

/**
 * Repeats a commit whose answer was lost, until a server that has to start again is there: it answers the same operation id
 * with the first result.
 */
async function commitOnce(send: Send, commit: LocalBackendRequest): Promise<unknown> {
  for (const rest of RESTS_MS) {
    await pause(rest);
    try {
      return await send(commit);
    } catch (error) {
      const { status } = error as { status?: number };
      // A new server no longer knows this page, which says nothing about the files.
      const isLost = status === undefined || (status === UNKNOWN_PAGE && rest > 0);
      if (!isLost) throw error;
    }
  }
  throw new Error('import_outcome_unknown');
}

function commitBody(
  payload: WebFileImport,
  projectId: string,
  operationId: string,
  staged: Fields[],
): Fields {
  return {
    projectId,
    ...(payload.canvasId !== undefined && { canvasId: payload.canvasId }),
    operationId,
    expectedRevision: payload.expectedRevision,
    ...(payload.onAnyRevision && { onAnyRevision: true }),
    ...(payload.isStep && { isStep: true }),
    attachToDezuDezuruNodeId: payload.attachToDezuDezuruNodeId,
    items: payload.items.map((item, index) => ({
      assetId: item.assetId,
      nodeId: item.nodeId,
      kind: item.kind,
      name: uploadName(item.file),
      mimeType: item.file.type,
      stagingPath: staged[index]?.path,
      sha256: staged[index]?.sha256,
      position: item.position,
      size: item.size,
      ...(item.sourceNodeId !== undefined && { sourceNodeId: item.sourceNodeId }),
      label: item.label ?? (uploadName(item.file) === item.file.name ? undefined : item.file.name),
      ...(item.forceCopy && { forceCopy: true }),
      ...(item.metadata !== undefined && { metadata: item.metadata }),
      ...(item.attachOnly && { attachOnly: true }),
      ...(item.replaceEmptyNode && { replaceEmptyNode: true }),
      ...(item.bindGeneratedClip && { bindGeneratedClip: true }),
    })),
  };
}

async function importFromPhone(send: Send, payload: WebFileImport, item: WebFileItem): Promise<unknown> {
  const view = item.replaceEmptyNode ? 'empty-node' : 'node-attachment';
  const { assetId, nodeId, kind, position, size, metadata, file } = item;
  return send(
    post(`/api/upload?view=${view}`, {
      projectId: payload.projectId,
      canvasId: payload.canvasId,
      expectedRevision: payload.expectedRevision,
      item: { assetId, nodeId, kind, position, size, metadata, ...(await fileFields(file)) },
    }),
  );
}

/** One that a server takes. The ending stays, since it tells what the file is. */
export function uploadName({ name }: File): string {
  if (!utf8LengthExceeds(name, LONGEST_NAME)) return name;
  const extension = /\.\w{1,10}$/.exec(name)?.[0] ?? '';
  return name.slice(0, SHORTENED_LENGTH) + extension;
}

const fileFields = async (file: File): Promise<Fields> => ({
  name: uploadName(file),
  mimeType: file.type,
  dataBase64: await toBase64(file),
});
