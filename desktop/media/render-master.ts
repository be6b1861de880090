// Joins whole films of one form, without encoding them anew.
import { randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '../../config/contracts/failure.ts';
import type { MasterRenderResult } from '../../config/contracts/media/desktop-media.ts';
import { renameWithSharingRetry } from '../../local-backend/files/atomic-file.ts';
import { claimFile, timeStamp, writtenTo } from './output-file.ts';
import type { RenderingContext } from './timeline/render-timeline.ts';

export async function renderMaster(
  { tools, exportFolder, probeMedia }: RenderingContext,
  inputs: unknown,
): Promise<MasterRenderResult> {
  if (!Array.isArray(inputs) || inputs.length === 0) throw failure('master_clips_missing');
  const paths: string[] = [];
  // Awaited one by one, so the paths keep the order of the inputs, which is the order in the film.
  for (const input of inputs) paths.push(await tools.localMediaPath(input));
  // The list has a line for each file.
  if (paths.some((path) => /[\r\n]/.test(path))) throw failure('local_media_file_invalid');

  await mkdir(exportFolder, { recursive: true });
  // The random part keeps simultaneous renders in the same folder from writing over each other's
  // list and film.
  const work = join(exportFolder, `concat-${randomUUID()}`);
  const [list, film] = [`${work}.txt`, `${work}.part.mp4`];
  try {
    // Inside single quotes nothing can be escaped, so a quote in a path closes the text, adds an
    // escaped quote and opens it again: it's becomes 'it'\''s'.
    await writeFile(list, paths.map((path) => `file '${path.replaceAll("'", "'\\''")}'`).join('\n'));
    // The list holds absolute paths, which the concat demuxer refuses unless safe is 0.
    await tools.transcode(['-f', 'concat', '-safe', '0', '-i', list, '-c', 'copy', film]);
    // The final name is claimed only after ffmpeg is done, so a failed join leaves no master
    // behind.
    const outputPath = await writtenTo(
      await claimFile(exportFolder, `master-${timeStamp()}`, '.mp4'),
      (output) => renameWithSharingRetry(film, output),
    );
    return { outputPath, probe: await probeMedia(outputPath), sourceCount: paths.length };
  } finally {
    // After success the film has been renamed and is no longer here; force lets its removal pass.
    await Promise.all([list, film].map((file) => rm(file, { force: true })));
  }
}
