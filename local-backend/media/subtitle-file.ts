// The subtitle file that belongs to a video, found by the link in the video's record.
import { readFileSync } from 'node:fs';
import { failure, failureOf } from '../../config/contracts/failure.ts';
import { isObject, textOf } from '../../config/contracts/json-values.ts';
import { parseSRT, type SubtitleCue } from '../../config/contracts/media/subtitle-codec.ts';
import { isPresentAsset, type ProjectAsset } from '../../config/contracts/project-asset.ts';
import { decodedText } from '../../config/contracts/values/decoded-text.ts';
import type { ProjectFileStorage } from '../files/project-file-storage.ts';

export interface ResolvedSubtitleFile {
  assetId: string;
  /** Its path. */
  source: string;
  content: string;
  /** Of the file as it is now. */
  sha256: string;
  contentVersion: number;
  cues: SubtitleCue[];
}

export interface SubtitleFileRequest {
  projectId: string;
  assetId: string;
  repository: { getAsset(projectId: string, assetId: string): Promise<ProjectAsset | null | undefined> };
  storage: Pick<ProjectFileStorage, 'resolveAsset' | 'hashFile' | 'readText'>;
}

/** Nothing for a video without one. */
export function linkedSubtitleAssetId({ subtitleTrack }: ProjectAsset): string | undefined {
  // A missing track and an empty id both end as undefined, so callers have one case to test.
  return (isObject(subtitleTrack) && textOf(subtitleTrack.assetId)) || undefined;
}

/**
 * Goes from the record to the path, then to the text, the hash and the cues. Each step has its own
 * failure code, and an answer has at least one cue.
 */
export async function resolveSubtitleFile({
  projectId,
  assetId,
  repository,
  storage,
}: SubtitleFileRequest): Promise<ResolvedSubtitleFile> {
  const asset = await repository.getAsset(projectId, assetId);
  if (!isPresentAsset(asset) || asset.kind !== 'file') {
    throw failure('subtitle_link_unavailable');
  }
  const source = storage.resolveAsset(projectId, asset.artifactPath ?? '');
  const content = readSubtitles(storage, source);
  // The hash is taken from the file itself, not from the decoded text, so it does not depend on
  // the encoding.
  const { sha256 } = storage.hashFile(source);
  // A record without a hash is accepted as it is. Otherwise a file edited since the record was
  // made is refused.
  if (asset.sha256 && asset.sha256 !== sha256) throw failure('subtitle_link_changed');
  const { success, subtitles: cues } = parseSRT(content);
  if (!success || cues.length === 0) throw failure('subtitle_link_invalid');
  // A record without a version counts as version 1.
  return { assetId, source, content, sha256, contentVersion: asset.contentVersion ?? 1, cues };
}

/** It is only read: its letters are safe, whatever they are written in. */
function readSubtitles(storage: SubtitleFileRequest['storage'], source: string): string {
  try {
    return storage.readText(source);
  } catch (error) {
    // Only an encoding failure leads to the second attempt, which decodes the raw bytes; a missing
    // file, for instance, stays an error.
    if (failureOf(error).code !== 'file_text_encoding_invalid') throw error;
    return decodedText(readFileSync(source));
  }
}
