// Pictures and media that the program makes and hands to a project.
import type { WaveformWriting } from '../../../config/contracts/asset-requests.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { createGeneratedBytesImport, type GeneratedBytesContext } from './generated-bytes.ts';

/**
 * Both ways of storing use the same store; options serve only the import of generated bytes.
 */
export function createArtifactService(repository: ProjectStoreManager, options: GeneratedBytesContext) {
  return Object.freeze({
    materializeGeneratedBytes: createGeneratedBytesImport(repository, options),

    // The expected revision goes to the store unchanged. No event is published here, and the
    // store's answer is returned as it is.
    async writeWaveform({ projectId, assetId, dataUrl, metadata, expectedRevision }: WaveformWriting) {
      return repository.writeWaveformArtifact(projectId, { assetId, dataUrl, metadata, expectedRevision });
    },
  });
}
