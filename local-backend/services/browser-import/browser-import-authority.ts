// What a browser extension has sent waits here until somebody takes it into a project or refuses it. Nothing of it is
// stored before.
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { AssetImportItem } from '../../../config/contracts/asset-operations.ts';
import type {
  BrowserImportAnswer,
  BrowserImportApproval,
  BrowserImportProgress,
  BrowserImportQueued,
  BrowserImportReceipt,
  BrowserImportRequest,
} from '../../../config/contracts/browser-import.ts';
import type { CanvasNode, Point } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import { createMediaProbeService, type MediaProbeInfo } from '../../assets/media-probe-service.ts';
import { renameWithSharingRetry } from '../../files/atomic-file.ts';
import { createBrowserImportStaging, removeAbandonedDownloads } from '../../files/browser-import-staging.ts';
import { resolvePublicVideoSource } from '../../media/public-video/public-video-source.ts';
import { downloadRemoteMedia } from '../../network/remote-media-download.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { createApplicationResourceLayout } from '../../runtime/application-resources.ts';
import { fetchImportMedia, type ImportMediaTools } from './import-media.ts';
import { IMPORT_SIZES, importPosition } from './import-position.ts';
import { parseBrowserImportUrl } from './import-url.ts';

export interface BrowserImportAuthorityOptions extends Partial<ImportMediaTools> {
  projectStore: Pick<ProjectStoreManager, 'openProject' | 'transact' | 'importAssets'>;
  /** The projects root: downloads are staged in it. */
  projectRoot: string;
  resourceRoot: string;
  now?: () => number;
}

export interface BrowserImportAuthority {
  enqueueUrl(url: unknown, options?: { direct?: boolean }): BrowserImportQueued;
  listPending(): BrowserImportRequest[];
  approve(approval: BrowserImportApproval): Promise<BrowserImportAnswer>;
  reject(requestId: string): { ok: true; rejected: boolean };
  subscribeProgress(listener: () => void): () => void;
}

interface ImportJob {
  abort: AbortController;
  /** The store is writing: nothing calls the import back any more. */
  isCommitting: boolean;
  progress?: BrowserImportProgress;
  toldAt: number;
}

const MAX_PENDING_IMPORTS = 20;
const RETENTION_MS = 24 * 60 * 60 * 1000;
const NOTICE_MS = 250;
const MAX_NODE_TITLE = 120;

