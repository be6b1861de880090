// Makes one film of the clips of a timeline, in passes: main track, layers, sounds, captions.
import { mkdir, mkdtemp, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import type {
  DesktopProbeResult,
  TimelineRenderResult,
} from '../../../config/contracts/media/desktop-media.ts';
import { removeAbandonedFolder } from '../../../local-backend/files/abandoned-folder.ts';
import { renameWithSharingRetry } from '../../../local-backend/files/atomic-file.ts';
import type { MediaTools } from '../media-tools.ts';
import { claimFile, timeStamp, writtenTo } from '../output-file.ts';
import { mixAudioTracks } from './added-sounds.ts';
import { burnCaptions, type FallbackFont } from './captions.ts';
import { type MainClip, readMainClip, renderMainTrack } from './main-track.ts';
import { compositeOverlays } from './overlays.ts';

/**
 * What a render needs from outside. The master render uses it too, and the timeline adds the fonts
 * to it.
 */
export interface RenderingContext {
  readonly tools: MediaTools;
  readonly exportFolder: string;
  readonly probeMedia: (file: string) => Promise<DesktopProbeResult>;
}

const MOST_CLIPS = 200;
/**
 * The pattern in workFolder spells this prefix out again, so the two have to change together.
 */
const WORK_PREFIX = '.timeline-';

export async function renderTimeline(
  { tools, exportFolder, probeMedia, fonts }: RenderingContext & { fonts: FallbackFont },
  given: { clips?: unknown; captions?: unknown; overlays?: unknown; audioClips?: unknown },
): Promise<TimelineRenderResult> {
  if (!Array.isArray(given.clips) || given.clips.length === 0) throw failure('timeline_clips_missing');
  if (given.clips.length > MOST_CLIPS) throw failure('timeline_clips_limit');
  const clips: MainClip[] = [];
  // All clips are read before the work folder is made, so an invalid one fails the render with
  // nothing written.
  for (const [index, clip] of given.clips.entries()) clips.push(await readMainClip(clip, index, tools));

  const folder = await workFolder(exportFolder);
  try {
    // Each pass takes the path that the one before answered and gives back a new file or, with
    // nothing to do, the same path. Captions come last so that no overlay can cover them.
    const base = await renderMainTrack(clips, tools, folder);
    const stamp = timeStamp();
    const layered = await compositeOverlays(base, given.overlays, tools, folder);
    const sounding = await mixAudioTracks(layered.film, given.audioClips, tools, folder);
    const finished = await burnCaptions(sounding, given.captions, { tools, folder, fonts });
    // The name is claimed once every pass has succeeded. As the work folder lies inside the export
    // folder, the finished film only has to be renamed, not copied.
    const outputPath = await writtenTo(await claimFile(exportFolder, `timeline-${stamp}`, '.mp4'), (output) =>
      renameWithSharingRetry(finished, output),
    );
    // Effects are listed with those of the main clips first, then those of the overlays.
    return {
      outputPath,
      probe: await probeMedia(outputPath),
      sourceCount: clips.length,
      approximatedTransitions: clips
        .filter(({ transition }) => transition === 'whip')
        .map(({ title }) => `${title}: whip→fadefast`),
      ignoredEffects: [...clips.flatMap(({ ignored }) => ignored), ...layered.ignored],
    };
  } finally {
    // Runs after success and failure alike. An error while removing is swallowed, since it would
    // otherwise take the place of the result or of the failure that matters.
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** What a process that died has left beside it goes a day later. */
async function workFolder(exportFolder: string): Promise<string> {
  // The folder has to exist before it can be listed; recursive lets one that is already there
  // pass.
  await mkdir(exportFolder, { recursive: true });
  // Only names with the prefix and exactly six word characters, as mkdtemp makes them, are
  // considered, so finished films and other files aren't touched.
  for (const name of await readdir(exportFolder)) {
    if (/^\.timeline-\w{6}$/.test(name)) removeAbandonedFolder(join(exportFolder, name));
  }
  // The random ending gives each render a folder of its own, even when several run at once.
  return mkdtemp(join(exportFolder, WORK_PREFIX));
}
