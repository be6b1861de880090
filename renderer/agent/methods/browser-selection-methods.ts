// What the user has sent from his browser waits until it is brought onto the canvas. He says so himself.
import { failure } from '../../../config/contracts/failure.ts';
import { isNonBlank, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { closed, optional, textLike } from '../../../config/contracts/schema.ts';
import type { AgentMethod, MethodCall } from './agent-method.ts';
import { openCanvas } from './canvas/canvas-write.ts';
import { ownMethod, reading } from './method-rows.ts';
import { POSITION } from './parameter-schemas.ts';

/**
 * Offers an agent the items waiting from the user's browser and brings one of them onto the open
 * canvas. Both methods work on what the backend holds: pending asks for the list anew on each call
 * and cuts every item down to a fixed set of fields, with text for the kind 'text' and mediaUrl
 * for any other kind. The import has a preview, which finds the item by requestId, and an execute,
 * which reads the canvas revision and leaves the import itself to the backend.
 */
const shownOf = ({
  requestId,
  kind,
  sourceUrl,
  sourceTitle,
  receivedAt,
  text: words,
  mediaUrl,
}: JsonObject) => ({
  requestId,
  kind,
  sourceUrl,
  sourceTitle,
  receivedAt,
  ...(kind === 'text' ? { text: words } : { mediaUrl }),
});

async function pending({ backend }: MethodCall) {
  return listOf(await backend.browserImportPending())
    .map(objectOf)
    .map(shownOf);
}

const importSelection = ownMethod({
  method: 'browser.import_selection',
  description:
    'Import one explicitly selected browser-extension item into the current project canvas after approval. Params: {requestId,position?}.',
  parameters: closed({ requestId: textLike(/^[A-Za-z0-9_-]{8,80}$/), position: optional(POSITION) }),
  async preview({ requestId }, call) {
    const wanted = (await pending(call)).find((each) => each.requestId === requestId);
    if (!wanted) throw failure('BROWSER_IMPORT_NOT_FOUND');
    // A blank title counts as none: the source address stands in for it, and the requestId if that
    // is blank too.
    const title = [wanted.sourceTitle, wanted.sourceUrl].find(isNonBlank) ?? requestId;
    return { data: wanted, targets: [{ id: requestId, title }] };
  },
  async execute({ requestId, position: asked }, call) {
    const { backend, place } = call;
    const { projectId, canvasId } = place;
    // The revision goes along as expectedRevision, and an answer that is not ok is reported as a
    // revision conflict.
    const { revision: expectedRevision } = await openCanvas(call);
    // Without a position the item goes out with {0, 0} and avoidOverlap true. A position that was
    // asked for, even {0, 0} itself, goes out with avoidOverlap false.
    const position = { position: asked ?? { x: 0, y: 0 }, avoidOverlap: asked === undefined };
    const wanted = { requestId, ...position, projectId, canvasId, expectedRevision };
    const answer = await backend.approveBrowserImport(wanted);
    if (!answer.ok) throw failure('BROWSER_IMPORT_REVISION_CONFLICT');
    const { revision: canonicalRevision, ledgerId } = answer;
    // What the project had already needs no proof.
    if (ledgerId === undefined) return { data: { ...answer, canonicalRevision } };
    const historyRef = `project-ledger:${ledgerId}`;
    return { data: { ...answer, canonicalRevision, historyRef } };
  },
});

export const BROWSER_SELECTION_METHODS: readonly AgentMethod[] = [
  reading({
    method: 'browser.selection_catalog',
    description:
      'List content the user explicitly selected with the Fabrio browser extension and is waiting to import. Does not read the live page, cookies, login data, or request headers.',
    read: async (_, call) => ({ requests: await pending(call) }),
  }),
  importSelection,
];
