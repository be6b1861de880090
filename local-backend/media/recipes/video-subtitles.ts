// Subtitles for a video: heard in its sound or taken from a file, and shown in its picture or linked to it.
import { constants } from 'node:fs';
import { copyFile, writeFile } from 'node:fs/promises';
import { dirname, extname } from 'node:path';
import type { AssetImportItem } from '../../../config/contracts/asset-operations.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type { AudioTranscriptionSettings } from '../../../config/contracts/media/audio-transcription.ts';
import type { RecognizedTranscript } from '../runtimes/recognition.ts';
import type { ActionRun, MediaTransformPlan, SourceMedia } from '../transform/media-action.ts';
import { withBrokenCaptions } from './caption-lines.ts';
import { filterPath } from './filter-text.ts';
import { reencodedVideo } from './h264-video.ts';
import { speechAudioArgs } from './speech-audio.ts';

/**
 * `FontSize` is the 20 in `LETTER`: changing one without the other makes captions break at the
 * wrong width.
 */
const STYLE = 'FontName=Microsoft YaHei,FontSize=20,Outline=1,Alignment=2,MarginV=18';
/** Of the film's height, as its Chinese letters come out in that style at most; and the part of its width for them. */
const LETTER = 20 / 288 / 1.3;
/**
 * 20 of 384 units of the width stay free, so a line may fill about 0.948 of it.
 */
const LINE = 1 - 20 / 384;
const SUFFIX = '语音字幕';
/** Whose bytes can carry a link as they are. */
const CONTAINERS: ReadonlyMap<string, string> = new Map([
  ['.mp4', 'video/mp4'],
  ['.mov', 'video/quicktime'],
  ['.webm', 'video/webm'],
  ['.mkv', 'video/x-matroska'],
]);

type SubtitledRun = Pick<ActionRun, 'source' | 'place'>;

interface SubtitleText {
  text: string;
  provenance: JsonObject;
}

/**
 * The text is fetched or recognised first, then stored as a file, and then drawn into the picture
 * or left beside it. The plans carry the same provenance, so both results can be traced to the
 * same subtitles.
 */
export async function subtitlePlans(run: ActionRun): Promise<MediaTransformPlan[]> {
  const { settings, source, place } = run;
  const { subtitleAssetId, subtitleRenderMode, subtitleOutput } = settings;
  requireMeasured(source);
  const { text, provenance } =
    subtitleAssetId === undefined ? await heard(run) : await existing(run, String(subtitleAssetId));
  // The content decides, not a file name. A byte order mark and blank space may come first, but
  // WEBVTT must stand as a word of its own.
  const isWebVtt = /^\uFEFF?\s*WEBVTT(?:\s|$)/.test(text);
  const extension = isWebVtt ? '.vtt' : '.srt';
  const file = place(`subtitles${extension}`);
  await writeFile(file, text);
  run.progress('processing', 60);

  const isEditable = subtitleRenderMode === 'editable';
  if (subtitleOutput === 'attachment') {
    // An attachment is the film with existing subtitles drawn in; recognised or editable ones
    // don't fit that. Its single plan is the case that `bindSubtitleItems` accepts without a file
    // beside it.
    if (subtitleAssetId === undefined || isEditable) throw failure('subtitles_required');
    const hidden = { attachOnly: true, metadata: { hidden: true } } as const;
    return [{ ...(await subtitleBurnPlan(run, text, 'video.mp4')), ...hidden, provenance }];
  }
  const video = await (isEditable ? unchangedPicture(run) : subtitleBurnPlan(run, text, 'video.mp4'));
  // The video comes before its file: `bindSubtitleItems` tells them apart by their position.
  return [
    { ...video, provenance },
    {
      kind: 'file',
      mimeType: isWebVtt ? 'text/vtt' : 'application/x-subrip',
      extension,
      output: file,
      suffix: '可编辑字幕',
      prepared: true,
      forceCopy: true,
      metadata: { subtitleDuration: source.duration },
      provenance,
    },
  ];
}

export async function subtitleBurnPlan(
  run: SubtitledRun,
  subtitles: string,
  output: string,
): Promise<MediaTransformPlan> {
  return encoded(run.source, await subtitleFilter(run, subtitles), run.place(output));
}

/** Draws the content of a subtitle file into the picture. Of a file in other letters than UTF-8 ffmpeg leaves out lines. */
export async function subtitleFilter({ source, place }: SubtitledRun, subtitles: string): Promise<string> {
  const { width = 0, height = 0 } = source;
  const file = place('drawn-subtitles.srt');
  // The second argument is how many letters fit on a line. At 1280x720 that is about 1213 / 38.5,
  // or 31 whole letters; an upright 720x1280 has room for about 10. A missing size would make it
  // NaN, so callers need `requireMeasured` first.
  await writeFile(file, withBrokenCaptions(subtitles, (width * LINE) / (height * LETTER)));
  return `subtitles=filename='${filterPath(file)}':original_size=${width}x${height}:force_style='${STYLE}'`;
}

