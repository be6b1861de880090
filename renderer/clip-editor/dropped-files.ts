// Files that are dropped in or chosen: they play here at once, and the workspace puts them on the canvas meanwhile.
import { type DragEvent, useMemo } from 'react';
import type { JsonObject } from '../../config/contracts/json-values.ts';
import { randomUUID } from '../../config/contracts/values/random-uuid.ts';
import type { Place } from './commands.ts';
import { withMedium } from './film/media-items.ts';
import type { Studio } from './studio.ts';
import { placeUnder } from './timeline/place-under.ts';

/** `put` lays it into the film, and answers its end. */
async function addFile<End>(
  { editor, media, addFile: tell }: Studio,
  file: File,
  put: (id: string, listed: (project: JsonObject) => JsonObject) => End,
): Promise<End> {
  const id = `media_${randomUUID()}`;
  // If this rejects, neither the film nor `tell` has heard of the file yet, and both callers turn
  // the error into a notice.
  const medium = await media.add(id, file.name, file);
  const { kind: type, name } = medium;
  // A duration that is endless or unknown (Infinity or NaN) is listed as 0.
  const duration = Number.isFinite(medium.duration) ? medium.duration : 0;
  const end = put(id, (project) => withMedium(project, { id, name, type, duration }, editor.frameRate()));
  tell(id, name, type, file);
  return end;
}

/** Sounds lie under the pictures that come with them. */
const isSound = ({ type }: File) => type.startsWith('audio/');

export async function addFiles(studio: Studio, given: Iterable<File>, place: Place = {}): Promise<void> {
  if (studio.editor.view.getState().isReadOnly) return;
  const ends = { pictures: place.at, sounds: place.at };
  // The sort is stable and false counts as 0, so pictures come first and each group keeps its
  // order: a.mp3, b.mp4, c.mp3 become b, a, c.
  const files = [...given].toSorted((one, other) => Number(isSound(one)) - Number(isSound(other)));
  // One after the other, since a file starts where the last one of its kind that was taken has
  // ended.
  for (const file of files) {
    const kind = isSound(file) ? 'sounds' : 'pictures';
    const at = ends[kind];
    try {
      const there = { ...place, ...(at !== undefined && { at }) };
      ends[kind] = await addFile(studio, file, (id, listed) => studio.commands.add(id, there, listed));
    } catch (error) {
      // The end stays as it was, so the next file of that kind gets the place this one would have
      // had.
      refuse(studio, file, error);
    }
  }
}

/** In the place of a clip. */
export const replaceByFile = (studio: Studio, clipId: string, file: File): Promise<void> =>
  addFile(studio, file, (id, listed) => studio.commands.replace(clipId, id, listed)).catch((error) =>
    refuse(studio, file, error),
  );

function refuse({ notice }: Studio, { name }: File, error: unknown): void {
  console.warn(`[clip-editor] ${name} can't be taken`, error);
  notice.setState({ text: '这个文件不能在这里播放，没有加入。先放到画布上，再从那里加入。' }, true);
}

export function useDroppedFiles(studio: Studio) {
  return useMemo(
    () => ({
      onDragOver(event: DragEvent) {
        // A browser allows a drop only where dragover is cancelled; drags without files are left
        // alone.
        if (event.dataTransfer.types.includes('Files')) event.preventDefault();
      },
      onDrop(event: DragEvent) {
        event.preventDefault();
        const place = placeUnder(studio, { x: event.clientX, y: event.clientY });
        // Not awaited, but `addFiles` copies the list before its first await, which matters
        // because the browser empties it once the event is over.
        void addFiles(studio, event.dataTransfer.files, place);
      },
    }),
    [studio],
  );
}
