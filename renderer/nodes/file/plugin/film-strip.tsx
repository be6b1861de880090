/*
 * Shows the first few pictures of a clip project with its number of clips and its length.
 * clipEditorState reads the project from the node, and filmIn turns it into thumbnails, a count
 * and seconds. hasFilm tells a caller beforehand whether there is any length to show. Both go
 * through workingCopy, so they measure the same timeline.
 */
import { useMemo } from 'react';
import { clipEditorState } from '../../../../config/canvas-model/story/clip-editor-state.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import {
  allClips,
  durationOf,
  workingCopy,
} from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { clock } from '../../../canvas-view/assets/asset-facts.ts';
import { AssetRowThumbnail } from '../../../canvas-view/assets/asset-row-thumbnail.tsx';
import { useTranslate } from '../../../i18n/language.tsx';

/**
 * A limit on the thumbnails only; the count and the length still cover the whole film.
 */
const MOST_PICTURES = 4;

/** How a film begins, and how long it is. */
export function FilmStrip({ node, projectId }: { node: CanvasNode; projectId: string }) {
  const t = useTranslate();
  const state = clipEditorState(node);
  // Worked out again only when the state is a different object, as sorting and looking up clips on
  // each render would be wasted.
  const { pictures, count, seconds } = useMemo(() => filmIn(state ?? {}), [state]);
  return (
    <>
      <span className="film-strip" aria-hidden="true">
        {pictures.map(({ id, assetId, kind }) => (
          <AssetRowThumbnail key={id} row={{ assetId, kind }} projectId={projectId} />
        ))}
      </span>
      <strong>{t('{count} 个片段 · {time}', { count, time: clock(seconds) })}</strong>
    </>
  );
}

/**
 * A node without a state is measured as an empty project. Clips alone don't make a film: the
 * duration has to be above zero.
 */
export const hasFilm = (node: CanvasNode): boolean =>
  durationOf(workingCopy(clipEditorState(node) ?? {})) > 0;

function filmIn(state: Parameters<typeof workingCopy>[0]) {
  const timeline = workingCopy(state);
  // Clips whose key starts with "t" are left out of the count, though the duration is taken from
  // the whole timeline.
  const clips = allClips(timeline).filter(({ key }) => !key.startsWith('t'));
  const media = new Map(timeline.mediaLibrary.map((each) => [each.id, each]));
  // Start times go through Number, so "9" comes before "10".
  const pictures = clips
    .filter(({ key }) => key.startsWith('v'))
    .toSorted((one, other) => Number(one.clip.startTime) - Number(other.clip.startTime))
    .flatMap(({ clip }) => {
      // A clip whose media is gone or has no asset gives no picture but is still counted. The cut
      // to four comes after this, so such a clip takes no thumbnail's place.
      const { assetId, type } = media.get(clip.mediaId) ?? {};
      if (typeof assetId !== 'string') return [];
      return [
        { id: String(clip.id), assetId, kind: type === 'image' ? ('image' as const) : ('video' as const) },
      ];
    });
  return { pictures: pictures.slice(0, MOST_PICTURES), count: clips.length, seconds: durationOf(timeline) };
}
