// User files on their way into a project, and the project's files as files.
import type { AssetImportBatch, SingleAssetImport } from '../../../config/contracts/asset-operations.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import type { OnCanvas } from '../../../config/contracts/operations/inputs.ts';
import { createFileChanges } from './file-changes.ts';
import type { FileServiceContext } from './project-asset-access.ts';
import { createUploadCommits } from './upload-commits.ts';

export type FileService = ReturnType<typeof createFileService>;

export function createFileService(
  repository: FileServiceContext['repository'],
  storage: FileServiceContext['storage'],
  mediaProbe?: FileServiceContext['mediaProbe'],
) {
  const context = { repository, storage, mediaProbe };
  const missing = (code: string) => async () => {
    throw failure(code);
  };
  return Object.freeze({
    ...createUploadCommits(context),
    ...createFileChanges(context),
    importExternal: async (request: OnCanvas & SingleAssetImport) =>
      repository.importAsset(projectIdFrom(request), request),
    importExternalBatch: async (request: OnCanvas & AssetImportBatch) =>
      repository.importAssets(projectIdFrom(request), request),
    describeVoiceFiles: missing('VOICE_FILES_UNAVAILABLE'),
    scanVoiceDirectory: missing('VOICE_FILES_UNAVAILABLE'),
    voiceLibraryList: missing('VOICE_LIBRARY_UNAVAILABLE'),
    voiceLibraryUpdate: missing('VOICE_LIBRARY_UNAVAILABLE'),
    saveVoiceRecording: missing('VOICE_FILES_UNAVAILABLE'),
  });
}
