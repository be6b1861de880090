import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { isNonBlank, type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';

export interface CoverCandidate {
  assetId: string;
  /** Another one where the content behind the id is another. */
  contentVersion: string;
}

const VERSIONS = ['contentVersion', 'version', 'sha256', 'updatedAt'];

/** The assets of a canvas that may be pictures, in the order of its nodes. */
export function canvasCoverCandidates(
  document: Pick<CanvasDocument, 'nodes'> | undefined,
  revisionKey = '',
): CoverCandidate[] {
  const found = new Map<string, CoverCandidate>();
  for (const { data } of document?.nodes ?? []) {
    const { assetSourceId, assetId: own, mimeType } = data as JsonObject;
    const assetId = isNonBlank(assetSourceId) ? assetSourceId : textOf(own);
    const isOther = isNonBlank(mimeType) && !mimeType.startsWith('image/');
    if (!assetId || isOther || found.has(assetId)) continue;
    const version = VERSIONS.map((member) => (data as JsonObject)[member]).find(
      (value) => value !== undefined,
    );
    found.set(assetId, { assetId, contentVersion: String(version ?? revisionKey) });
  }
  return [...found.values()];
}
