/*
 * Checks what is handed over for playing project media: the key that names an asset, and the
 * descriptor of a stream with its address. Both exported functions throw an error with a fixed
 * code rather than return a partial result, and a descriptor that passes comes back unchanged.
 */
import { IDENTIFIER, PROJECT_ID } from '../../config/contracts/identifiers.ts';
import { isMediaStreamId, mediaStreamPath } from '../../config/contracts/media/media-streams.ts';
import { isLoopbackHost } from '../../config/contracts/values/loopback-url.ts';

// Checks on the addresses and keys by which project media is played.

export interface ProjectMediaStreamDescriptor {
  projectId: string;
  assetId: string;
  streamId: string;
  mimeType: string;
  size: number;
  expiresAt: number;
  url: string;
}

export function parseProjectAssetKey(projectId: string, key: string): { projectId: string; assetId: string } {
  if (!PROJECT_ID.test(projectId)) throw new Error('file_project_required');
  const split = key.indexOf(':asset:');
  if (split > 0 && key.slice(0, split) !== projectId) throw new Error('file_of_other_project');
  // For project p, the key p:asset:7 gives the asset id asset:7; a key without a project in front
  // is taken whole.
  const assetId = split > 0 ? key.slice(projectId.length + 1) : key;
  if (!IDENTIFIER.test(assetId)) throw new Error('file_id_invalid');
  return { projectId, assetId };
}

export function validateProjectMediaStream(
  stream: ProjectMediaStreamDescriptor,
  expected: { projectId: string; assetId: string },
): ProjectMediaStreamDescriptor {
  const valid =
    stream.projectId === expected.projectId &&
    stream.assetId === expected.assetId &&
    isMediaStreamId(stream.streamId) &&
    /^(?:video|audio)\//i.test(stream.mimeType) &&
    Number.isInteger(stream.size) &&
    stream.size >= 1 &&
    Number.isFinite(stream.expiresAt) &&
    isStreamAddress(stream.url, stream.streamId);
  if (!valid) throw new Error('file_stream_invalid');
  return stream;
}

function isStreamAddress(address: string, streamId: string): boolean {
  const page = globalThis.location;
  const web = page && /^https?:$/.test(page.protocol);
  const url = URL.parse(address, web ? page.origin : 'http://127.0.0.1');
  if (!url || url.username || url.password || url.search || url.hash) return false;
  const known =
    (url.protocol === 'http:' && isLoopbackHost(url.hostname)) || (web && url.origin === page.origin);
  return known && url.pathname === mediaStreamPath(streamId);
}
