// What was picked out of saved pages: prepared, then put on the canvas, and remembered for a while so that doing it twice
// makes one node.
import { randomUUID } from 'node:crypto';
import type { WebPageSourceElement } from '../../../config/contracts/web-page.ts';
import type {
  WebPageExtractionReceipt,
  WebPageSelection,
  WebPageSelectionPreview,
} from '../../../config/contracts/web-page-answers.ts';
import { sha256 } from '../../files/catalog-files.ts';
import type { SelectedContent } from './web-page-checks.ts';

export interface SelectionRequest {
  projectId: string;
  sourceNodeId: string;
  sourceAssetSha256: string;
  sourceElement: WebPageSourceElement;
  selection: SelectedContent;
}

/**
 * The fingerprint and the byte count both come from the serialized request, so they describe the
 * same content, embedded data included.
 */
export interface PendingSelection extends SelectionRequest {
  selectionId: string;
  fingerprint: string;
  bytes: number;
  expiresAt: number;
}

interface CompletedSelection {
  fingerprint: string;
  selection: SelectedContent;
  expiresAt: number;
  receipt: WebPageExtractionReceipt;
}

const SELECTION_TTL = 30 * 60 * 1000;
const MAX_PENDING = 20;
const MAX_PENDING_IN_ALL = 100;
const MAX_QUEUE_BYTES = 32 * 1024 * 1024;
const MAX_COMPLETED = 100;

export function createWebPageSelections(now: () => number) {
  const pending = new Map<string, PendingSelection>();
  const completed = new Map<string, CompletedSelection>();
  // Ids whose work is still running. Their entries stay in `pending` meanwhile, so this set is
  // what keeps them from being dropped, cancelled or started twice.
  const extracting = new Set<string>();

  function dropExpired(): void {
    for (const [id, { expiresAt }] of pending) {
      // Work that outlasts the half hour keeps its entry, so the same pick is still recognised
      // while it runs.
      if (expiresAt <= now() && !extracting.has(id)) pending.delete(id);
    }
    for (const [id, { expiresAt }] of completed) if (expiresAt <= now()) completed.delete(id);
  }

  function known(fingerprint: string): WebPageSelection | undefined {
    // Both maps hold entries with a fingerprint, so one test serves for either. A waiting
    // selection is preferred to a finished one.
    const isSame = ([, entry]: [string, { fingerprint: string }]) => entry.fingerprint === fingerprint;
    const waiting = [...pending].find(isSame);
    const done = waiting ? undefined : [...completed].find(isSame);
    const [selectionId, entry] = waiting ?? done ?? [];
    if (!selectionId || !entry) return undefined;
    return {
      ok: true,
      selectionId,
      preview: previewOf(entry.selection),
      expiresAt: entry.expiresAt,
      duplicate: true,
      ...(done && { completed: true, nodeId: done[1].receipt.nodeId }),
    };
  }

  return {
    /** Who has deleted the card of a selection may take it again. */
    prepare(request: SelectionRequest, isThere: (nodeId: string) => boolean): WebPageSelection {
      // The project, node and page hash are part of the text, so the same passage from another
      // project or a changed page gets its own fingerprint.
      const serialized = JSON.stringify(request);
      const [fingerprint, bytes] = [sha256(serialized), Buffer.byteLength(serialized)];
      dropExpired();
      for (const [id, done] of completed) {
        if (done.fingerprint === fingerprint && !isThere(done.receipt.nodeId)) completed.delete(id);
      }
      // Looked up before the limits are checked, so repeating a known pick succeeds even when the
      // queue is full. Expired entries and those without a card must be gone by now, or they would
      // be answered as duplicates.
      const same = known(fingerprint);
      if (same) return same;
      const waiting = [...pending.values()];
      // Any one limit is enough to refuse. With 20 waiting in this project a 21st fails, even if
      // the total is far below 100. The byte sum starts from the new request, so its own size
      // counts too.
      const isFull =
        waiting.length >= MAX_PENDING_IN_ALL ||
        waiting.filter(({ projectId }) => projectId === request.projectId).length >= MAX_PENDING ||
        waiting.reduce((sum, entry) => sum + entry.bytes, bytes) > MAX_QUEUE_BYTES;
      if (isFull) throw new Error('web_page_selection_queue_full');
      const selectionId = randomUUID();
      const expiresAt = now() + SELECTION_TTL;
      pending.set(selectionId, { ...request, selectionId, fingerprint, bytes, expiresAt });
      const { sourceNodeId, sourceAssetSha256, sourceElement, selection } = request;
      const preview = previewOf(selection);
      return { ok: true, selectionId, sourceNodeId, sourceAssetSha256, sourceElement, preview, expiresAt };
    },

    receiptOf(selectionId: string, projectId: string): WebPageExtractionReceipt | undefined {
      dropExpired();
      const receipt = completed.get(selectionId)?.receipt;
      // A receipt of another project is answered like one that does not exist.
      return receipt?.projectId === projectId ? receipt : undefined;
    },

    /** Holds the selection for this one extraction. What was written makes it complete. */
    async extract<Answer extends { ok: boolean }>(
      selectionId: string,
      projectId: string,
      work: (selection: PendingSelection) => Promise<Answer>,
      receiptIn: (answer: Answer) => WebPageExtractionReceipt | undefined,
    ): Promise<Answer> {
      const entry = pending.get(selectionId);
      // An unknown id gives undefined here, which differs from the project id, so missing and
      // foreign selections fail alike.
      if (entry?.projectId !== projectId) throw new Error('web_page_selection_unavailable');
      if (extracting.has(selectionId)) throw new Error('web_page_selection_importing');
      // Nothing is awaited between the check above and this line, so two calls for the same id
      // cannot both get past.
      extracting.add(selectionId);
      try {
        const answer = await work(entry);
        const receipt = receiptIn(answer);
        // Without a receipt the entry stays pending, and the same id can be tried again.
        if (receipt) {
          const { fingerprint, selection } = entry;
          pending.delete(selectionId);
          completed.set(selectionId, {
            fingerprint,
            selection: withoutData(selection),
            expiresAt: now() + SELECTION_TTL,
            receipt,
          });
          // A Map keeps the order of insertion, so the slice names the oldest entries: with 101 it
          // yields one id, with 100 or fewer none.
          for (const id of [...completed.keys()].slice(0, -MAX_COMPLETED)) completed.delete(id);
        }
        return answer;
      } finally {
        // Also runs when the work throws; otherwise the id would stay locked for both `extract`
        // and `cancel`.
        extracting.delete(selectionId);
      }
    },

    cancel(selectionId: string, projectId: string): boolean {
      if (extracting.has(selectionId)) throw new Error('web_page_selection_importing');
      // False for an unknown id or one of another project, and nothing is removed then.
      return pending.get(selectionId)?.projectId === projectId && pending.delete(selectionId);
    },
  };
}

function previewOf({
  kind,
  text,
  mediaUrl,
  mediaAssetId,
  dataUrl,
}: SelectedContent): WebPageSelectionPreview {
  return {
    kind,
    ...(text !== undefined && { text }),
    ...(mediaUrl !== undefined && { mediaUrl }),
    ...(mediaAssetId !== undefined && { mediaAssetId }),
    ...(dataUrl !== undefined && { embedded: true }),
  };
}

/** Only whether there was some counts by then, and it can be large. */
function withoutData(selection: SelectedContent): SelectedContent {
  // The field stays defined, which is what `previewOf` tests for, so the preview of a finished
  // selection still says `embedded`. The object from the request is left unchanged.
  return selection.dataUrl === undefined ? selection : { ...selection, dataUrl: '' };
}
