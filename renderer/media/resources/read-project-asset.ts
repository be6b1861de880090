import type { WebFileRequest } from '../../../config/contracts/local-backend-api.ts';
import { blobFromBase64 } from '../../backend/binary-read.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { flushPersistenceScope } from '../../persistence/persistence-registry.ts';
import { textFileResource } from '../text-files/text-file.ts';

type AssetRequest = Pick<WebFileRequest, 'projectId' | 'assetKey' | 'maxBytes'>;

/** For whoever takes the file along: what was just written in it may still be on its way. */
export async function readWrittenAssetBlob(request: AssetRequest): Promise<Blob> {
  const { projectId, assetKey } = request;
  await flushPersistenceScope({ projectId, resource: textFileResource(assetKey) });
  return readProjectAssetBlob(request);
}

/** The bytes of an asset, with their type. */
export async function readProjectAssetBlob(request: AssetRequest): Promise<Blob> {
  const { projectId, assetKey } = request;
  if (!projectId) throw new Error('file_project_required');
  const backend = getLocalBackend();
  if (backend.offers('projectReadWebFile')) return backend.projectReadWebFile(request);
  if (!backend.offers('projectReadAssetBytes')) throw new Error('file_reader_unavailable');
  const { base64, mimeType } = await backend.projectReadAssetBytes({ projectId, assetId: assetKey });
  return blobFromBase64(base64, mimeType);
}
