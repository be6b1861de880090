// Copies of cards: beside those that they are made of, and by the clipboard, also from another project.
import { copyShift } from '../../config/canvas-model/geometry/node-placement.ts';
import type { CanvasViewport } from '../../config/contracts/canvas-document.ts';
import { failureOf, finding } from '../../config/contracts/failure.ts';
import { MAX_CLONES } from '../../config/contracts/limits.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import type { CanvasEngine } from '../canvas-engine/canvas-engine.ts';
import { canvasScreenSize } from '../canvas-engine/edits/add-node.ts';
import {
  type CanvasClipboard,
  copyNodes,
  type KeptClipboard,
  outermostIds,
  pastedNodes,
  withoutAssets,
} from '../canvas-engine/edits/canvas-clipboard.ts';
import type { CanvasEdits } from '../canvas-engine/edits/canvas-edits.ts';
import type { CanvasEditing } from '../model/canvas-editing.ts';
import { showAlert } from '../ui/notices/alerts.ts';
import { showToast } from '../ui/notices/toasts.ts';

export interface CardCopiesHost {
  editing: CanvasEditing;
  edits: CanvasEdits;
  clipboard: KeptClipboard;
  isLocked(): boolean;
  engine(): CanvasEngine | null;
}

export interface CardCopies {
  cloneNodes(ids: readonly string[]): void;
  copy(): CanvasClipboard | null;
  cut(): CanvasClipboard | null;
  keep(payload: CanvasClipboard | null): void;
  paste(): void;
}

/**
 * Caps what is kept of the source id, before the suffix with time and index is added.
 */
const MAX_ID_STEM = 80;

export function createCardCopies(
  { editing, edits, clipboard, isLocked, engine }: CardCopiesHost,
  viewport: () => CanvasViewport,
): CardCopies {
  // Answers the copy even when the document refused it, so that paste can keep it. The view moves
  // only when addNodes reports success.
  function pasteFrom(copied: CanvasClipboard): CanvasClipboard {
    const copy = pastedNodes(copied, editing.getDocument(), viewport(), canvasScreenSize());
    const ids = outermostIds(copy);
    if (edits.addNodes(copy.nodes, copy.edges, ids)) engine()?.showAll(ids);
    return copy;
  }

  /** The store copies along what it keeps for a node beside the canvas. */
  async function cloneStored(
    copied: CanvasClipboard,
    clone: NonNullable<CanvasEditing['cloneNodes']>,
  ): Promise<void> {
    // One time serves the whole batch and the index tells its nodes apart: with time 1700, "a" and
    // "a_clone_900_0" at places 0 and 1 become "a_clone_1700_0" and "a_clone_1700_1".
    const time = Date.now();
    const clones = copied.nodes.map(({ id }, index) => ({
      sourceNodeId: id,
      cloneNodeId: cloneNodeId(id, time, index),
    }));
    try {
      // The shift is worked out from the document before the store adds anything. Selecting has to
      // wait for the store, since the new ids mean nothing until then.
      await clone(clones, copyShift(editing.getDocument(), copied.nodes));
      const chosen = new Set(outermostIds(copied));
      // Nodes that outermostIds leaves out are cloned too, but neither selected nor shown by
      // themselves.
      const ids = clones.flatMap((each) => (chosen.has(each.sourceNodeId) ? each.cloneNodeId : []));
      editing.setSelection(ids);
      engine()?.showAll(ids);
    } catch (error) {
      // Counts all copied nodes, not just the ids that were asked for.
      const code = clones.length === 1 ? 'node_clone_failed' : 'nodes_clone_failed';
      void showAlert(finding(code, { reason: failureOf(error) }));
    }
  }

  const copies: CardCopies = Object.freeze({
    cloneNodes(ids: readonly string[]) {
      const copied = isLocked() ? null : copyNodes(editing.getDocument(), ids);
      if (!copied) return;
      // Called later as a plain function, so the store's cloneNodes must not rely on `this`.
      const { cloneNodes } = editing;
      // Exactly MAX_CLONES nodes still go to the store; one more, or a store that cannot clone,
      // takes the way of pasting.
      if (!cloneNodes || copied.nodes.length > MAX_CLONES) pasteFrom(copied);
      else void cloneStored(copied, cloneNodes);
    },
    copy: () => copyNodes(editing.getDocument(), editing.getSelection()),
    cut() {
      // The payload has to be read before the nodes are deleted. It is only answered here: the
      // clipboard changes when the caller hands it to keep.
      const cut = copies.copy();
      if (cut) edits.deleteNodes(editing.getSelection());
      return cut;
    },
    keep(payload: CanvasClipboard | null) {
      // An empty selection copies as null and leaves the earlier clipboard in place.
      if (payload) clipboard.current = { projectId: editing.projectId, copied: payload };
    },
    paste() {
      const kept = clipboard.current;
      if (!kept || isLocked()) return;
      const { projectId: sourceProjectId, copied } = kept;
      const { projectId } = editing;
      const isForeign = sourceProjectId !== projectId;
      const portable = isForeign ? withoutAssets(copied) : copied;
      const isEmpty = portable.nodes.length === 0;
      // Of three nodes with one dropped, two are pasted and the notice says that some are missing.
      // With all three dropped, the other text shows and the paste ends below.
      if (portable.nodes.length < copied.nodes.length) {
        showToast(
          isEmpty ? '这些节点使用另一个项目的素材，不能粘贴到这里。' : '使用另一个项目素材的节点没有粘贴。',
          { tone: 'error' },
        );
      }
      if (isEmpty) return;
      const place = () => {
        // keep makes a new object under this project's id. After a paste from another project, the
        // next one therefore counts as local and skips the call to the backend.
        const copy = pasteFrom(portable);
        // The next copy goes beside this one, unless something else was copied meanwhile.
        if (clipboard.current === kept) copies.keep(copy);
      };
      // Within one project the paste is done before this returns. From another project it waits
      // for the backend, and when that call fails, nothing is pasted and the alert tells why.
      if (!isForeign) return place();
      // Somebody else may have written there what they say or run: the store has to know before anybody can press them.
      getLocalBackend()
        .projectNoteCardsOf({ projectId, sourceProjectId })
        .then(place)
        .catch((error) => showAlert(finding('nodes_clone_failed', { reason: failureOf(error) })));
    },
  });
  return copies;
}

/** A copy of a copy is named after the first node, or the names would grow beyond their limit. */
const cloneNodeId = (id: string, time: number, index: number): string =>
  `${id.replace(/_clone_\d+.*$/, '').slice(0, MAX_ID_STEM)}_clone_${time}_${index}`;
