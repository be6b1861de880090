// The pictures and films that a message names, as the model gets to see them. One that can't be shown stops the request: nobody
// should answer about a picture that he hasn't seen.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import {
  cloneProjectMediaAssetSourceId,
  currentProjectMediaAssetId,
} from '../../../../config/canvas-model/kinds/media-references.ts';
import type { ComposerReference } from '../../../../config/contracts/agents/composer-references.ts';
import type { ControllerToolResult } from '../../../../config/contracts/agents/controller-runs.ts';
import {
  AGENT_MEDIA_CONTENT_LIMITS,
  validateAgentMediaContentItems,
} from '../../../../config/contracts/agents/media-content.ts';
import type { ProviderToolResult } from '../../../../config/contracts/agents/run-request.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../../config/contracts/failure.ts';
import { isNonEmptyText, listOf, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import type { CheckedReference } from './reference-checks.ts';

export interface InspectedMedia extends ControllerToolResult {
  readonly contentItems?: readonly unknown[];
}

/**
 * Both lists run in step: the result and the receipt at one index belong to the same attachment.
 */
export interface NamedMedia {
  readonly results: readonly ProviderToolResult[];
  /** How each was looked at. */
  readonly receipts: readonly InspectedMedia[];
}

export interface AttachmentMediaRequest {
  readonly projectId: string;
  readonly references: readonly (ComposerReference & Partial<CheckedReference>)[];
  readonly document: CanvasDocument;
  readonly callIdPrefix: string;
  inspect(assetId: string, callId: string): Promise<InspectedMedia>;
}

interface Attachment {
  readonly referenceId: string;
  readonly label: string;
  /** What the model is told that it is called. */
  readonly toldLabel: string;
  readonly assetId: string;
  /** It can be read where it can't be shown, such as an SVG. */
  readonly isFile: boolean;
}

/**
 * Takes a bare type such as image as well as image/png. Sound and text are passed over without an
 * error.
 */
const SHOWN = /^(?:image|video)(?:\/|$)/;

export async function readAttachmentMedia({
  projectId,
  references,
  document,
  callIdPrefix,
  inspect,
}: AttachmentMediaRequest): Promise<NamedMedia> {
  // All references are checked before the first inspection starts, so a foreign project, a missing
  // card or a missing asset fails without any call to inspect.
  const nodes = nodesById(document);
  const attachments = references.flatMap((reference): Attachment | [] => {
    const { id: referenceId, label, authoritativeLabel: toldLabel = label, nodeId, mediaType } = reference;
    if (reference.projectId !== projectId) throw failure('CROSS_PROJECT_REFERENCE', { name: label });
    const node = nodeId ? nodes.get(nodeId) : undefined;
    if (nodeId && !node) throw failure('AGENT_ATTACHMENT_NODE_MISSING', { name: label });
    // The type of the card stands in when the reference has none. Without its ending, image_edit
    // counts as image; with it, SHOWN would not match.
    const type = textOf(mediaType ?? node?.type).replace(/_edit$/, '');
    if (!SHOWN.test(type)) return [];
    // For a card, what it holds now counts, not the assetId that the reference carries.
    const assetId = node ? currentProjectMediaAssetId(node) : reference.assetId;
    // Something may be wanted in an empty card: there is nothing to look at yet.
    if (node && !assetId && !cloneProjectMediaAssetSourceId(node)) return [];
    // Also reached by a card that has a source to clone from but no asset of its own: it isn't
    // empty, yet there is nothing that could be inspected.
    if (!isNonEmptyText(assetId)) throw failure('AGENT_ATTACHMENT_ASSET_IDENTITY_MISSING', { name: label });
    return { referenceId, label, toldLabel, assetId, isFile: reference.kind === 'project-file' };
  });
  // Each attachment needs at least one picture, so more attachments than maxItems can't fit
  // however much is thinned out later.
  if (attachments.length > AGENT_MEDIA_CONTENT_LIMITS.maxItems) throw failure('AGENT_MEDIA_CONTENT_INVALID');

  const looked: (readonly [Attachment, InspectedMedia])[] = [];
  // Puts the label of the attachment on whatever goes wrong in the work, and keeps the first code
  // and values as the reason. The await inside the try is needed: without it a rejected promise
  // would get past the catch.
  const named = async <Answer>({ label }: Attachment, work: () => Promise<Answer> | Answer) => {
    try {
      return await work();
    } catch (error) {
      const { code, values } = failureOf(error);
      throw failure('AGENT_ATTACHMENT_MEDIA_UNAVAILABLE', { name: label, reason: { code, values } });
    }
  };
  // One after the other, in the order of the references. The index counts attachments, so a file
  // that is left out leaves a gap in the call ids, such as 0 and 2.
  for (const [index, attachment] of attachments.entries()) {
    const { assetId } = attachment;
    const look = async () => requireShown(await inspect(assetId, `${callIdPrefix}:${index}`), assetId);
    // A project file that can't be shown is dropped and the rest goes on. Any other attachment
    // stops everything with its name.
    const seen = await (attachment.isFile ? look().catch(() => undefined) : named(attachment, look));
    if (seen) looked.push([attachment, seen]);
  }
  // The limits hold for all attachments together, so the thinning has to wait until each has been
  // looked at.
  const receipts = withinLimits(looked.map(([, seen]) => seen));
  const results: ProviderToolResult[] = [];
  let pictures: readonly unknown[] = [];
  for (const [index, [attachment]] of looked.entries()) {
    const { callId, data, contentItems = [] } = receipts[index]!;
    // Checks the growing total, not each attachment alone, so the error names the attachment with
    // which the sum stopped being valid.
    pictures = await named(attachment, () => validateAgentMediaContentItems([...pictures, ...contentItems]));
    const { referenceId, toldLabel: label, assetId } = attachment;
    const told = { referenceId, label, projectId, assetId };
    results.push({
      callId,
      compatibilityContext: true,
      content: JSON.stringify({ ok: true, method: 'media.inspect', attachment: told, result: data }),
      contentItems: contentItems.map(objectOf),
    });
  }
  return { results, receipts };
}

function requireShown(seen: InspectedMedia, assetId: string): InspectedMedia {
  const { status, data, error, contentItems = [] } = seen;
  const { ok, asset } = objectOf(data);
  // An answer about another asset counts as not shown, even when it succeeded and brought
  // pictures.
  const isShown = status === 'succeeded' && ok === true && objectOf(asset).assetId === assetId;
  if (isShown && contentItems.length > 0) return seen;
  throw failure(error?.code ?? 'MEDIA_INSPECTION_PIXELS_UNAVAILABLE');
}

/** Of several films fewer moments are shown, and at least one of each. */
function withinLimits(seen: readonly InspectedMedia[]): InspectedMedia[] {
  const fitting = [...seen];
  const { maxItems, maxTotalChars } = AGENT_MEDIA_CONTENT_LIMITS;
  // Each round takes one picture from the attachment that has most, the first of them on a tie.
  // With 6 and 3 pictures and room for 7, it goes to 5 and 3, then 4 and 3. It ends at the latest
  // when none has more than one; if that is still too much, the validation in readAttachmentMedia
  // has to decide.
  for (;;) {
    const counts = fitting.map(({ contentItems = [] }) => contentItems.length);
    const lengths = fitting.flatMap(({ contentItems = [] }) => contentItems.map(lengthOf));
    const total = lengths.reduce((sum, length) => sum + length, 0);
    const isFitting = lengths.length <= maxItems && total <= maxTotalChars;
    const most = Math.max(...counts);
    if (isFitting || most <= 1) return fitting;
    const at = counts.indexOf(most);
    // Picks from the full set in seen, not from the already thinned one, so that the moments stay
    // evenly spread after several rounds.
    fitting[at] = withMoments(seen[at]!, most - 1);
  }
}

const lengthOf = (item: unknown): number => textOf(objectOf(item).imageUrl).length;

/** Spread over the whole film; a single one is its middle. */
function withMoments(seen: InspectedMedia, count: number): InspectedMedia {
  const { contentItems = [] } = seen;
  const data = objectOf(seen.data);
  const last = contentItems.length - 1;
  // First and last are kept when there are at least two: 3 of 9 gives the indexes 0, 4 and 8. A
  // single one is treated apart, as count - 1 would divide by zero; of 9 it is index 4.
  const kept = Array.from({ length: count }, (_, index) =>
    Math.round(count === 1 ? last / 2 : (index * last) / (count - 1)),
  );
  const frames = listOf(data.frames);
  // The frames in the data are thinned by the same indexes only if there is one for each picture.
  // Otherwise the indexes would not correspond, and the list stays as it was.
  const isTold = frames.length === contentItems.length;
  return {
    ...seen,
    contentItems: kept.map((index) => contentItems[index]),
    data: { ...data, ...(isTold && { frames: kept.map((index) => frames[index]) }) },
  };
}
