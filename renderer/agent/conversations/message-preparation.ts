/*
 * Turns a written message into the prompt for the model, and finds the pictures that a prompt
 * names. prepareMessage checks named references and chosen cards against the opened project,
 * throws where one is refused, and leaves the reading of pictures to a later call of media().
 * mediaNamedIn goes the other way: it parses the reference lists out of a prompt's text and opens
 * the project anew. Both end in inspectMedia, which shows each card once and gives receipts only
 * for proven pictures. saidWith shapes the same message for the conversation.
 */
import type { ComposerReference } from '../../../config/contracts/agents/composer-references.ts';
import { type ComposerToken, draftOf } from '../../../config/contracts/agents/composer-tokens.ts';
import { AGENT_MEDIA_CONTENT_LIMITS } from '../../../config/contracts/agents/media-content.ts';
import type { ResponseAnnotation } from '../../../config/contracts/agents/response-annotation.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import { agentMessageAnnotationContext } from '../../../config/contracts/agents/steering.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { wholeInspection } from '../../../config/contracts/media/media-inspection.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { holdsWordsOfOthers } from '../intent/own-words.ts';
import {
  composeProviderPrompt,
  type ModelSelection,
  parseProjectReferencesAppendix,
  projectReferencesAppendix,
} from './provider-prompt.ts';
import { type InspectedMedia, type NamedMedia, readAttachmentMedia } from './references/attachment-media.ts';
import {
  type CheckedReference,
  type CheckReadability,
  checkComposerReferencesReadable,
  refusedReferences,
  type StructuredTarget,
} from './references/reference-checks.ts';
import { referencedModelSelections } from './references/reference-context.ts';
import {
  type CanvasSelection,
  checkCanvasSelectionReferences,
  speaksOfChosenNode,
} from './references/source-nodes.ts';

export interface WrittenMessage {
  readonly tokens: readonly ComposerToken[];
  readonly references: readonly ComposerReference[];
  readonly annotations: readonly ResponseAnnotation[];
  readonly selection?: CanvasSelection;
  /** That was chosen for it. */
  readonly skillId?: string | undefined;
  /** Of one that has waited: as they were when it was written. */
  readonly settings?: JsonObject;
}

export interface PreparedMessage {
  readonly providerPrompt: string;
  /**
   * Only those named in the message itself. Chosen cards are in the prompt and in media(), but not
   * here.
   */
  readonly references: readonly CheckedReference[];
  /** What there is to see of them. */
  media(): Promise<readonly ProviderToolResult[]>;
}

export interface MessagePlace {
  readonly projectId: string;
  readonly canvasId: string;
  readonly backend: LocalBackend;
  readonly structuredById?: Readonly<Record<string, StructuredTarget>>;
  /** Of a message that has waited, cards may be gone that were chosen then. */
  readonly ignoreStaleSelection?: boolean;
}

const PICTURE_SIDE = 1024;

/**
 * The order matters: named references are checked before the prompt is composed with them, and
 * chosen cards are added last, so that a refusal of either throws before anything is returned.
 */
