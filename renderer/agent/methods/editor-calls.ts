// Calls that only the editor of a card can answer: it is opened where it isn't yet, and shows what changes.

import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { nodeMatchesPlugin } from '../../../config/canvas-model/plugins/plugin-identity.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isNonEmptyText, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { onNewest } from '../../../config/contracts/on-newest.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { openPluginNode } from '../../plugins/editor-host/open-plugin-node.ts';
import type { EditorSurfaceHost } from '../../plugins/editor-surface-host.ts';
import { refused } from '../../plugins/surface-acknowledgement.ts';
import type { MethodCall, Place } from './agent-method.ts';
import { openCanvas } from './canvas/canvas-write.ts';
import { cardName, filmInBrief } from './canvas/card-in-brief.ts';

/**
 * How long an editor may take to open: twenty seconds. LONGEST_MS, five minutes, is handed to the
 * host as the limit for a single call.
 */
const OPENING_MS = 20_000;
const CLOSED = 'SURFACE_NOT_ATTACHED: the editor of this card did not open. Try once more.';
const LONGEST_MS = 300_000;

export type EditorHost = Pick<EditorSurfaceHost, 'list' | 'executeAsync' | 'onChanged'>;

/**
 * Keeps to the same contract without any editor: onChanged still returns a function to unsubscribe
 * with, and a call is answered with a refusal instead of an exception.
 */
export const NO_EDITORS: EditorHost = {
  list: () => [],
  onChanged: () => () => {},
  executeAsync: async () => refused('SURFACE_NOT_ATTACHED', 'There are no editors here.'),
};

export const cardsByName = (cards: readonly CanvasNode[]): string =>
  cards
    .map((card) => `${card.id} (${[cardName(card), filmInBrief(card)].filter(Boolean).join(', ')})`)
    .join(', ');

/** What leads on, for whoever has named no card or the wrong one. */
export function cardRequired(cards: readonly CanvasNode[], pluginId: string): Error {
  // The choice hangs only on whether there are cards. Even a single one leads to
  // AMBIGUOUS_SURFACE, since a wrong id may have been named, and the text then lists the right
  // one.
  const named = cardsByName(cards);
  const [code, how] =
    cards.length > 0
      ? ['AMBIGUOUS_SURFACE', `surfaceNodeId has to be one of ${named}`]
      : [
          'SURFACE_NOT_ATTACHED',
          `there is none on this canvas yet: add one by plugin.instantiate with pluginId "${pluginId.replace(/^plugin:/, '')}"`,
        ];
  return failure(code!, { text: `${code}: ${how}` });
}

/**
 * Binds the calls to one host and one plugin. An ask first goes through openedCard, which settles
 * the card by cardOf and waits for its editor, and only then is the method sent.
 */
export function createEditorCalls(host: EditorHost, pluginId: string) {
  const cardsIn = ({ nodes }: CanvasDocument) => nodes.filter((node) => nodeMatchesPlugin(node, pluginId));

  /** The card whose editor answers, or will once it is opened. Of several, one has to be named. */
  async function cardOf(
    { surfaceNodeId }: JsonObject,
    { projectId, canvasId }: Place,
    backend: LocalBackend,
  ): Promise<string | undefined> {
    // A named card is returned unchecked; openedCard looks afterwards whether it is on the canvas.
    if (isNonEmptyText(surfaceNodeId)) return surfaceNodeId;
    const open = host.list(pluginId, projectId, canvasId);
    // Open editors go before cards: with three cards and one open editor, that editor answers. Two
    // open ones leave the choice undecided, and the project isn't read.
    if (open.length > 0) return open.length === 1 ? open[0]!.nodeId : undefined;
    const opened = await backend.projectOpen({ projectId, canvasId });
    const [only, ...others] = opened ? cardsIn(opened.document) : [];
    // Exactly one card is taken. With none or several the result is undefined, which openedCard
    // turns into an error that leads on.
    return others.length === 0 ? only?.id : undefined;
  }

  async function openedCard(params: JsonObject, call: MethodCall): Promise<string> {
    const { documentHash: _, ...anyCanvas } = call;
    const { place, signal, backend } = call;
    const wanted = await cardOf(params, place, backend);
    const isOpen = () =>
      host.list(pluginId, place.projectId, place.canvasId).some(({ nodeId }) => nodeId === wanted);
    const { document } = await openCanvas(anyCanvas);
    // Checked even if an editor is already open, so a card that is missing from the document never
    // gets a call.
    if (!wanted || !nodesById(document).has(wanted)) {
      throw cardRequired(cardsIn(document), pluginId);
    }
    if (isOpen()) return wanted;
    const { promise, resolve, reject } = Promise.withResolvers<string>();
    // Listening starts before the card is opened, or an editor that is ready at once could be
    // missed and the wait would run to its end.
    const end = host.onChanged(() => isOpen() && resolve(wanted));
    // Whichever comes first ends the wait, the caller's cancelling or the time limit, and both
    // give the same error.
    const waits = AbortSignal.any([signal, AbortSignal.timeout(OPENING_MS)]);
    const giveUp = () => reject(failure('SURFACE_NOT_ATTACHED', { text: CLOSED }));
    waits.addEventListener('abort', giveUp, { once: true });
    openPluginNode(place, wanted);
    // Runs on success and on failure alike, so no listener outlives the wait.
    return promise.finally(() => {
      end();
      waits.removeEventListener('abort', giveUp);
    });
  }

  /** With `basisOf` it is an edit: it names the revision that it is made on, anew for each attempt. */
  async function ask(
    method: string,
    given: JsonObject,
    call: MethodCall,
    basisOf?: (revision: number) => JsonObject,
  ): Promise<JsonObject> {
    const { place, backend, signal } = call;
    const { projectId, canvasId } = place;
    const nodeId = await openedCard(given, call);
    // The card is passed as an argument of its own, so its id is taken out of what the method
    // gets.
    const { surfaceNodeId: _, ...params } = given;
    // Without basisOf the project isn't read, and the undefined basis adds nothing to the
    // parameters.
    const newest = async () => basisOf?.((await backend.projectOpen({ projectId, canvasId })).revision);
    const carryOut = async (basis?: JsonObject) => {
      const answer = await host.executeAsync(
        pluginId,
        method,
        { ...params, ...basis },
        nodeId,
        LONGEST_MS,
        projectId,
        undefined,
        canvasId,
      );
      // A conflict can also stand in the results of an answer that is ok, so both places are
      // searched. Without results JSON.stringify gives undefined, hence the fallback in the test
      // below.
      const conflict = answer.ok ? JSON.stringify(objectOf(answer.data).results) : answer.error.message;
      // Others write to the project all the time; the card itself is compared where it is saved.
      if (basisOf && /revision_conflict/.test(conflict ?? '')) throw failure('revision_conflict');
      if (!answer.ok) throw failure(answer.error.code, { text: answer.error.message });
      return objectOf(answer.data);
    };
    return onNewest(newest, carryOut, signal);
  }

  return Object.freeze({ cardOf, openedCard, ask });
}
