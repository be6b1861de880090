// Pictures and media that the program makes and hands to a project.
import type { ArtifactWrite } from '../../../config/contracts/asset-operations.ts';
import { requirePayload, requireProjectId } from '../../../config/contracts/identifiers.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { createGeneratedBytesImport, type GeneratedBytesContext } from './generated-bytes.ts';

export function createArtifactService(repository: ProjectStoreManager, options: GeneratedBytesContext) {
  return Object.freeze({
    materializeGeneratedBytes: createGeneratedBytesImport(repository, options),

    async writeWaveform(request: unknown) {
      const payload = requirePayload(request);
      const projectId = requireProjectId(payload.projectId);
      const { assetId, dataUrl, metadata, expectedRevision } = payload as unknown as ArtifactWrite;
      if (typeof dataUrl !== 'string' || !dataUrl.startsWith('data:image/png;base64,')) {
        throw new Error('waveform_data_url_invalid');
      }
      return repository.writeWaveformArtifact(projectId, { assetId, dataUrl, metadata, expectedRevision });
    },
  });
}
