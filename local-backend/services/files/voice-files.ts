// The user's voices, for the routes that look at files and keep recordings.
import { failure } from '../../../config/contracts/failure.ts';
import { projectIdFrom } from '../../../config/contracts/identifiers.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type {
  PickedVoices,
  VoiceDirectory,
  VoiceFileEntry,
  VoiceLibrarySnapshot,
  VoiceRecording,
} from '../../../config/contracts/media/voice-library.ts';
import { voiceLibraryPickerSnapshot } from '../../../config/contracts/media/voice-library-picker.ts';
import { discardFile } from '../../files/atomic-file.ts';
import { isInside } from '../../files/contained-path.ts';
import { describeVoiceFiles, scanVoiceDirectory } from '../../media/voices/voice-files.ts';
import { saveVoiceRecording } from '../../media/voices/voice-recording.ts';
import type { VoiceLibraryRepository } from '../../repositories/voices/voice-library-repository.ts';
import { bytesFromBase64 } from './base64.ts';
import type { FileServiceContext } from './project-asset-access.ts';

/**
 * Without a library, files can still be described and folders scanned, and a recording is saved in
 * the project only. Listing and updating fail with VOICE_LIBRARY_UNAVAILABLE.
 */
export function createVoiceFiles(
  { repository, storage }: Pick<FileServiceContext, 'repository' | 'storage'>,
  voiceLibrary: VoiceLibraryRepository | undefined,
) {
  function library(): VoiceLibraryRepository {
    if (!voiceLibrary) throw failure('VOICE_LIBRARY_UNAVAILABLE');
    return voiceLibrary;
  }

  return {
    describeVoiceFiles: async ({ paths }: PickedVoices): Promise<VoiceFileEntry[]> =>
      describeVoiceFiles(paths),

    async scanVoiceDirectory({ directory }: VoiceDirectory): Promise<VoiceFileEntry[]> {
      // A library that is absent or can't be read counts as empty here, so the scan still goes
      // ahead, just with no known paths to compare against.
      const entries = (await voiceLibrary?.list().catch(() => undefined))?.entries ?? [];
      const paths = entries.flatMap(({ originalPaths }) => originalPaths);
      // The scan gets a test for folders, built from the original paths of all voices in the
      // library.
      return scanVoiceDirectory(directory, (folder) => paths.some((path) => isInside(folder, path)));
    },

    async voiceLibraryList({ view }: { view?: string } = {}): Promise<VoiceLibrarySnapshot> {
      const listing = await library().list();
      // The picker's listing has another shape than the declared one. The cast hides that from the
      // type checker, so callers must know which view they asked for.
      return view === 'node-picker'
        ? (voiceLibraryPickerSnapshot(listing) as unknown as VoiceLibrarySnapshot)
        : listing;
    },

    voiceLibraryUpdate: async (request: unknown): Promise<VoiceLibrarySnapshot> => library().update(request),

    /** The library keeps a copy of its own, so the project's is gone afterwards. */
    async saveVoiceRecording(request: VoiceRecording): Promise<JsonObject> {
      const { dataBase64, referenceText = '', name } = request;
      const projectId = projectIdFrom(request);
      await repository.openProject(projectId);
      const saved = saveVoiceRecording(storage, projectId, bytesFromBase64(dataBase64), referenceText, name);
      // Returns before the try, so the recording stays in the project when no library takes it
      // over.
      if (!voiceLibrary) return { ...saved };
      const { filePath } = saved.entry;
      try {
        const updated = await voiceLibrary.update({ action: 'upsert', entries: [saved.entry] });
        // The update answers with the whole library. The new voice is found by the path it came
        // from, since the library's copy has its own.
        const entry = updated.entries.find(({ originalPath }) => originalPath === filePath);
        if (!entry) throw failure('voice_recording_not_kept');
        return { ...saved, entry, library: updated };
      } finally {
        // Also runs when the update fails or the entry is missing, so after an error the recording
        // has to be sent again.
        discardFile(filePath);
      }
    },
  };
}
