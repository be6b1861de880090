// A film may have a file of subtitles of its own, which can be edited apart from it.
import { type RefObject, useEffect, useState } from 'react';
import type { SubtitleCue } from '../../../config/contracts/media/subtitle-codec.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { readProjectAssetBlob } from '../../media/resources/read-project-asset.ts';
import { parseSubtitleDocument, subtitleWebVtt } from '../../media/subtitles/subtitle-document.ts';
import { textIn } from '../../media/text-files/text-in.ts';

export interface SubtitleLink {
  assetId: string;
  /** The film that they belong to. */
  ownerVideoId: string;
  contentVersion: number;
  isAvailable: boolean;
  language: string;
}

export function subtitleLinkOf({ subtitleTrack }: NodeData): SubtitleLink | undefined {
  const { assetId, ownerVideoId = '', contentVersion = 1, available = true, language } = subtitleTrack ?? {};
  if (!assetId) return undefined;
  return { assetId, ownerVideoId, contentVersion, isAvailable: available, language: language || 'zh' };
}

export async function readLinkedCues(projectId: string, { assetId }: SubtitleLink): Promise<SubtitleCue[]> {
  const content = await readProjectAssetBlob({ projectId, assetKey: assetId });
  return parseSubtitleDocument(await textIn(content)).cues;
}

/** The subtitles as a player takes them, or why it has none. */
export function useLinkedSubtitleTrack(
  projectId: string,
  link: SubtitleLink | undefined,
): { url?: string; problem?: string } {
  const [track, setTrack] = useState<{ url?: string; problem?: string }>({});
  const { assetId, contentVersion, isAvailable } = link ?? {};
  // biome-ignore lint/correctness/useExhaustiveDependencies: another version of the file is read anew
  useEffect(() => {
    setTrack({});
    if (!link || !isAvailable) return undefined;
    let url: string | undefined;
    let isOver = false;
    readLinkedCues(projectId, link).then(
      (cues) => {
        if (isOver) return;
        url = URL.createObjectURL(new Blob([subtitleWebVtt(cues)], { type: 'text/vtt' }));
        setTrack({ url });
      },
      () => {
        if (!isOver) setTrack({ problem: '关联字幕无法解析，请检查字幕文件的时间与文字。' });
      },
    );
    return () => {
      isOver = true;
      if (url) URL.revokeObjectURL(url);
    };
  }, [projectId, assetId, contentVersion, isAvailable]);
  if (link && !link.isAvailable) return { problem: '关联字幕文件暂时无法读取，请重新链接字幕。' };
  return link ? track : {};
}

/** Shows these subtitles in place of any that the film brings along. */
export function useSubtitleTrackUrl(
  player: RefObject<HTMLVideoElement | null>,
  url: string | undefined,
  language = 'zh',
): void {
  useEffect(() => {
    const film = player.current;
    if (!film || !url) return undefined;
    const element = document.createElement('track');
    Object.assign(element, { kind: 'subtitles', label: '字幕', srclang: language, default: true, src: url });
    const others = new Map<TextTrack, TextTrackMode>();
    element.addEventListener('load', () => {
      for (const track of film.textTracks) {
        if (track === element.track) continue;
        others.set(track, track.mode);
        track.mode = 'disabled';
      }
      element.track.mode = 'showing';
    });
    film.append(element);
    // Nobody loads a track that is switched off.
    element.track.mode = 'showing';
    return () => {
      element.remove();
      for (const [track, mode] of others) track.mode = mode;
    };
  }, [player, url, language]);
}
