// Files that are dropped in or chosen: they play here at once, and the workspace puts them on the canvas meanwhile.
import { type DragEvent, useMemo } from 'react';
import { randomUUID } from '../../config/contracts/values/random-uuid.ts';
import type { Place } from './commands.ts';
import { withMedium } from './film/media-items.ts';
import type { Studio } from './studio.ts';
import { placeUnder } from './timeline/place-under.ts';

async function addFile(studio: Studio, file: File, place: Place): Promise<number | undefined> {
  const { editor, media, commands, addFile: tell } = studio;
  const id = `media_${randomUUID()}`;
  const medium = await media.add(id, file.name, file);
  const { kind: type, name } = medium;
  const duration = Number.isFinite(medium.duration) ? medium.duration : 0;
  const end = commands.add(id, place, (project) =>
    withMedium(project, { id, name, type, duration }, editor.frameRate()),
  );
  tell(id, name, type, file);
  return end;
}

/** Sounds lie under the pictures that come with them. */
const isSound = ({ type }: File) => type.startsWith('audio/');

export async function addFiles(studio: Studio, given: Iterable<File>, place: Place = {}): Promise<void> {
  if (studio.editor.view.getState().isReadOnly) return;
  const ends = { pictures: place.at, sounds: place.at };
  const files = [...given].toSorted((one, other) => Number(isSound(one)) - Number(isSound(other)));
  for (const file of files) {
    const kind = isSound(file) ? 'sounds' : 'pictures';
    const at = ends[kind];
    try {
      ends[kind] = await addFile(studio, file, { ...place, ...(at !== undefined && { at }) });
    } catch (error) {
      console.warn(`[clip-editor] ${file.name} can't be taken`, error);
      studio.notice.setState({ text: '这个文件不能播放，没有加入。' }, true);
    }
  }
}

export function useDroppedFiles(studio: Studio) {
  return useMemo(
    () => ({
      onDragOver(event: DragEvent) {
        if (event.dataTransfer.types.includes('Files')) event.preventDefault();
      },
      onDrop(event: DragEvent) {
        event.preventDefault();
        const place = placeUnder(studio, { x: event.clientX, y: event.clientY });
        void addFiles(studio, event.dataTransfer.files, place);
      },
    }),
    [studio],
  );
}