export async function prepareMessage(
  { tokens, references, annotations, selection }: WrittenMessage,
  place: MessagePlace,
): Promise<PreparedMessage> {
  const notes = agentMessageAnnotationContext(annotations);
  // An empty part is dropped, so a message without notes doesn't end in blank lines.
  const withNotes = (prompt: string) => [prompt, notes].filter(Boolean).join('\n\n');
  // Tried without any references first. If that isn't ok, nothing is thrown yet: the longer way
  // below composes again and fails with its own code.
  const plain = composeProviderPrompt(tokens, []);
  // A selection that the words don't speak of is no reason by itself to open the project.
  const meansChosen = Boolean(selection?.nodeIds.length) && speaksOfChosenNode(draftOf(tokens));
  if (plain.ok && references.length === 0 && !meansChosen) {
    return { providerPrompt: withNotes(plain.providerPrompt), references: [], media: async () => [] };
  }
  const { projectId, canvasId, backend, structuredById } = place;
  // Neither needs the other, so they run side by side; if one fails, the message fails.
  const [{ document }, assetsById] = await Promise.all([
    backend.projectOpen({ projectId, canvasId }),
    readAssets(backend, projectId),
  ]);
  const context = { projectId, assetsById, ...(structuredById && { structuredById }) };
  const { valid, invalid } = await checkComposerReferencesReadable(document, references, {
    ...context,
    checkMediaReadability: readabilityOf(backend, assetsById),
  });
  // One refused reference stops the whole message, and the error is given all of them.
  const [refused, ...others] = invalid;
  if (refused) throw refusedReferences([refused, ...others]);
  // Serves twice: it proves that the tokens can be composed with the valid references, and it is
  // the final prompt if no chosen card is added.
  const composed = composeProviderPrompt(tokens, valid, referencedModelSelections(document, valid));
  if (!composed.ok) throw failure(composed.code);
  // Of more cards than can be shown the model knows the ids, and looks at those that it has to.
  const isMuch = references.length + (selection?.nodeIds.length ?? 0) > AGENT_MEDIA_CONTENT_LIMITS.maxItems;
  // With isMuch no selection is handed in at all. That sum counts a card twice if it is both named
  // and chosen, so it can pass the limit a little early.
  const chosen = checkCanvasSelectionReferences(document, isMuch ? undefined : selection, {
    userText: draftOf(tokens),
    projectId,
    canvasId,
    assetsById,
  });
  const [stale] = chosen.invalid;
  // A single stale card stops the message, and only the first one's code is reported. With
  // ignoreStaleSelection the cards that are still valid go on without it.
  if (stale && !place.ignoreStaleSelection) {
    throw failure('AGENT_CANVAS_SELECTION_INVALID', { reason: { code: stale.code, values: {} } });
  }
  // A card that is both named and chosen is listed once, as the named one.
  const known = new Set(valid.map(({ id }) => id));
  const meant = [...valid, ...chosen.valid.filter(({ id }) => !known.has(id))];
  const all =
    meant.length > valid.length
      ? promptWith(tokens, valid, meant, referencedModelSelections(document, meant))
      : composed.providerPrompt;
  return {
    providerPrompt: withNotes(all),
    references: valid,
    // Nothing is inspected until this is called, and each call inspects again. It uses the
    // document as opened above, and includes the chosen cards.
    media: async () => (await inspectMedia(backend, projectId, document, meant, 'attachment')).results,
  };
}

/** What a request names, also in what was added to it: as it looks now. */
export async function mediaNamedIn(
  context: string,
  callIdPrefix: string,
  { projectId, canvasId, backend }: Pick<MessagePlace, 'projectId' | 'canvasId' | 'backend'>,
): Promise<NamedMedia> {
  // The line break in front lets a list at the very start of the text be found too. The lookahead
  // cuts before each heading without consuming it, so every part can still be parsed.
  const messages = `\n${context}`
    .split(/(?=\n\[Project references\]\n)/)
    .map((part) => parseProjectReferencesAppendix(part, projectId));
  // Parts that name nothing go first; otherwise an empty last part would be taken for the last
  // message.
  const references = seenAtOnce(messages.filter(({ length }) => length > 0));
  if (references.length === 0) return { results: [], receipts: [] };
  const { document } = await backend.projectOpen({ projectId, canvasId });
  return inspectMedia(backend, projectId, document, references, callIdPrefix);
}

/** All of the last message. Of those before it, which were seen before, as many as can be shown beside them. */
function seenAtOnce(messages: readonly (readonly ComposerReference[])[]): readonly ComposerReference[] {
  // The last message is kept whole, even if it alone is over the limit.
  let kept = messages.at(-1) ?? [];
  for (const earlier of messages.slice(0, -1).reverse()) {
    // A card that a later message names again takes up no second place.
    const more = earlier.filter(({ id }) => !kept.some((known) => known.id === id));
    // Stops here and doesn't try older ones, so no older message is shown while a newer one is
    // left out. With four kept and five more, nine is too many and the four stay alone.
    if (kept.length + more.length > AGENT_MEDIA_CONTENT_LIMITS.maxItems) break;
    // Put in front, so the oldest still comes first.
    kept = [...more, ...kept];
  }
  return kept;
}

