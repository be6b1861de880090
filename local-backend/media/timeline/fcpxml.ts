// The timeline as FCPXML 1.10: clips and titles in one storyline, media where they lie.
import { captionText } from '../../../config/contracts/media/clip-caption-presentation.ts';
import type { DocumentPlan } from './export-plan.ts';
import { AUDIO_TRACK, assetIdOf, type NormalizedClipTimeline, pathOfAsset } from './export-timeline.ts';
import { byStart, byText, documentPlan, interchangeOf } from './interchange.ts';
import { element, fileUrl, xml, xmlDocument } from './xml-text.ts';

/**
 * Goes into the resources as the effect that each title refers to by id, so the id here and the
 * ref of the titles have to stay the same.
 */
const TITLE = {
  id: 'rTitle',
  name: 'Basic Title',
  uid: '.../Titles.localized/Bumper:Opener.localized/Basic Title.localized/Basic Title.moti',
};
const STYLE = { font: 'Arial', fontSize: 56, fontColor: '1 1 1 1', alignment: 'center' };

/**
 * Throws clip_asset_missing if a listed asset has no path. The resources are built from the same
 * assets map that gives the ids, so the clips' refs lead to elements that exist.
 */
export function buildFcpxml(
  timeline: NormalizedClipTimeline,
  assetPaths: ReadonlyMap<string, string>,
): DocumentPlan {
  const listed = interchangeOf(timeline);
  const { name, rate, media, captions, assets, frames, framesOf } = listed;
  // Times are whole frames over the rate, which keeps them exact: 1.5 seconds at a rate of 25 is
  // 37.5 frames, rounded to 38, and is written as 38/25s.
  const time = (count: number) => `${count}/${rate}s`;
  // Counting starts at r2 because r1 is the format. The first asset gets r2, the second r3.
  const ids = new Map([...assets.keys()].map((assetId, index) => [assetId, `r${index + 2}`]));
  const format = { id: 'r1', name: 'QuillionFormat', frameDuration: time(1), width: 1920, height: 1080 };

  const resources = [...assets].map(([assetId, file]) => {
    const src = fileUrl(pathOfAsset(assetPaths, assetId));
    // An image has no sound and an audio file no picture; any other type is declared to have both.
    const [hasVideo, hasAudio] = [Number(file.type !== 'audio'), Number(file.type !== 'image')];
    const facts = { name: String(file.name ?? ''), start: '0s', duration: time(framesOf(file)) };
    return element(
      'asset',
      { id: ids.get(assetId), ...facts, hasVideo, hasAudio },
      element('media-rep', { kind: 'original-media', src }),
    );
  });
  // Clips that start together are ordered by track, so the output doesn't depend on the order in
  // which they were stored.
  const clips = media
    .toSorted((one, other) => byStart(one, other) || byText(one.track, other.track))
    .map((item) =>
      element('asset-clip', {
        name: String(item.title ?? ''),
        ref: ids.get(assetIdOf(item)),
        offset: time(frames(item.startTime)),
        start: time(frames(item.cropStart)),
        duration: time(frames(item.duration)),
        lane: AUDIO_TRACK.test(item.track) ? -1 : undefined,
      }),
    );
  const titles = captions.map((item, index) => {
    const text = captionText(item);
    const times = { offset: time(frames(item.startTime)), duration: time(frames(item.duration)) };
    // The first title brings the style that all of them name.
    const style = index === 0 ? [element('text-style-def', { id: 'ts1' }, element('text-style', STYLE))] : [];
    // The text has to come before the style definition, the order of children that the format asks
    // of a title.
    return element(
      'title',
      { ref: TITLE.id, name: text, ...times },
      element('text', {}, element('text-style', { ref: 'ts1' }, xml(text))),
      ...style,
    );
  });
  const sequence = {
    format: 'r1',
    duration: time(frames(timeline.duration)),
    tcStart: '0s',
    tcFormat: 'NDF',
  };
  // Titles follow after all clips, whatever their times; their place in time comes from offset
  // alone.
  const spine = element('spine', {}, ...clips, ...titles);
  const project = element('project', { name }, element('sequence', sequence, spine));
  const content = element(
    'fcpxml',
    { version: '1.10' },
    element('resources', {}, element('format', format), element('effect', TITLE), ...resources),
    element('library', {}, element('event', { name }, project)),
  );
  return documentPlan(xmlDocument('fcpxml', content), listed, timeline);
}
