// Web pages that are kept on a canvas, and texts, pictures, sounds and videos taken out of them as nodes of their own.
import { randomUUID } from 'node:crypto';
import { buildCanvasDelta } from '../../../config/canvas-model/document/canvas-delta.ts';
import type { AssetImportItem } from '../../../config/contracts/asset-operations.ts';
import type { CanvasNode, Point } from '../../../config/contracts/canvas-document.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import { isNonEmptyText } from '../../../config/contracts/json-values.ts';
import type { OnCanvas } from '../../../config/contracts/operations/inputs.ts';
import type {
  ProjectSnapshot,
  RevisionConflict,
  StoreWriteResult,
} from '../../../config/contracts/project-answers.ts';
import type { Of } from '../../../config/contracts/schema.ts';
import type {
  WEB_PAGE_CANCELLATION,
  WEB_PAGE_CREATION,
  WEB_PAGE_EXTRACTION,
  WEB_PAGE_PICTURE,
  WebPageSelectionRequest,
} from '../../../config/contracts/web-page.ts';
import type {
  WebPageCreated,
  WebPageCreationReceipt,
  WebPageExtracted,
  WebPageExtractionReceipt,
  WebPageSelection,
} from '../../../config/contracts/web-page-answers.ts';
import { downloadRemoteMedia } from '../../network/remote-media-download.ts';
import { openCanvas } from '../../repositories/manager/open-canvas.ts';
import { htmlTitle } from './saved-html.ts';
import { selected } from './web-page-checks.ts';
import { createWebPageFrameService } from './web-page-frames.ts';
import { createWebPageSelections, type PendingSelection } from './web-page-selections.ts';
import {
  inWorkFolder,
  pageSource,
  pictureData,
  type SourceNode,
  selectionMedia,
  sourceNode,
  type WebPageContext,
} from './web-page-sources.ts';

/**
 * The context with a replaceable download and clock. Whoever passes neither gets the real ones.
 */
export type WebPageNodeServiceOptions = Omit<WebPageContext, 'download'> &
  Partial<Pick<WebPageContext, 'download'>> & { now?: () => number };

const USUAL_POSITION: Point = { x: 120, y: 120 };
const PAGE_SIZE = { width: 640, height: 480 };
const TEXT_SIZE = { width: 350, height: 500 };
const SOUND_SIZE = { width: 360, height: 260 };
const PICTURE_SIZE = { width: 350, height: 280 };

/**
 * Where an extraction goes and which revision it expects, handed unchanged to the text and the
 * media branch.
 */
interface Extraction {
  projectId: string;
  scope: { canvasId?: string };
  expectedRevision: number;
  position: Point;
}

/**
 * A selection is first prepared and later extracted or cancelled by its id. Writes follow one
 * pattern: read the canvas, check its lock and revision, do the slow work, check again where time
 * has passed, and write with the expected revision.
 */
