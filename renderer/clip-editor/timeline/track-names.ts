/*
 * Makes the labels of tracks and clips. Stock names such as "Audio 2" count as no name and are
 * replaced by translated ones.
 */
import { textOf } from '../../../config/contracts/json-values.ts';
import type { Translate } from '../../i18n/translate.ts';
import type { FilmClip, FilmTrack } from '../film/film.ts';

const KINDS = { video: '视频', audio: '声音', text: '文字' };
const USUAL = ['', 'Video', 'Audio', 'Captions'];

/** As its user calls it; otherwise by its kind and number. */
export function trackName({ id, type, name }: FilmTrack, t: Translate): string {
  const own = textOf(name).trim();
  if (!USUAL.includes(own.replace(/ \d+$/, ''))) return own;
  // Id "v2" gives 2; other ids leave it to the stock name's ending. Without a number, the kind
  // stands alone.
  const [number] = /(?<!\d)\d+$/.exec(/^[vat]\d+$/i.test(id) ? id : own) ?? [];
  return [t(KINDS[type]), number].filter(Boolean).join(' ');
}

export const clipName = (clip: FilmClip, names: ReadonlyMap<unknown, string>): string =>
  'mediaId' in clip ? (names.get(clip.mediaId) ?? clip.id) : textOf(clip.text);
