// Reads a whole asset in chunks, one after the other, so that no single message has to carry it.
import { CHANNELS } from '../config/contracts/ipc-channels.ts';
import type { WebFileRequest } from '../config/contracts/local-backend-api.ts';
import type { Messaging } from './messaging.ts';

interface AssetInfo {
  size: number;
  chunkBytes: number;
  /** Guards against a file that changes between two chunks. */
  version: string;
  mimeType?: string;
}

export async function readWebFile({ invoke }: Messaging, request: WebFileRequest): Promise<Blob> {
  const { signal, maxBytes } = request;
  requireGoing(signal);
  const identity = {
    projectId: request.projectId,
    assetId: request.assetKey,
    ...(request.previewOnly === true && { previewOnly: true }),
  };
  const info = requireInfo(await invoke(CHANNELS.assetInfo, identity));
  requireGoing(signal);
  // A limit that is itself no whole number of at least 1, such as 0 or NaN, refuses the asset too.
  // The check stands before the loop, so no chunk of an oversized asset is requested.
  if (maxBytes !== undefined && (!isCount(maxBytes) || info.size > maxBytes)) {
    throw new Error('PROJECT_ASSET_SIZE_LIMIT');
  }
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  // A size of 25 in chunks of 10 gives the offsets 0, 10 and 20, with 5 as the last length.
  // requireInfo lets no chunkBytes below 1 through; a 0 would keep this loop from ending.
  for (let offset = 0; offset < info.size; offset += info.chunkBytes) {
    requireGoing(signal);
    const length = Math.min(info.chunkBytes, info.size - offset);
    const chunk = await invoke(CHANNELS.assetChunk, { ...identity, offset, length, version: info.version });
    // The host call is not given the signal, so an abort during it shows only once the answer is
    // there.
    requireGoing(signal);
    chunks.push(chunkBytes(chunk, offset, length));
  }
  return new Blob(chunks, { type: info.mimeType || 'application/octet-stream' });
}

function requireGoing(signal?: AbortSignal): void {
  if (!signal?.aborted) return;
  throw signal.reason ?? new DOMException('Asset preview read aborted', 'AbortError');
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 1;

function requireInfo(value: unknown): AssetInfo {
  const info = value as AssetInfo | null;
  // An empty asset is refused here as well, since isCount starts at 1.
  if (!info || !isCount(info.size) || !isCount(info.chunkBytes) || !info.version) {
    throw new Error('PROJECT_ASSET_INFO_INVALID');
  }
  return info;
}

function chunkBytes(value: unknown, offset: number, length: number): Uint8Array<ArrayBuffer> {
  const chunk = value as { offset?: unknown; size?: unknown; base64?: unknown } | null;
  // The answer has to repeat the offset and length asked for and then decode to that many bytes,
  // or the joined chunks could hide a gap.
  if (chunk?.offset === offset && chunk.size === length && typeof chunk.base64 === 'string') {
    try {
      const bytes = Uint8Array.fromBase64(chunk.base64);
      if (bytes.length === length) return bytes;
    } catch {
      // Not Base64: as invalid as a wrong length.
    }
  }
  throw new Error('PROJECT_ASSET_CHUNK_INVALID');
}