export function createWebPageNodeService({
  download = downloadRemoteMedia,
  now = Date.now,
  ...given
}: WebPageNodeServiceOptions) {
  const context: WebPageContext = { ...given, download };
  const { repository } = context;
  const selections = createWebPageSelections(now);

  // Reads the canvas anew at each call. The second checks below depend on this, since a kept
  // snapshot couldn't show what others wrote meanwhile.
  const opened = async (projectId: string, { canvasId }: { canvasId?: string }) =>
    openCanvas(repository, projectId, canvasId);

  return Object.freeze({
    ...createWebPageFrameService({ now }),

    async readPicture({ url }: Of<typeof WEB_PAGE_PICTURE>) {
      return inWorkFolder(async (folder) => ({
        ok: true as const,
        dataUrl: await pictureData(context, url, folder),
      }));
    },

    // Answers a conflict as a value, while a locked canvas throws. The page is fetched between two
    // checks of the same revision.
    async createWebPage(request: Of<typeof WEB_PAGE_CREATION>): Promise<WebPageCreated> {
      const { expectedRevision, source, position = USUAL_POSITION, title = '' } = request;
      const { projectId, scope } = placeOf(request);
      // Checked before the fetch, so that a request that is already outdated costs no download.
      const stale = writable(await opened(projectId, scope), expectedRevision);
      if (stale) return stale;
      return inWorkFolder(async (folder) => {
        const { html, path, webPage } = await pageSource(context, projectId, source, folder);
        // Fetching the page may have taken long.
        const newlyStale = writable(await opened(projectId, scope), expectedRevision);
        if (newlyStale) return newlyStale;
        // The random id without its hyphens, 32 hexadecimal digits. The id of the asset is built
        // from it.
        const nodeId = `web_page_${randomUUID().replaceAll('-', '')}`;
        // Serves as a label when neither the request nor the page has a title. A page without a
        // final address has no host either and gets the fixed label.
        const host = webPage.finalUrl && new URL(webPage.finalUrl).hostname;
        const provenance = { source: 'web-page', ...webPage, importedAt: now() };
        // Carries the expected revision once more, because others can still write between the
        // check above and this call.
        const answer = await repository.importAssets(projectId, {
          ...scope,
          expectedRevision,
          isStep: true,
          items: [
            {
              kind: 'file',
              nodeId,
              assetId: `asset:${nodeId}`,
              label: `${title.trim() || htmlTitle(html.text) || host || '本地网页'}.html`,
              position,
              size: PAGE_SIZE,
              mimeType: 'text/html',
              sourcePath: path,
              metadata: { mimeType: 'text/html', webPage, provenance },
              // An asset of its own keeps where this page came from.
              ...(webPage.sourceUrl !== undefined && { forceCopy: true }),
            },
          ],
        });
        if (!answer.ok) return answer;
        // One item was sent, so its placement is the first.
        const { assetId, sha256, size } = answer.placements[0]!;
        const receipt: WebPageCreationReceipt = { ...webPage, nodeId, assetId, sha256, size };
        // The receipt's values lie open in the answer and once more under "receipt". The snapshot
        // is built from the answer, so the canvas needn't be read again.
        return { ...answer, ...receipt, receipt: { ok: true, ...receipt }, snapshot: snapshotOf(answer) };
      });
    },

    // Writes nothing to the canvas. It checks what was picked against the saved page and hands it
    // on under an id for the later extraction.
    async prepareSelection(request: WebPageSelectionRequest): Promise<WebPageSelection> {
      const { sourceNodeId } = request;
      const { projectId, scope } = placeOf(request);
      const snapshot = await opened(projectId, scope);
      // Called for the lock alone: without an expected revision it either throws or answers
      // undefined.
      writable(snapshot);
      // The hash from the request ties the choice to the saved page that it was made on.
      const source = await sourceNode(context, snapshot, sourceNodeId, request.sourceAssetSha256);
      const { finalUrl, baseUrl, sourceUrl } = source.webPage;
      // Tag names arrive in capitals or small letters depending on the document, so one spelling
      // is kept.
      const tagName = request.sourceElement.tagName.toLowerCase();
      const sourceElement = { ...request.sourceElement, tagName };
      // Relative addresses go by where the page was finally found, then by its base, then by the
      // address first asked for.
      const selection = selected(request, finalUrl ?? baseUrl ?? sourceUrl);
      // Taken from the file that was just read, so the extraction compares with what was really
      // there.
      const sourceAssetSha256 = source.html.sha256;
      return selections.prepare(
        { projectId, sourceNodeId, sourceAssetSha256, sourceElement, selection },
        (nodeId) => snapshot.document.nodes.some(({ id }) => id === nodeId),
      );
    },

    // A request repeated after success is answered from its receipt and adds no second node.
    async extractSelection(request: Of<typeof WEB_PAGE_EXTRACTION>): Promise<WebPageExtracted> {
      const { selectionId, expectedRevision, position } = request;
      const { projectId, scope } = placeOf(request);
      const extraction = { projectId, scope, expectedRevision, position };
      // Looked up before anything is checked for staleness, because the first success has itself
      // moved the revision on. A repeat with the old revision would otherwise be a conflict.
      const receipt = selections.receiptOf(selectionId, projectId);
      if (receipt) return replayed(await opened(projectId, scope), receipt);
      return selections.extract(
        selectionId,
        projectId,
        (selection) => extracted(selection, extraction),
        (answer) => (answer.ok ? answer.receipt : undefined),
      );
    },

    async cancelSelection(request: Of<typeof WEB_PAGE_CANCELLATION>) {
      // Whether there was something to cancel is told by the value, not by an error.
      const cancelled = selections.cancel(request.selectionId, projectIdFrom(request));
      return { ok: true as const, cancelled };
    },
  });

  // Does the checks that both branches share, lets one of them write, and makes a single form of
  // receipt from the document that was written.
  async function extracted(pending: PendingSelection, extraction: Extraction): Promise<WebPageExtracted> {
    const { projectId, scope, expectedRevision } = extraction;
    const { sourceNodeId, sourceAssetSha256 } = pending;
    const snapshot = await opened(projectId, scope);
    const stale = writable(snapshot, expectedRevision);
    if (stale) return stale;
    // Reads the page again under the hash from the preparation, so the text or medium is tied to
    // the page it was picked on.
    const source = await sourceNode(context, snapshot, sourceNodeId, sourceAssetSha256);
    const answer = await (pending.selection.kind === 'text'
      ? writeText(pending, extraction, snapshot, source)
      : importMedia(pending, extraction, source));
    // Conflicts go back as they are. Below this line the answer has a document to search.
    if (!answer.ok || !('document' in answer)) return answer;

    // The id follows from the selection, so the node can be found here without the branches having
    // to report it.
    const nodeId = nodeIdOf(pending);
    const node = answer.document.nodes.find(({ id }) => id === nodeId);
    // Found by its two ends, since the media branch names just the source node and gives no id for
    // the edge.
    const edge = answer.document.edges.find(
      (candidate) => candidate.sourceNodeId === sourceNodeId && candidate.targetNodeId === nodeId,
    );
    const receipt: WebPageExtractionReceipt = {
      ok: true,
      projectId,
      revision: answer.revision,
      nodeId,
      edgeId: String(edge?.id),
      ...(isNonEmptyText(node?.assetId) && { assetId: node.assetId }),
      kind: pending.selection.kind,
      selectionId: pending.selectionId,
    };
    // The receipt is spread after the answer, so its values win where both have the same name.
    return { ...answer, ...receipt, receipt, snapshot: snapshotOf(answer) };
  }

  // Adds the node and its edge in one transaction, so the text never stands on the canvas without
  // its source.
  async function writeText(
    pending: PendingSelection,
    { projectId, scope, expectedRevision, position }: Extraction,
    { document }: ProjectSnapshot,
    source: SourceNode,
  ) {
    const { selection, sourceElement, sourceNodeId } = pending;
    // The text is copied into the node, so it has no asset, and the receipt then carries no
    // assetId.
    const node: CanvasNode = {
      id: nodeIdOf(pending),
      type: 'text',
      position,
      size: TEXT_SIZE,
      data: {
        title: titleOf(source.node) ?? '网页文字',
        text: selection.text ?? '',
        status: 'idle',
        provenance: provenanceOf(pending, source),
      },
      zIndex: 10,
    };
    // Shares the bare id with the node, so both can be traced back to the same selection.
    const edge = {
      id: `web_edge_${bareId(pending)}`,
      sourceNodeId,
      sourcePortId: 'canvas-source',
      targetNodeId: node.id,
      targetPortId: 'canvas-target',
      dataType: 'asset',
      semanticType: 'derivation',
      purpose: 'provenance' as const,
      animated: false,
    };
    // A new document with new lists. The old one must stay unchanged, because the delta below is
    // worked out by comparing the two.
    const changed = {
      ...document,
      nodes: [...document.nodes, node],
      edges: [...document.edges, edge],
      lastModified: now(),
    };
    // Takes the whole new document together with the delta from the old one, so both must come
    // from the same snapshot.
    return repository.transact(projectId, {
      ...scope,
      expectedRevision,
      document: changed,
      action: 'web-page.extract.text',
      summary: '从网页提取文字并连接来源',
      payload: { sourceNodeId, sourceElement, nodeId: node.id },
      canvasUpdate: { ...buildCanvasDelta(document, changed) },
    });
  }

  // Fetches the medium first and then repeats the checks that were done before it, since the wait
  // may have been long.
  async function importMedia(
    pending: PendingSelection,
    { projectId, scope, expectedRevision, position }: Extraction,
    { node }: SourceNode,
  ) {
    const { selection, sourceNodeId, sourceAssetSha256 } = pending;
    const kind = selection.kind as AssetImportItem['kind'];
    return inWorkFolder(async (folder) => {
      const media = await selectionMedia(context, projectId, selection, folder);
      // The page may have changed while the medium was on its way.
      const snapshot = await opened(projectId, scope);
      // This time the lock counts as well: a canvas locked during the download throws here, before
      // anything is imported.
      const stale = writable(snapshot, expectedRevision);
      if (stale) return stale;
      // The origin is noted from the page as it is now. The label further down still uses the node
      // that was read before the download.
      const source = await sourceNode(context, snapshot, sourceNodeId, sourceAssetSha256);
      const nodeId = nodeIdOf(pending);
      const { mediaUrl, mediaAssetId, dataUrl } = selection;
      // A selection has exactly one source, so one of the three additions applies. For embedded
      // data just the fact is noted, not the data itself, which would be large.
      const provenance = {
        ...provenanceOf(pending, source),
        ...(mediaUrl !== undefined && { mediaUrl, finalUrl: media.finalUrl }),
        ...(mediaAssetId !== undefined && { selectedAssetId: mediaAssetId }),
        ...(dataUrl !== undefined && { embedded: true }),
      };
      // The source node goes along with the item, and this branch writes no edge of its own.
      return repository.importAssets(projectId, {
        ...scope,
        expectedRevision,
        isStep: true,
        items: [
          {
            kind,
            nodeId,
            assetId: `asset:${nodeId}`,
            sourceNodeId,
            forceCopy: media.forceCopy,
            sourcePath: media.path,
            label: titleOf(node) ?? '网页素材',
            position,
            size: kind === 'audio' ? SOUND_SIZE : PICTURE_SIZE,
            mimeType: media.identity.mimeType,
            metadata: { ...media.identity, provenance },
          },
        ],
      });
    });
  }

  // What text and media both note about their origin. The page's addresses are left out when it
  // has none, so no empty keys are stored.
  function provenanceOf(pending: PendingSelection, { assetId, webPage }: SourceNode) {
    const { sourceNodeId, sourceAssetSha256, sourceElement } = pending;
    return {
      source: 'web-page-selection',
      sourceNodeId,
      sourceAssetId: assetId,
      sourceAssetSha256,
      sourceElement,
      ...(webPage.sourceUrl !== undefined && { sourceUrl: webPage.sourceUrl }),
      ...(webPage.finalUrl !== undefined && { sourcePageFinalUrl: webPage.finalUrl }),
      importedAt: now(),
    };
  }
}

