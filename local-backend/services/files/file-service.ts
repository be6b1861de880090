// User files on their way into a project, and the project's files as files.
import type { AssetImportBatch, SingleAssetImport } from '../../../config/contracts/asset-operations.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import type { OnCanvas } from '../../../config/contracts/operations/inputs.ts';
import type { VoiceLibraryRepository } from '../../repositories/voices/voice-library-repository.ts';
import { createFileChanges } from './file-changes.ts';
import type { FileServiceContext } from './project-asset-access.ts';
import { createUploadCommits } from './upload-commits.ts';
import { createVoiceFiles } from './voice-files.ts';

/**
 * All three factories get the same context object, so they work on one store and one staging area.
 * Both optional arguments may be left out: relinking then decides by its request whether it can do
 * without media facts, and voice listing fails only when it is called.
 */
export function createFileService(
  repository: FileServiceContext['repository'],
  storage: FileServiceContext['storage'],
  mediaProbe?: FileServiceContext['mediaProbe'],
  voiceLibrary?: VoiceLibraryRepository,
) {
  const context = { repository, storage, mediaProbe };
  return Object.freeze({
    ...createUploadCommits(context),
    ...createFileChanges(context),
    ...createVoiceFiles(context, voiceLibrary),
    // The async arrow matters: whatever projectIdFrom throws reaches the caller as a rejected
    // promise, not as an exception in the middle of the call.
    importExternal: async (request: OnCanvas & SingleAssetImport) =>
      repository.importAsset(projectIdFrom(request), request),
    importExternalBatch: async (request: OnCanvas & AssetImportBatch) =>
      repository.importAssets(projectIdFrom(request), request),
  });
}