/** Links the file of subtitles to its video, unless they stand in the picture already. */
export function bindSubtitleItems(
  items: readonly AssetImportItem[],
  language: unknown = 'zh',
  mode: unknown = 'editable',
): void {
  // Changes the items in place and returns nothing. Anything but one video followed by one file is
  // refused, apart from the lone attachment.
  const [video, file, ...others] = items;
  if (items.length === 1 && video?.attachOnly) return;
  if (video?.kind !== 'video' || file?.kind !== 'file' || others.length > 0) {
    throw failure('subtitles_incomplete');
  }
  if (mode === 'editable') {
    const { assetId, metadata: { mimeType } = {} } = file;
    const subtitleTrack = {
      assetId,
      ownerVideoId: video.assetId,
      kind: 'file',
      mimeType,
      contentVersion: 1,
      language,
    };
    // The other metadata of the video are carried over; replacing them outright would lose them.
    video.metadata = { ...video.metadata, subtitleTrack };
  }
  // Set in either mode, so the file stays tied to the node of its video even when no track is
  // linked.
  file.sourceNodeId = video.nodeId;
}

export function requireMeasured({ width, height, duration }: SourceMedia): void {
  // A side of 0 counts as missing, as later steps divide by the height. A missing or infinite
  // duration fails, while a duration of 0 passes.
  if (!width || !height || !Number.isFinite(duration)) {
    throw failure('subtitle_film_unreadable');
  }
}

async function existing({ source, readSubtitles }: ActionRun, id: string): Promise<SubtitleText> {
  const { assetId, content, sha256 } = await readSubtitles(id);
  // The checksum goes into the provenance, which records the exact content used even if the
  // subtitle file changes later.
  return {
    text: content,
    provenance: {
      engine: 'canonical-subtitle-file',
      sourceAssetId: source.asset.assetId,
      sourceSubtitleId: assetId,
      subtitleSha256: sha256,
    },
  };
}

async function heard(run: ActionRun): Promise<SubtitleText> {
  const { source, place, transcode, progress } = run;
  // Checked before any work: without a sound stream, extracting the speech would have nothing to
  // read.
  if (!source.streams?.includes('audio')) throw failure('subtitle_film_silent');
  const audio = place('speech.wav');
  await transcode(speechAudioArgs(source.file, audio));
  progress('transcribing', 20);
  const { srt, engine, modelSha256 } = await listen(run, audio);
  // Recognition can end normally after a cancellation, so the signal is looked at once more before
  // the text is used.
  if (run.signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
  return { text: srt, provenance: { engine, sourceAssetId: source.asset.assetId, modelSha256 } };
}

async function listen(run: ActionRun, audio: string): Promise<RecognizedTranscript> {
  const { settings, source, signal, runtimes, tell } = run;
  // An empty language falls back to `zh` too, because of `||`. The `!` on the duration below
  // relies on `requireMeasured` having run in `subtitlePlans`.
  const language = textOf(settings.language) || 'zh';
  const job = { audio, workDir: dirname(audio), language, duration: source.duration!, signal };
  const watched = { ...job, onExecutionTelemetry: tell };
  if (settings.recognizer === undefined) {
    if (!runtimes.subtitleTranscriber) {
      throw failure('subtitle_recogniser_missing');
    }
    return runtimes.subtitleTranscriber.transcribe(watched);
  }
  // A recogniser that was asked for by name is never replaced by the default one: if its runtime
  // is missing, the run fails.
  const { audioTranscriber } = runtimes;
  if (!audioTranscriber) throw new Error('VIDEO_SUBTITLE_RECOGNIZER_UNAVAILABLE');
  const chosen: AudioTranscriptionSettings = { language, recognizer: String(settings.recognizer) };
  const model = await audioTranscriber.modelFor(chosen);
  // Awaited before transcribing although its result isn't used, so that a failure to resolve the
  // runtime for this model ends the run here.
  await audioTranscriber.resolveRuntime(chosen, model);
  return audioTranscriber.transcribe({ ...watched, settings: chosen, model });
}

async function unchangedPicture({ source, place }: ActionRun): Promise<MediaTransformPlan> {
  const extension = extname(source.file).toLowerCase();
  const mimeType = CONTAINERS.get(extension);
  // Other containers are encoded to MP4 with `null`, a filter that leaves the picture as it is.
  // The extension was put in small letters, so `.MP4` counts as known.
  if (!mimeType) return encoded(source, 'null', place('video.mp4'));
  const output = place(`subtitle-preview${extension}`);
  // With this flag the file system shares the blocks if it can, which costs little even for a
  // large film; otherwise an ordinary copy is made.
  await copyFile(source.file, output, constants.COPYFILE_FICLONE);
  return { kind: 'video', mimeType, extension, output, suffix: SUFFIX, prepared: true, forceCopy: true };
}

const encoded = (source: SourceMedia, filter: string, output: string): MediaTransformPlan => ({
  kind: 'video',
  mimeType: 'video/mp4',
  extension: '.mp4',
  output,
  suffix: SUFFIX,
  forceCopy: true,
  ...reencodedVideo(source, filter, output),
});
