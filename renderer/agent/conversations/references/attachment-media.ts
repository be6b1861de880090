// The pictures and films that a message names, as the model gets to see them. One that can't be shown stops the request: nobody
// should answer about a picture that he hasn't seen.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import type { ComposerReference } from '../../../../config/contracts/agents/composer-references.ts';
import type { ControllerToolResult } from '../../../../config/contracts/agents/controller-runs.ts';
import {
  AGENT_MEDIA_CONTENT_LIMITS,
  validateAgentMediaContentItems,
} from '../../../../config/contracts/agents/media-content.ts';
import type { ProviderToolResult } from '../../../../config/contracts/agents/run-request.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../../config/contracts/failure.ts';
import { isNonEmptyText, objectOf, textOf } from '../../../../config/contracts/json-values.ts';

export interface InspectedMedia extends ControllerToolResult {
  readonly contentItems?: readonly unknown[];
}

export interface AttachmentMediaRequest {
  readonly projectId: string;
  readonly references: readonly ComposerReference[];
  readonly document: CanvasDocument;
  readonly callIdPrefix: string;
  inspect(assetId: string, callId: string): Promise<InspectedMedia>;
}

interface Attachment {
  readonly referenceId: string;
  readonly label: string;
  readonly assetId: string;
}

const SHOWN = /^(?:image|video)(?:\/|$)/;

export async function readAttachmentMedia({
  projectId,
  references,
  document,
  callIdPrefix,
  inspect,
}: AttachmentMediaRequest): Promise<ProviderToolResult[]> {
  const nodes = nodesById(document);
  const attachments = references.flatMap((reference): Attachment | [] => {
    const { id: referenceId, label, nodeId, mediaType } = reference;
    if (reference.projectId !== projectId) throw failure('CROSS_PROJECT_REFERENCE', { name: label });
    const node = nodeId ? nodes.get(nodeId) : undefined;
    if (nodeId && !node) throw failure('AGENT_ATTACHMENT_NODE_MISSING', { name: label });
    const type = textOf(mediaType ?? node?.type).replace(/_edit$/, '');
    if (!SHOWN.test(type)) return [];
    const assetId = node ? currentProjectMediaAssetId(node) : reference.assetId;
    if (!isNonEmptyText(assetId)) throw failure('AGENT_ATTACHMENT_ASSET_IDENTITY_MISSING', { name: label });
    return { referenceId, label, assetId };
  });
  if (attachments.length > AGENT_MEDIA_CONTENT_LIMITS.maxItems) throw failure('AGENT_MEDIA_CONTENT_INVALID');

  const results: ProviderToolResult[] = [];
  let pictures: readonly unknown[] = [];
  for (const [index, { referenceId, label, assetId }] of attachments.entries()) {
    const callId = `${callIdPrefix}:${index}`;
    try {
      const { status, data, error, contentItems = [] } = await inspect(assetId, callId);
      const seen = objectOf(data);
      const isShown =
        status === 'succeeded' &&
        seen.ok === true &&
        objectOf(seen.asset).assetId === assetId &&
        contentItems.length > 0;
      if (!isShown) throw failure(error?.code ?? 'MEDIA_INSPECTION_PIXELS_UNAVAILABLE');
      pictures = validateAgentMediaContentItems([...pictures, ...contentItems]);
      const attachment = { referenceId, label, projectId, assetId };
      results.push({
        callId,
        compatibilityContext: true,
        content: JSON.stringify({ ok: true, method: 'media.inspect', attachment, result: data }),
        contentItems: contentItems.map(objectOf),
      });
    } catch (error) {
      const { code, values } = failureOf(error);
      throw failure('AGENT_ATTACHMENT_MEDIA_UNAVAILABLE', { name: label, reason: { code, values } });
    }
  }
  return results;
}