/**
 * For example, "a1-b2" becomes "a1b2", and the node is then called "web_extract_a1b2". The same
 * selection gives the same ids each time.
 */
const bareId = ({ selectionId }: PendingSelection) => selectionId.replaceAll('-', '');
const nodeIdOf = (pending: PendingSelection) => `web_extract_${bareId(pending)}`;
/**
 * An empty title becomes undefined, so that the fallback behind "??" applies. An empty text would
 * get past it.
 */
const titleOf = ({ data }: CanvasNode) => (isNonEmptyText(data.title) ? data.title : undefined);

/**
 * Without a canvas the scope is an empty object, not one with an undefined canvasId, because it is
 * spread into the requests to the repository.
 */
function placeOf(request: OnCanvas) {
  const { canvasId } = request;
  return { projectId: projectIdFrom(request), scope: canvasId === undefined ? {} : { canvasId } };
}

/** Throws on a locked canvas, and answers the refusal when others have written since. */
function writable({ document, revision: currentRevision }: ProjectSnapshot, expectedRevision?: number) {
  // Comes before the revision, so a locked canvas throws even when the request is outdated as
  // well.
  if (document.canvasLocked) throw new Error('web_page_canvas_locked');
  // Expecting 7 while the canvas is at 9 gives a refusal with currentRevision 9, from which the
  // caller can go on.
  if (expectedRevision === undefined || expectedRevision === currentRevision) return undefined;
  return { ok: false as const, error: 'revision_conflict' as const, currentRevision };
}

/**
 * Picks the four fields of a snapshot, so that the rest of a write's answer isn't repeated inside
 * itself.
 */
function snapshotOf({ projectId, revision, document, updatedAt }: ProjectSnapshot | StoreWriteResult) {
  return { projectId, revision, document, updatedAt };
}

/**
 * Answers a repeated extraction from its receipt and the canvas as it stands now, without writing.
 */
function replayed(
  snapshot: ProjectSnapshot,
  receipt: WebPageExtractionReceipt,
): Exclude<WebPageExtracted, RevisionConflict | { currentRevision: number }> {
  const { revision, document, updatedAt } = snapshot;
  // Both the node and its edge must still be there. If someone has deleted either, the old success
  // can't be reported again.
  const isThere =
    document.nodes.some(({ id }) => id === receipt.nodeId) &&
    document.edges.some(({ id }) => id === receipt.edgeId);
  if (!isThere) throw new Error('web_page_selection_result_unavailable');
  // The current revision is put after the receipt's and replaces it, while the nested receipt
  // keeps the one from the first time.
  return { ...receipt, revision, document, updatedAt, snapshot, receipt, idempotent: true };
}
