// Cards that were deleted come back by themselves, whatever was done since.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { withoutParent } from '../../../config/canvas-model/edits/loose-ends.ts';
import { nodeKind } from '../../../config/canvas-model/kinds/kinds.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { finding } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { CanvasEdits } from '../../canvas-engine/edits/canvas-edits.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import { pageToasts, showToast } from '../../ui/notices/toasts.ts';

/** Long enough to notice a few steps later what is missing. */
const OFFER_MS = 20_000;

/** The same edits; who deletes cards is offered to put just these back. */
export function withPuttingBack(editing: CanvasEditing, edits: CanvasEdits): CanvasEdits {
  // The key of the latest offer, shared by all calls of this deleteNodes, so that a new deletion
  // can withdraw the one before.
  let offer = '';
  return Object.freeze({
    ...edits,
    deleteNodes(ids: readonly string[]) {
      // Must be read ahead of the deletion: the cards and links to put back come from it.
      const before = editing.getDocument();
      if (!edits.deleteNodes(ids)) return false;
      const { canvasId } = editing;
      const left = nodesById(editing.getDocument());
      // Compared by documents and not taken from the ids, so whatever else the deletion removed is
      // counted and comes back too.
      const gone = before.nodes.filter(({ id }) => !left.has(id));
      const count = gone.length;
      pageToasts.dismiss(offer);
      // A text without a word goes by itself, and nobody misses it.
      if (gone.every((node) => nodeKind(node.type)?.isWrittenInPlace && !dataOf(node).text)) return true;
      const run = () => {
        pageToasts.dismiss(offer);
        // The editing may have moved to another canvas meanwhile, where these cards do not belong.
        if (editing.canvasId === canvasId) putBack(editing, edits, before, left);
        else showToast('请先回到那张画布。');
      };
      const code = count === 1 ? 'card_deleted' : 'cards_deleted';
      offer = showToast(finding(code, { count }), {
        action: { label: '放回', run },
        milliseconds: OFFER_MS,
      });
      // A copy of its own, since a later deletion gives offer a new value while this listener
      // still watches the old toast.
      const key = offer;
      // Listens until the toast is gone or all the cards are there again. A toast that ran out is
      // noticed at the next change.
      const stop = editing.subscribe(() => {
        const isShown = pageToasts.list().some((toast) => toast.key === key);
        const here = nodesById(editing.getDocument());
        if (isShown && !gone.every(({ id }) => here.has(id))) return;
        // A step back has brought them.
        pageToasts.dismiss(key);
        stop();
      });
      return true;
    },
  });
}

function putBack(
  editing: CanvasEditing,
  edits: CanvasEdits,
  before: CanvasDocument,
  left: ReadonlyMap<string, unknown>,
): void {
  const here = nodesById(editing.getDocument());
  // Cards that have returned by another way are passed over, so none is added twice.
  const gone = before.nodes.filter(({ id }) => !left.has(id) && !here.has(id));
  const ids = new Set(gone.map(({ id }) => id));
  const isThere = (id: string) => ids.has(id) || here.has(id);
  const nodes = gone.map((node) => (node.parentId && !isThere(node.parentId) ? withoutParent(node) : node));
  // A link needs a returning card at one end and a present one at the other. Links between two
  // cards that stayed are left as they are now.
  const edges = before.edges.filter(
    ({ sourceNodeId: from, targetNodeId: to }) =>
      (ids.has(from) || ids.has(to)) && isThere(from) && isThere(to),
  );
  // If a group and its card both return, just the group is named here; a card whose parent stayed
  // on the canvas is named itself.
  const outermost = nodes.filter(({ parentId }) => !parentId || !ids.has(parentId));
  edits.addNodes(
    nodes,
    edges,
    outermost.map(({ id }) => id),
  );
}
