// A picture of a type that no project holds and no browser shows.
import { createReadStream } from 'node:fs';
import { join } from 'node:path';
import { isPlaylistFile } from '../../../assets/probe-report.ts';
import type { ProjectFileStorage } from '../../../files/project-file-storage.ts';
import { inTemporaryFolder } from '../../../files/temporary-folder.ts';
import type { StagedOutput } from '../../../media/local-edits/local-edit.ts';
import { imageFormatConversionPlan } from '../../../media/recipes/image-format.ts';
import { executeMediaTransform } from '../../../media/tools/transcoder.ts';

export async function stagedAsPng(
  projectId: string,
  { path, absolutePath }: StagedOutput,
  fileStorage: ProjectFileStorage,
): Promise<StagedOutput> {
  try {
    // It may come from another computer, and name files of this one.
    if (await isPlaylistFile(absolutePath)) throw new Error('generated_media_format_unsupported');
    return await inTemporaryFolder('fabrio-comfy-picture-', async (folder) => {
      const output = join(folder, 'picture.png');
      await executeMediaTransform(imageFormatConversionPlan(absolutePath, output, 'png').args);
      return fileStorage.stageStream(projectId, 'picture.png', createReadStream(output));
    });
  } finally {
    fileStorage.removeStaging(projectId, path);
  }
}
