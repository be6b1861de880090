// What a film is called that is made of a timeline.
import { isNonBlank, isObject, type JsonObject, listOf, objectOf, textOf } from '../../json-values.ts';
import { nextFreeName } from '../../values/free-name.ts';
import { writtenLanguage } from '../../values/written-language.ts';
import { shownVersions } from './caption-versions.ts';
import { defaultClipState } from './clip-timeline.ts';

/** That of its file, which tells it from those that were made before. */
export function filmFileName(
  timeline: JsonObject,
  extension: string,
  titles: readonly unknown[],
  place?: string,
): string {
  const taken = titles.map((title) => textOf(title)).filter((title) => title.endsWith(extension));
  const names = taken.map((title) => title.slice(0, title.length - extension.length));
  return nextFreeName(filmName(timeline, place), names) + extension;
}

/**
 * As its user has called it, if he has, or else as the one film or recording that it is cut of, or the place where it is made.
 * One with subtitles in several languages says which it shows.
 */
export function filmName(timeline: JsonObject, place = '成片'): string {
  const { title } = timeline;
  const name =
    isNonBlank(title) && title !== defaultClipState().title
      ? title.trim()
      : (nameOfSource(timeline) ?? place);
  const version = versionOf(timeline);
  return version ? `${name} (${version})` : name;
}

function nameOfSource({ tracks }: JsonObject): string | undefined {
  const clips = Object.entries(objectOf(tracks)).flatMap(([key, list]) =>
    /^[va]\d+$/i.test(key) ? listOf(list) : [],
  );
  const [name, ...others] = new Set(clips.map((clip) => textOf(objectOf(clip).title).trim()));
  return others.length === 0 ? name?.replace(/(?<=.)\.\w{2,5}$/, '') || undefined : undefined;
}

function versionOf({ tracks, trackStates }: JsonObject): string | undefined {
  const texts = Object.entries(objectOf(tracks))
    .filter(([key]) => /^t\d+$/i.test(key))
    .map(([key, clips]) => {
      const captions = listOf(clips).filter(isObject);
      const isHidden = objectOf(objectOf(trackStates)[key]).hidden === true;
      return { key, isHidden, captions, starts: captions.map(({ startTime }) => startTime) };
    });
  const [version] = shownVersions(texts);
  if (!version) return undefined;
  const { shown } = version;
  const language = writtenLanguage(shown.captions.map(({ subtitle }) => textOf(subtitle)).join('\n'));
  // Its own name for itself, which its readers know.
  return language ? new Intl.DisplayNames([language], { type: 'language' }).of(language) : shown.key.slice(1);
}
