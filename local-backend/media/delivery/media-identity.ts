// Which asset of which project a request for media means, and which state of its file it gets.
import type { Stats } from 'node:fs';
import {
  requireIdentifier,
  requirePayload,
  requireProjectId,
} from '../../../config/contracts/identifiers.ts';

const SCOPE = ':asset:';

/** The project must be named. `assetKey` may carry it too: "<project>:asset:<id>". */
export function mediaIdentity(payload: unknown): { projectId: string; assetId: string } {
  const { projectId: named, assetKey, assetId } = requirePayload(payload);
  const projectId = requireProjectId(named);
  const key = String(assetKey ?? assetId ?? '');
  const isScoped = key.indexOf(SCOPE) > 0;
  if (isScoped && !key.startsWith(projectId + SCOPE)) throw new Error('project_media_scope_mismatch');
  return {
    projectId,
    assetId: requireIdentifier(isScoped ? key.slice(projectId.length + 1) : key, 'asset_id'),
  };
}

/** Only ever compared: it differs once the file was written or replaced. */
export function mediaFileVersion(status: Stats): string {
  const { dev, ino, size, mtimeMs, ctimeMs } = status;
  if (!status.isFile() || !Number.isSafeInteger(size) || size < 1) {
    throw new Error('project_media_size_invalid');
  }
  return [dev, ino, size, mtimeMs, ctimeMs].join(':');
}
