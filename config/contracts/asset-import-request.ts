// An import as it comes from outside the back end.
import type { AssetImportBatch } from './asset-operations.ts';
import { requireProjectPayload } from './identifiers.ts';
import { isObject, objectOf } from './json-values.ts';

type Request = AssetImportBatch & { projectId?: string; canvasId?: string };

/**
 * Content is found again by its digest: a wrong one would tie the node to other media for good. So only the back end's own
 * services may spare the project from looking at the file.
 */
export function assetImportBatchFrom(value: unknown): Request {
  const { onAnyRevision: _, ...given } = requireProjectPayload(value) as unknown as Request;
  const payload = { ...given, ...anyRevisionFrom(value) };
  if (!Array.isArray(payload.items)) return payload;
  const items = payload.items.map((item) => {
    if (!isObject(item)) return item;
    const { sha256: _sha256, byteSize: _byteSize, ...claimed } = item;
    return claimed;
  });
  return { ...payload, items };
}

/** Media that get no node change nothing on the canvas: whoever asks for it may bring them in while others edit. */
export function anyRevisionFrom(request: unknown): Pick<AssetImportBatch, 'onAnyRevision'> {
  const { onAnyRevision, items } = objectOf(request);
  const isFree =
    onAnyRevision === true &&
    Array.isArray(items) &&
    items.every((item) => isObject(item) && item.attachOnly === true);
  return isFree ? { onAnyRevision } : {};
}