export function createBrowserImportAuthority(options: BrowserImportAuthorityOptions): BrowserImportAuthority {
  const { projectStore, projectRoot, resourceRoot, now = Date.now } = options;
  const tools: ImportMediaTools = {
    download: options.download ?? downloadRemoteMedia,
    mediaProbe: options.mediaProbe ?? createMediaProbeService({ resourcesRoot: resourceRoot }),
    resolveVideo: options.resolveVideo ?? resolvePublicVideoSource,
    resourceRoot,
    toolRoot: options.toolRoot ?? createApplicationResourceLayout(projectRoot, resourceRoot).toolRoot,
  };
  const pending = new Map<string, BrowserImportRequest>();
  const completed = new Map<string, BrowserImportReceipt>();
  const importing = new Map<string, ImportJob>();
  const listeners = new Set<() => void>();
  removeAbandonedDownloads(projectRoot);

  function prune(): void {
    const isOver = (time: number) => now() - time > RETENTION_MS;
    for (const [id, { receivedAt }] of pending) {
      if (isOver(receivedAt) && !importing.has(id)) pending.delete(id);
    }
    for (const [id, { completedAt }] of completed) if (isOver(completedAt)) completed.delete(id);
  }

  function publish(): void {
    for (const listener of listeners) {
      try {
        listener();
      } catch {
        // Whoever only watches must not stop an import.
      }
    }
  }

  function report(job: ImportJob, progress: BrowserImportProgress): void {
    const isNewStage = job.progress?.stage !== progress.stage;
    job.progress = progress;
    if (!isNewStage && now() - job.toldAt < NOTICE_MS) return;
    job.toldAt = now();
    publish();
  }

  async function importPending(given: BrowserImportApproval, job: ImportJob): Promise<BrowserImportAnswer> {
    prune();
    const request = pending.get(given.requestId);
    if (!request) throw failure('BROWSER_IMPORT_NOT_AUTHORIZED');
    const { projectId, canvasId, expectedRevision, position, avoidOverlap } = given;
    const scope = canvasId === undefined ? {} : { canvasId };
    const snapshot = await projectStore.openProject(projectId, scope);
    job.abort.signal.throwIfAborted();
    if (snapshot.revision !== expectedRevision) {
      return { ok: false, error: 'revision_conflict', currentRevision: snapshot.revision };
    }
    const place = importPosition(snapshot.document.nodes, request.kind, position, avoidOverlap === true);
    const target = { projectId, expectedRevision, ...scope };
    const written =
      request.kind === 'text'
        ? await writeText(request, job, target, snapshot, place)
        : await writeMedia(request, job, target, place);
    if (!written.ok) return written;

    const { requestId, kind } = request;
    const { nodeId, reused, revision, ledgerId } = written;
    const completedAt = now();
    const receipt = { requestId, projectId, nodeId, kind, reused, revision, ledgerId, completedAt };
    pending.delete(requestId);
    completed.set(requestId, receipt);
    return { ok: true, ...receipt };
  }

  async function writeText(
    request: BrowserImportRequest,
    job: ImportJob,
    { projectId, ...basis }: ImportTarget,
    { document }: ProjectSnapshot,
    position: Point,
  ) {
    const node = createTextNode(request, position);
    if (document.nodes.some(({ id }) => id === node.id)) throw failure('BROWSER_IMPORT_NODE_EXISTS');
    const { requestId, sourceUrl, sourceTitle } = request;
    job.isCommitting = true;
    const answer = await projectStore.transact(projectId, {
      ...basis,
      document: { ...document, nodes: [...document.nodes, node], lastModified: now() },
      action: 'browser.import.text',
      summary: `从浏览器导入文本：${sourceTitle}`,
      payload: { requestId, sourceUrl, nodeId: node.id },
      canvasUpdate: {
        addedNodes: [node],
        updatedNodes: [],
        removedNodeIds: [],
        addedEdges: [],
        updatedEdges: [],
        removedEdgeIds: [],
      },
    });
    return answer.ok ? { ...answer, nodeId: node.id, reused: false } : answer;
  }

  async function writeMedia(
    request: BrowserImportRequest,
    job: ImportJob,
    { projectId, ...basis }: ImportTarget,
    position: Point,
  ) {
    const { signal } = job.abort;
    let receivedBytes = 0;
    const tell = (progress: BrowserImportProgress) => {
      ({ receivedBytes } = progress);
      report(job, progress);
    };
    tell({ stage: 'preparing', receivedBytes });
    const folder = createBrowserImportStaging(projectRoot);
    try {
      const media = await fetchImportMedia(request, { folder, signal, report: tell }, tools);
      signal.throwIfAborted();
      const sourcePath = join(folder, `${safeIdentity(request.requestId)}${media.info.extension}`);
      await renameWithSharingRetry(media.path, sourcePath);
      signal.throwIfAborted();
      job.isCommitting = true;
      tell({ stage: 'saving', receivedBytes });
      const item = assetItem(request, { ...media, path: sourcePath }, position);
      const answer = await projectStore.importAssets(projectId, { ...basis, items: [item] });
      if (!answer.ok) return answer;
      return { ...answer, nodeId: item.nodeId, reused: answer.placements[0]?.reused === true };
    } finally {
      await rm(folder, { recursive: true, force: true }).catch(() => {});
    }
  }

  return Object.freeze({
    enqueueUrl(url, { direct = false } = {}) {
      prune();
      const parsed = parseBrowserImportUrl(url, now);
      const { requestId, kind } = parsed;
      const waiting = pending.get(requestId);
      if (waiting) return { accepted: false, duplicate: true, request: waiting };
      const receipt = completed.get(requestId);
      if (receipt) return { accepted: false, duplicate: true, completed: receipt };
      if (pending.size >= MAX_PENDING_IMPORTS) throw failure('BROWSER_IMPORT_QUEUE_FULL');
      const request: BrowserImportRequest = direct && kind !== 'text' ? { ...parsed, direct } : parsed;
      pending.set(requestId, request);
      return { accepted: true, request };
    },
    listPending() {
      prune();
      return [...pending.values()].map((request) => {
        const progress = importing.get(request.requestId)?.progress;
        return structuredClone({ ...request, ...(progress && { progress }) });
      });
    },
    async approve(approval) {
      const { requestId } = approval;
      if (importing.has(requestId)) throw failure('BROWSER_IMPORT_ALREADY_IMPORTING');
      const job: ImportJob = { abort: new AbortController(), isCommitting: false, toldAt: 0 };
      importing.set(requestId, job);
      try {
        return await importPending(approval, job);
      } catch (error) {
        // Whichever step noticed it, and however it put that.
        throw job.abort.signal.aborted ? job.abort.signal.reason : error;
      } finally {
        importing.delete(requestId);
        if (job.progress) publish();
      }
    },
    reject(requestId) {
      const job = importing.get(requestId);
      if (job?.isCommitting) throw failure('BROWSER_IMPORT_ALREADY_IMPORTING');
      job?.abort.abort(failure('BROWSER_IMPORT_CANCELLED'));
      return { ok: true, rejected: pending.delete(requestId) };
    },
    subscribeProgress(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  } satisfies BrowserImportAuthority);
}

/** The server's own; it shares no requests with the desktop's. */
export const createBrowserImportService = (
  projectStore: BrowserImportAuthorityOptions['projectStore'],
  projectRoot: string,
  resourceRoot: string,
  toolRoot: string,
): BrowserImportAuthority =>
  createBrowserImportAuthority({ projectStore, projectRoot, resourceRoot, toolRoot });

interface ImportTarget {
  projectId: string;
  canvasId?: string;
  expectedRevision: number;
}

const safeIdentity = (requestId: string): string => requestId.replaceAll(/[^\w-]/g, '_').slice(0, 72);

function createTextNode(request: BrowserImportRequest, position: Point): CanvasNode {
  const { requestId, sourceUrl, sourceTitle, text, receivedAt: importedAt } = request;
  return {
    id: `browser_text_${safeIdentity(requestId)}`,
    type: 'text',
    position,
    size: { ...IMPORT_SIZES.text },
    data: {
      title: sourceTitle.slice(0, MAX_NODE_TITLE),
      text,
      status: 'idle',
      provenance: { source: 'browser-extension', sourceUrl, sourceTitle, importedAt },
    },
    zIndex: 10,
  };
}

function assetItem(
  request: BrowserImportRequest,
  { path, info, finalUrl }: { path: string; info: MediaProbeInfo; finalUrl: string },
  position: Point,
): AssetImportItem {
  const { requestId, sourceUrl, sourceTitle, mediaUrl, clip, receivedAt: importedAt } = request;
  const kind = request.kind as AssetImportItem['kind'];
  const nodeId = `browser_${kind}_${safeIdentity(requestId)}`;
  return {
    assetId: `asset:${nodeId}`,
    nodeId,
    kind,
    sourcePath: path,
    label: sourceTitle,
    mimeType: info.mimeType,
    position,
    size: { ...IMPORT_SIZES[request.kind] },
    metadata: {
      ...info,
      provenance: {
        source: 'browser-extension',
        sourceUrl,
        sourceTitle,
        mediaUrl,
        finalUrl,
        importedAt,
        ...(clip && { previewRange: clip }),
      },
    },
  };
}
