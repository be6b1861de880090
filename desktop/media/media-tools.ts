// Runs ffmpeg and ffprobe for the host, and says which files of this machine they get.
import { isAbsolute, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { failure } from '../../config/contracts/failure.ts';
import { isNonBlank } from '../../config/contracts/json-values.ts';
import { isPlaylistFile } from '../../local-backend/assets/probe-report.ts';
import { isOnOtherServer } from '../../local-backend/files/contained-path.ts';
import { isFile } from '../../local-backend/files/path-facts.ts';
import { withKnownOptions } from '../../local-backend/media/timeline/run-transcoder.ts';
import type { TranscoderOutput } from '../../local-backend/media/tools/transcoder.ts';
import { runCaptured } from '../../local-backend/processes/captured-run.ts';
import { binaryFileName, resolveMediaBinary } from '../../local-backend/processes/media-binaries.ts';
import { withSingleFiles } from '../../local-backend/processes/single-file.ts';

export interface MediaToolPlaces {
  isPackaged: boolean;
  /** The application's own files. */
  resourceRoot: string;
  /** What a project of somebody else's names may lie on his server: only those of these folders are asked. */
  ownFolders?: readonly string[];
  /** Ends what still runs. */
  signal?: AbortSignal;
}

export type MediaTools = ReturnType<typeof createMediaTools>;

const MAX_OUTPUT_BYTES = 4 * 1024 ** 2;
const DETAIL_LENGTH = 4000;

export function createMediaTools({ isPackaged, resourceRoot, ownFolders = [], signal }: MediaToolPlaces) {
  /** Found anew for every run. */
  function binary(name: 'ffmpeg' | 'ffprobe'): string {
    const own = join(resourceRoot, 'ffmpeg', binaryFileName(name));
    if (isPackaged && isFile(own)) return own;
    return resolveMediaBinary(name, { projectRoot: resourceRoot, resourcesRoot: resourceRoot });
  }

  async function execMedia(
    command: string,
    args: readonly string[],
    { cwd, keepsEnd = false }: { cwd?: string; keepsEnd?: boolean } = {},
  ): Promise<TranscoderOutput> {
    const finished = await runCaptured(command, withSingleFiles(args), {
      signal,
      cwd,
      keepsEnd,
      maxBytes: MAX_OUTPUT_BYTES,
    });
    const { stdout, stderr, exit, endedBy } = finished;
    if (exit.code === 0 && !endedBy) return { stdout: stdout.toString('utf8'), stderr };
    const reason = exit.error?.message ?? `${command} ended: ${endedBy ?? exit.signal ?? exit.code}`;
    throw new Error(stderr.slice(-DETAIL_LENGTH) || reason);
  }

  return Object.freeze({
    binary,
    execMedia,
    /** A path or the address of a file. What only names other files is none: ffmpeg would follow it to them. */
    async localMediaPath(value: unknown): Promise<string> {
      if (!isNonBlank(value)) throw failure('local_media_path_empty');
      const path = value.startsWith('file:///') ? fileURLToPath(value) : value;
      const isNear = isAbsolute(path) && !isOnOtherServer(path, ownFolders);
      if (!isNear || !isFile(path) || (await isPlaylistFile(path))) throw failure('local_media_file_invalid');
      return resolve(path);
    },
    /** For the file that it writes. It tells of its progress for as long as it runs, and nobody reads that. */
    async transcode(args: readonly string[], cwd?: string): Promise<void> {
      await withKnownOptions(['-hide_banner', '-y', ...args], (known) =>
        execMedia(binary('ffmpeg'), known, { cwd, keepsEnd: true }),
      );
    },
  });
}
