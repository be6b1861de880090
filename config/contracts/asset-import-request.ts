// An import as it comes from outside the back end.
import type { AssetImportBatch } from './asset-operations.ts';
import { requireProjectPayload } from './identifiers.ts';
import { isObject } from './json-values.ts';

type Request = AssetImportBatch & { projectId?: string; canvasId?: string };

/**
 * Content is found again by its digest: a wrong one would tie the node to other media for good. So only the back end's own
 * services may spare the project from looking at the file.
 */
export function assetImportBatchFrom(value: unknown): Request {
  const { onAnyRevision: _, ...payload } = requireProjectPayload(value) as unknown as Request;
  if (!Array.isArray(payload.items)) return payload;
  const items = payload.items.map((item) => {
    if (!isObject(item)) return item;
    const { sha256: _sha256, byteSize: _byteSize, ...claimed } = item;
    return claimed;
  });
  return { ...payload, items };
}
