// Removes a subtitle track from a video, or fills a part of its picture from what lies around it.
import { dirname } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, type JsonObject } from '../../../config/contracts/json-values.ts';
import { linkedSubtitleAssetId } from '../subtitle-file.ts';
import type { ActionRun, MediaTransformPlan, SourceMedia } from '../transform/media-action.ts';
import { plain } from './filter-text.ts';
import { reencodedVideo, withKnownSound } from './h264-video.ts';
import { QUIET } from './picture.ts';
import { requireMeasured } from './video-subtitles.ts';

/** The filter looks at the pixels around the region. */
const BORDER = 2;

/**
 * The three ways differ in cost: a track is dropped by copying streams, a region is filled by an
 * ffmpeg filter, and the models do their work in a separate runtime. The size must be known first,
 * since the region is given in percent of it.
 */
export async function planVideoErase(run: ActionRun): Promise<MediaTransformPlan[]> {
  requireMeasured(run.source);
  const { eraseMode = 'track', eraseStartTime, eraseEndTime } = run.settings;
  if (eraseMode === 'track') return [withoutSubtitleTrack(run)];
  if (eraseMode === 'subtitle' || eraseMode === 'inpaint') return [await repairedByModels(run)];
  if (eraseMode !== 'region') throw failure('subtitle_erasure_unknown');
  const output = run.place('video.mp4');
  const filter = regionFilter(run.settings, run.source);
  // A start without a valid end has already been refused by `regionFilter`, so both times are
  // there whenever the start is.
  const time = eraseStartTime === undefined ? {} : { startTime: eraseStartTime, endTime: eraseEndTime };
  const method = 'surrounding-pixel-interpolation';
  return [
    {
      kind: 'video',
      mimeType: 'video/mp4',
      extension: '.mp4',
      output,
      suffix: '区域插值修补',
      ...reencodedVideo(run.source, filter, output),
      provenance: { method, automaticTextDetection: false, ...time },
    },
  ];
}

/**
 * Unlike the other two ways, this one does the work while the plan is being made. The plan
 * therefore carries no ffmpeg arguments and is marked as `prepared`.
 */
async function repairedByModels(run: ActionRun): Promise<MediaTransformPlan> {
  const { source, settings, signal, place, progress } = run;
  const { subtitleTranscriber } = run.runtimes;
  if (!subtitleTranscriber) throw failure('subtitle_erasure_program_missing');
  progress('processing', 5);
  const output = place('video.mp4');
  const provenance = await subtitleTranscriber.removeBurned({
    source: source.file,
    duration: source.duration,
    output,
    workDir: dirname(output),
    settings,
    signal,
    onProgress: (percent) => progress('processing', percent),
  });
  // The call may return normally although the run was cancelled meanwhile; its output must not be
  // passed on as a result then.
  if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
  const suffix = settings.eraseMode === 'subtitle' ? '自动字幕修复' : '模型局部修补';
  return {
    kind: 'video',
    mimeType: 'video/mp4',
    extension: '.mp4',
    output,
    suffix,
    prepared: true,
    provenance,
  };
}

export function regionFilter(
  settings: JsonObject,
  { width = 0, height = 0, duration = 0 }: Pick<SourceMedia, 'width' | 'height' | 'duration'>,
): string {
  // All four values are percentages. In a film of 1280x720 the defaults give x = 128, y = 504, w =
  // 1024 and h = 144: a wide strip near the bottom.
  const { eraseRegionX = 10, eraseRegionY = 70, eraseRegionWidth = 80, eraseRegionHeight = 20 } = settings;
  const region = [eraseRegionX, eraseRegionY, eraseRegionWidth, eraseRegionHeight];
  const [left, top, across, down] = region as [number, number, number, number];
  const isInside =
    left >= 0 && top >= 0 && across > 0 && down > 0 && left + across <= 100 && top + down <= 100;
  // The cast above checks nothing. This line is what keeps text, null and NaN from reaching the
  // arithmetic below.
  if (!region.every(isFiniteNumber) || !isInside) throw failure('subtitle_area_invalid');
  const [x, w] = [left, across].map((percent) => Math.round((percent * width) / 100)) as [number, number];
  const [y, h] = [top, down].map((percent) => Math.round((percent * height) / 100)) as [number, number];
  // Checked in pixels after rounding, since a small percentage may round to 0 or 1. A region that
  // starts at 0 percent always fails here, and so does a film whose size is missing and counts as
  // 0.
  const hasBorder = Math.min(x, y, w, h) >= BORDER && x + w <= width - BORDER && y + h <= height - BORDER;
  if (!hasBorder) throw failure('subtitle_area_at_edge');
  return `delogo=x=${x}:y=${y}:w=${w}:h=${h}:show=0${timeClause(settings, duration)}`;
}

/** The frame at the end is no part of the range. */
function timeClause({ eraseStartTime: start, eraseEndTime: end }: JsonObject, duration: number): string {
  if (start === undefined && end === undefined) return '';
  // Both times are needed once one is given. `!(end <= duration)` also refuses a duration that is
  // NaN, which `end > duration` would let pass.
  if (!isFiniteNumber(start) || !isFiniteNumber(end) || start < 0 || end <= start || !(end <= duration)) {
    throw failure('subtitle_times_invalid');
  }
  // The product is 1 only while both conditions hold: for 0.5 to 1 it is 0 at 0.2 and 1 at 0.7.
  // The quotes keep the commas from ending the filter.
  return `:enable='gte(t,${plain(start)})*lt(t,${plain(end)})'`;
}

function withoutSubtitleTrack({ source, place }: ActionRun): MediaTransformPlan {
  if (!linkedSubtitleAssetId(source.asset) && !source.streams?.includes('subtitle')) {
    throw failure('subtitle_track_missing');
  }
  const output = place('video.mp4');
  // The later `-c:a` overrides `copy` for the sound alone, which is why the order matters. The
  // question mark in `0:a?` lets a film without sound through.
  const written = (sound: readonly string[]) => [
    ...[...QUIET, '-y', '-i', source.file, '-map', '0:v:0', '-map', '0:a?'],
    ...['-c', 'copy', '-c:a', ...sound, '-sn', '-movflags', '+faststart', output],
  ];
  return {
    kind: 'video',
    mimeType: 'video/mp4',
    extension: '.mp4',
    output,
    suffix: '无字幕轨',
    ...withKnownSound(source, written),
  };
}
