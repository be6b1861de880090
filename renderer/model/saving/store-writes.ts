// What the store of projects changes by itself when this window asks for it: copies of cards, files that come in, what becomes of an
// asset.
import { renamed, thrown } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { isOvertaken, onNewest } from '../../../config/contracts/on-newest.ts';
import { betweenGestures } from '../../persistence/between-gestures.ts';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import type { CanvasEditing, StoredWrite } from '../canvas-editing.ts';
import type { CanvasCopies } from '../canvas-state.ts';
import { type ImportOutcome, importEach } from '../importing/import-batches.ts';
import { type ImportBasis, type ImportedFile, sendFiles } from '../importing/imported-files.ts';
import type { IncomingChange, IncomingChanges } from '../project/incoming-changes.ts';
import type { CanvasWrites } from './canvas-writes.ts';

export interface StoreWritesOptions {
  copies: CanvasCopies;
  incoming: IncomingChanges;
  writes: Pick<CanvasWrites, 'inTurn'>;
  backend: LocalBackend;
  flushPendingChanges(): Promise<void>;
}

export type StoreWrites = Pick<
  CanvasEditing,
  'storing' | 'writeInStore' | 'cloneNodes' | 'setLoreAnchor' | 'promoteAsset' | 'deleteAsset' | 'importFiles'
>;

/**
 * The writes run through writeInStore, and a method is present in the result only when the backend
 * offers its command, so callers must test for it before they call.
 */
export function createStoreWrites(options: StoreWritesOptions): StoreWrites {
  const { copies, incoming, writes, backend, flushPendingChanges } = options;
  const { projectId, state } = copies;

  // Hands an answer to the incoming changes as this window's own, but only while the state still
  // has the epoch that was read when the work began. Otherwise the answer goes back to the caller
  // and the state is left alone.
  function takeOwn<Answer extends object>(answer: Answer, epoch: number): Answer {
    if (state.getState().epoch === epoch) incoming.take(answer, 'own');
    return answer;
  }

  // The epoch is read before the work waits for its turn, so a change of epoch during the wait
  // also keeps the answer out. Here the whole work holds the turn, whereas writeInStore takes a
  // turn just to hand over its answer.
  function storing<Answer extends object>(work: () => Promise<Answer>): Promise<Answer> {
    const { epoch } = state.getState();
    return incoming.during(() => writes.inTurn(async () => takeOwn(await work(), epoch)));
  }

  /**
   * A write that the store itself makes, on the newest basis. It may take long: edits go on meanwhile, and the user may be
   * on another canvas by then.
   */
  async function writeInStore<Answer extends StoredWrite>(
    write: (basis: ImportBasis) => Promise<Answer>,
    canvasId = state.getState().canvasId,
  ): Promise<Extract<Answer, { ok: true }>> {
    // The content of an answer for another canvas must not reach the shown one, so it is cut down
    // to the project's new revision. The shown canvas is looked up at the moment of the call, not
    // when the write began.
    const ofShown = (answer: IncomingChange): IncomingChange =>
      canvasId === state.getState().canvasId ? answer : { projectId, revision: answer.revision };
    // Local edits are flushed first and the state is read afterwards, so the revision sent as the
    // basis is the one reached after the flush.
    const flushed = async () => {
      await betweenGestures(flushPendingChanges);
      return state.getState();
    };
    const answer = await onNewest(flushed, async ({ epoch, projectRevision: expectedRevision }) => {
      const received = await incoming.during(async () => {
        const stored = await write({ projectId, canvasId, expectedRevision });
        // Only the taking waits in turn. If the write itself held the turn, a long import would
        // hold up the other writes queued there.
        await writes.inTurn(async () => takeOwn(ofShown(stored as object), epoch));
        return stored;
      });
      // The refusal brings news of what others stored. It is taken in as theirs, and where it
      // carries no current state, the revision alone is passed on.
      if (!received.ok && isOvertaken(received)) {
        const { current = { projectId, revision: received.currentRevision } } = received;
        incoming.take(ofShown(current), 'others', expectedRevision);
      }
      return received;
    });
    // A conflict that is still the final answer is thrown under another code, which tells callers
    // that the canvas changed beneath this write.
    if (!answer.ok) throw thrown(renamed(answer, { revision_conflict: 'canvas_basis_changed' }));
    return answer as Extract<Answer, { ok: true }>;
  }

  // The canvas is fixed when the call is made, so later batches go to the same one even if the
  // user moves on. Each batch is a separate writeInStore call with its own flush and revision.
  async function importFiles(
    files: readonly ImportedFile[],
    canvasId = state.getState().canvasId,
  ): Promise<ImportOutcome> {
    // Held across all batches and released in the finally block, so a failed import does not leave
    // the guard in place.
    const release = registerExitGuard('window_work_under_way');
    try {
      return await importEach(files, (batch) =>
        writeInStore((basis) => sendFiles(backend, { ...basis, isStep: true }, batch), canvasId),
      );
    } finally {
      release();
    }
  }

  return {
    storing,
    ...(backend.offers('projectCloneNodes') && {
      async cloneNodes(clones, shift) {
        await writeInStore((basis) => backend.projectCloneNodes({ ...basis, clones, shift }));
      },
    }),
    ...(backend.offers('canvasLoreAnchor') && {
      async setLoreAnchor(nodeId, anchor) {
        await writeInStore((basis) => backend.canvasLoreAnchor({ ...basis, nodeId, anchor }));
      },
    }),
    ...(backend.offers('projectAssetPromote') && {
      async promoteAsset(promotion) {
        await writeInStore((basis) => backend.projectAssetPromote({ ...basis, ...promotion }));
      },
    }),
    ...(backend.offers('projectAssetPurge') && {
      async deleteAsset(assetId) {
        await writeInStore((basis) => backend.projectAssetPurge({ ...basis, assetId }));
      },
    }),
    writeInStore,
    ...((backend.offers('projectImportAssets') || backend.offers('projectImportWebFiles')) && {
      importFiles,
    }),
  };
}
