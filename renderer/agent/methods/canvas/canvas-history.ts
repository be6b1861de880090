// An agent takes back what was last done on a canvas, or does it again, with the very steps that its user has.

import { sameCanvasValue } from '../../../../config/canvas-model/document/canvas-values.ts';
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { failure, thrown } from '../../../../config/contracts/failure.ts';
import { listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { onNewest } from '../../../../config/contracts/on-newest.ts';
import { oneOf, optional, wholeBetween } from '../../../../config/contracts/schema.ts';
import type { MethodCall } from '../agent-method.ts';
import { costlierCards } from '../media/dearer-cards.ts';
import { changing } from '../method-rows.ts';
import { changesBetween, hashOf, openCanvas, requireUnlocked } from './canvas-write.ts';

/**
 * The schema of the parameters refuses more than this in one call, so the loop in change makes at
 * most 20 round trips to the backend.
 */
const MAX_STEPS = 20;
/**
 * Goes out as the hint of an undo that has gone through at least one step that wasn't the agent's
 * own.
 */
const OTHER_WAY =
  "What was undone is the user's own work, not yours. If he didn't mean that, redo it, and take back your own change by canvas.edit. Only a card that you have deleted comes back by undoing further: then do his work again by canvas.edit.";
/**
 * With these the history can go no further. After a step that worked they end the loop quietly; on
 * the first step they become a failure of their own.
 */
const ENDS: readonly unknown[] = ['history_empty', 'history_step_of_user'];
const ofUser = (answer: object) =>
  `this step would take away what the user or a tool has made or written (${listOf(objectOf(answer).removedNodeIds).join(', ')}): he can take it back himself, and a card goes by deleteNode of canvas.edit, which asks him`;

type Steps = { readonly action: 'undo' | 'redo'; readonly steps?: number | undefined };

/** What its user would pay, or pay more for, is asked about as if it were written there anew. */
async function lookAhead({ action, steps }: Steps, call: MethodCall) {
  const { projectId, canvasId } = call.place;
  const { document } = await openCanvas(call);
  // The key steps is left out when none was given, so no undefined travels to the backend.
  const asked = { projectId, canvasId, action, ...(steps && { steps }) };
  // Without leadsTo the document is compared with itself.
  const { leadsTo = document } = await call.backend.projectCanvasHistoryState(asked);
  return { document, targets: await costlierCards([document, sharing(document, leadsTo)], call) };
}

export const canvasHistory = changing({
  method: 'canvas.history',
  description:
    'Undo the last change of the canvas, or redo it: deleted cards come back as they were. What the user has made or written stays. So does what a model has put beside a card: that goes by deleteNode of canvas.edit. The answer names what has changed.',
  parameters: { action: oneOf('undo', 'redo'), steps: optional(wholeBetween(1, MAX_STEPS)) },
  // Asks only if at least one card would become dearer. A look ahead that fails counts as nothing
  // to ask.
  async isAskedHere(params, call) {
    // What is wrong with it is told by the call itself.
    const ahead = await lookAhead(params as Steps, call).catch(() => undefined);
    return ahead !== undefined && ahead.targets.length > 0;
  },
  // The hash is taken from the same document that the targets were worked out against, so both
  // speak of one state.
  async shown(params, call) {
    const { document, targets } = await lookAhead(params, call);
    return { targets, documentHash: await hashOf(document, call) };
  },
  async change({ action, steps = 1 }, call) {
    const { place, actionId, backend, signal } = call;
    const { projectId, canvasId } = place;
    const first = await openCanvas(call);
    requireUnlocked(first.document);
    // steps is at least 1, so the first pass either replaces this or throws: the empty proof never
    // reaches an answer.
    let last = { document: first.document, proof: {} };
    let taken = 0;
    let ofOthers = 0;
    for (; taken < steps; taken += 1) {
      // Steps go one by one, since each may be the last that is allowed. The first function reads
      // the project, and its revision is what the step then expects.
      const answer = await onNewest(
        () => backend.projectOpen({ projectId, canvasId }),
        ({ revision: expectedRevision }) =>
          backend.projectCanvasHistoryStep({ projectId, canvasId, action, expectedRevision, actionId }),
        signal,
      );
      if (answer.ok) {
        const { document, revision: canonicalRevision, ledgerId } = answer;
        const proof = { canonicalRevision, ledgerId, historyRef: `project-ledger:${ledgerId}` };
        last = { document, proof };
        if (!answer.byAgent) ofOthers += 1;
      } else if (!ENDS.includes(answer.error)) throw thrown(answer);
      else if (taken > 0) break;
      else if (answer.error !== 'history_empty')
        throw failure('CANVAS_HISTORY_OF_USER', { text: ofUser(answer) });
      else throw failure('CANVAS_HISTORY_EMPTY', { text: `there is nothing to ${action}` });
    }
    // The changes are counted from the document before the first step to the one after the last,
    // not step by step. The proof is that of the last step.
    return {
      ok: true,
      projectId,
      ...last.proof,
      steps: taken,
      ...(action === 'undo' && ofOthers > 0 && { ofUser: ofOthers, hint: OTHER_WAY }),
      ...changesBetween(first.document, sharing(first.document, last.document)),
    };
  },
});

/** Two that were read apart: what is the same in both becomes the same object. */
function sharing(before: CanvasDocument, after: CanvasDocument): CanvasDocument {
  const known = nodesById(before);
  const nodes = after.nodes.map((node) => {
    // A card that is new or differs passes as it was read; only an equal one is swapped for its
    // former object.
    const former = known.get(node.id);
    return former && sameCanvasValue(former, node) ? former : node;
  });
  return { ...after, nodes };
}