/** The chosen cards are listed like those that were named. */
function promptWith(
  tokens: readonly ComposerToken[],
  named: readonly CheckedReference[],
  all: readonly CheckedReference[],
  selections: readonly ModelSelection[],
): string {
  // The cast holds because prepareMessage has already composed these tokens with the same
  // references and thrown if that failed. Selections are left out here as in the next line: both
  // lists must have the same length, or the cut below falls in the wrong place.
  const { providerPrompt } = composeProviderPrompt(tokens, named) as { providerPrompt: string };
  const own = named.length > 0 ? projectReferencesAppendix(named) : '';
  // The old list is replaced and not followed by a second one, since mediaNamedIn would read two
  // lists as two messages.
  return (
    providerPrompt.slice(0, providerPrompt.length - own.length) + projectReferencesAppendix(all, selections)
  );
}

async function readAssets(
  backend: LocalBackend,
  projectId: string,
): Promise<Readonly<Record<string, ProjectAsset>>> {
  // Missing read models or assets give an empty record, so later lookups find undefined and don't
  // throw.
  const { assets = {} } = (await backend.projectReadModels({ projectId })) ?? {};
  return assets as unknown as Record<string, ProjectAsset>;
}

/** In a browser the server looks at the files, once it reads them. */
const readabilityOf =
  (backend: LocalBackend, assetsById: Readonly<Record<string, ProjectAsset>>) =>
  async (ids: readonly string[], projectId: string): ReturnType<CheckReadability> =>
    backend.offers('checkMediaReadability')
      ? backend.checkMediaReadability(ids, projectId)
      : ids.map((input) => ({ input, readable: true, bytes: assetsById[input]?.size }));

async function inspectMedia(
  { mediaInspect }: LocalBackend,
  projectId: string,
  document: CanvasDocument,
  references: readonly ComposerReference[],
  callIdPrefix: string,
): Promise<NamedMedia> {
  // Filled by inspect while readAttachmentMedia runs, so it may be read only after that has
  // finished.
  const proven = new Set<string>();
  async function inspect(assetId: string, callId: string): Promise<InspectedMedia> {
    const report = await mediaInspect({ projectId, assetId, maxDim: PICTURE_SIDE });
    const seen = wholeInspection(report, assetId);
    // The pictures are taken out of the data, so the result carries them once, in contentItems.
    const { contentItems, ...data } = objectOf(seen);
    // A phone's pictures don't say of which file they are: they are shown, and prove nothing.
    if (seen === report) proven.add(callId);
    return {
      ...{ callId, method: 'media.inspect', status: 'succeeded', target: { projectId }, data },
      contentItems: listOf(contentItems),
    };
  }
  // For a repeated id the Map keeps the first place but the last value: a, b and a newer a give
  // the newer a, then b.
  const named = [...new Map(references.map((reference) => [reference.id, reference])).values()];
  const { results, receipts } = await readAttachmentMedia({
    projectId,
    references: named,
    document,
    callIdPrefix,
    inspect,
  });
  // Only receipts are filtered. A picture that proves nothing stays in the results.
  return { results, receipts: receipts.filter(({ callId }) => proven.has(callId)) };
}

/** As it stands in the conversation. Whoever has pasted a letter may have forgotten it when his agent reads that again. */
export const saidWith = (
  text: string,
  { tokens, annotations }: WrittenMessage,
  references: PreparedMessage['references'],
) => ({
  text,
  ...(holdsWordsOfOthers({ userText: text }) && { ofOthers: true as const }),
  ...(references.length > 0 && { references, promptTokens: tokens }),
  ...(annotations.length > 0 && { annotations }),
});
