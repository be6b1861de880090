// What is dropped in: files, which play here at once while the workspace puts them on the canvas, and media of the canvas.
import { type DragEvent, useMemo } from 'react';
import { CLIP_MEDIUM_TYPE } from '../../config/contracts/plugins/clip-editor-messages.ts';
import type { TimelineMediaEntry } from '../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { randomUUID } from '../../config/contracts/values/random-uuid.ts';
import type { Place } from './commands.ts';
import { lengthOf } from './film/film.ts';
import { withMedium } from './film/media-items.ts';
import { onFrame } from './film/placing.ts';
import type { Studio } from './studio.ts';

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

/** On the track under the pointer and at its time; elsewhere behind the film. */
function placeOf({ editor, scale }: Studio, event: DragEvent): Place {
  const lane = (event.target as Element).closest<HTMLElement>('[data-track]');
  if (!lane) return { at: lengthOf(editor.view.getState().film) };
  const at = (event.clientX - lane.getBoundingClientRect().left) / scale.getState().value;
  return { at: onFrame(at, editor.frameRate()), trackId: lane.dataset.track! };
}

/** Its file comes from the workspace. */
async function addMedium({ media, commands }: Studio, carried: string, place: Place): Promise<void> {
  const medium = JSON.parse(carried) as TimelineMediaEntry;
  await media.arrived(medium.id);
  commands.insert(medium, place);
}

export function useDroppedFiles(studio: Studio) {
  return useMemo(
    () => ({
      onDragOver(event: DragEvent) {
        const { types } = event.dataTransfer;
        if (types.includes('Files') || types.includes(CLIP_MEDIUM_TYPE)) event.preventDefault();
      },
      async onDrop(event: DragEvent) {
        event.preventDefault();
        if (studio.editor.view.getState().isReadOnly) return;
        const { at, trackId } = placeOf(studio, event);
        const carried = event.dataTransfer.getData(CLIP_MEDIUM_TYPE);
        if (carried) return addMedium(studio, carried, { at, ...(trackId && { trackId }) });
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
