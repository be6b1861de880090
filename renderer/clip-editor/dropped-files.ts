// Files that are dropped in: they play here at once, and the workspace puts them on the canvas meanwhile.
import { type DragEvent, useMemo } from 'react';
import { randomUUID } from '../../config/contracts/values/random-uuid.ts';
import type { Place } from './commands.ts';
import { withMedium } from './film/media-items.ts';
import type { Studio } from './studio.ts';
import { placeUnder } from './timeline/place-under.ts';

async function addFile(studio: Studio, file: File, place: Place): Promise<number> {
  const { editor, media, commands, addFile: tell } = studio;
  const id = `media_${randomUUID()}`;
  const medium = await media.add(id, file.name, file);
  const { kind: type, name } = medium;
  const duration = Number.isFinite(medium.duration) ? medium.duration : 0;
  commands.add(id, place.at, place.trackId, (project) =>
    withMedium(project, { id, name, type, duration }, editor.frameRate()),
  );
  tell(id, name, type, file);
  return duration;
}

export function useDroppedFiles(studio: Studio) {
  return useMemo(
    () => ({
      onDragOver(event: DragEvent) {
        if (event.dataTransfer.types.includes('Files')) event.preventDefault();
      },
      async onDrop(event: DragEvent) {
        event.preventDefault();
        if (studio.editor.view.getState().isReadOnly) return;
        const { at, trackId } = placeUnder(studio, event.target as Element, event.clientX);
        let next = at;
        for (const file of event.dataTransfer.files) {
          try {
            next += await addFile(studio, file, { at: next, ...(trackId && { trackId }) });
          } catch (error) {
            console.warn(`[clip-editor] ${file.name} can't be taken`, error);
            studio.notice.setState({ text: '这个文件不能播放，没有加入。' }, true);
          }
        }
      },
    }),
    [studio],
  );
}
