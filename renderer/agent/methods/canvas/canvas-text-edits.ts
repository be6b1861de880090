// An agent changes passages of a text, which it has read before: nobody else's words are lost.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { isNonEmptyText, objectOf } from '../../../../config/contracts/json-values.ts';
import { onNewest } from '../../../../config/contracts/on-newest.ts';
import {
  closed,
  count,
  list,
  oneOf,
  optional,
  type RecordOf,
  text,
} from '../../../../config/contracts/schema.ts';
import { sha256Hex } from '../../../../config/contracts/values/sha256.ts';
import { canvasTextEditRanges } from '../../../../config/contracts/values/text-edit-ranges.ts';
import type { MethodCall } from '../agent-method.ts';
import { ownMethod } from '../method-rows.ts';
import { hashOf, openCanvas, requireUnlocked } from './canvas-write.ts';
import { cardTitle } from './card-in-brief.ts';
import { TEXT_FIELDS, textOnCard } from './text-on-card.ts';

/**
 * Both forms of an edit share this one record, which is why each of its fields is optional. One
 * call carries 1 to 100 edits.
 */
const PARAMETERS = {
  nodeId: text,
  field: optional(oneOf(...TEXT_FIELDS)),
  expectedContentHash: text,
  edits: list(
    closed({
      start: optional(count),
      end: optional(count),
      text: optional(text),
      exact: optional(text),
      replacement: optional(text),
      prefix: optional(text),
      suffix: optional(text),
    }),
    1,
    100,
  ),
};
type Wanted = RecordOf<typeof PARAMETERS>;

/**
 * Checks an edit without writing: the lock first, then the text against the hash that the model
 * passed on.
 */
async function previewOf({ nodeId, field = 'text', expectedContentHash, edits }: Wanted, call: MethodCall) {
  const { document } = await openCanvas(call);
  requireUnlocked(document);
  const content = textOnCard(document, nodeId, field);
  // Not checked for undefined: the text of this very id has just been read from the same document.
  const node = nodesById(document).get(nodeId)!;
  // The hash is of the whole field, so a change anywhere in it counts as a conflict, even far from
  // the passages to be edited.
  if (sha256Hex(content) !== expectedContentHash) throw failure('canvas_text_content_conflict');
  // Places can be checked against the length of the text alone. As soon as one edit goes by its
  // words, the whole list is left to the backend's apply. The ranges themselves aren't used here.
  const isAnchored = edits.some(({ exact }) => exact !== undefined);
  if (!isAnchored) canvasTextEditRanges(content.length, edits);
  // The hash pins the canvas as it was previewed: openCanvas refuses a call whose documentHash no
  // longer matches.
  return {
    data: { status: 'validation_only', nodeId, field },
    targets: [{ id: node.id, title: cardTitle(node) }],
    documentHash: await hashOf(document, call),
  };
}

export const canvasTextEdits = ownMethod({
  method: 'canvas.apply_text_edits',
  description:
    'Change passages of a text on the canvas. Pass on the contentHash of canvas.read_text or canvas.grep_text. An edit is {start, end, text}, with places in the text as it was read, or {exact, replacement, prefix, suffix}, which finds its place by the words.',
  parameters: closed(PARAMETERS),
  preview: previewOf,
  async execute(params, call) {
    const { projectId, canvasId } = call.place;
    const { canvasTextApplyEdits: apply } = call.backend;
    const { nodeId, field, expectedContentHash, edits } = params;
    const open = () => openCanvas(call);
    // The lock is looked at in each document opened, as it may have been set since the preview.
    // The text isn't hashed again here: expectedContentHash goes along with the revision just
    // read, and the backend gets both.
    const write = async ({ document, revision: expectedRevision }: Awaited<ReturnType<typeof open>>) => {
      requireUnlocked(document);
      // A field left out stays out of the request instead of being filled in with 'text' as in the
      // preview.
      const named = isNonEmptyText(field) ? { field } : {};
      const request = { nodeId, ...named, expectedContentHash, edits, expectedRevision };
      return objectOf(await apply({ projectId, canvasId, actionId: call.actionId, ...request }));
    };
    const { ok, error, results, ...written } = await onNewest(open, write, call.signal);
    // The backend's error becomes the code of the failure. Where it sends results, they are added
    // as JSON, so the model can read more than the bare code.
    if (!ok) {
      const code = String(error);
      throw failure(code, { text: results ? `${code}: ${JSON.stringify(results)}` : code });
    }
    // Gives the proof under the names that writeCanvas uses, canonicalRevision and historyRef,
    // with the new contentHash besides. A ledgerId of 7 makes the historyRef 'project-ledger:7'.
    const { ledgerId, revision, contentHash } = written;
    const historyRef = `project-ledger:${ledgerId}`;
    const canonicalRevision = Number(revision);
    const proof = { ledgerId, revision, canonicalRevision, historyRef, contentHash };
    return { data: { ok: true, projectId, nodeId, ...proof } };
  },
});
