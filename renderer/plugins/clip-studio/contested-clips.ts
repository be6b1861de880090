// Who cuts a film while an agent does may change the same clip at the same moment. He says once whose work holds, and goes on.
import { failureOf, finding } from '../../../config/contracts/failure.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { Holder } from '../../../config/contracts/plugins/clip-project/merged-projects.ts';
import { editorTracksOf } from '../../../config/contracts/plugins/clip-project/track-identity.ts';
import { confirmAction } from '../../ui/notices/alerts.ts';

/** `join` is refused without a holder where one is needed. The answer holds for as long as the same edit is being saved. */
export function createAgreement() {
  let holder: Holder | undefined;
  return async (project: JsonObject, join: (holder?: Holder) => JsonObject): Promise<JsonObject> => {
    try {
      return join(holder);
    } catch (error) {
      const { code, values } = failureOf(error);
      if (code !== 'clip_changed_elsewhere') throw error;
      const isUsers = await confirmAction({
        title: '同一个片段有两处更改',
        text: finding('clip_changed_by_both', { name: nameOf(project, values.clipId) }),
        confirmLabel: '保留我的更改',
        cancelLabel: '采用另一处更改',
      });
      holder = isUsers ? 'users' : 'others';
      return join(holder);
    }
  };
}

function nameOf(project: JsonObject, clipId: unknown): string {
  const clips = [
    ...editorTracksOf(project).flatMap(({ clips }) => listOf(clips)),
    ...listOf(project.textClips),
  ];
  const { mediaId, text } = objectOf(clips.find((clip) => objectOf(clip).id === clipId));
  const items = listOf(objectOf(project.mediaLibrary).items).filter(isObject);
  return textOf(text) || textOf(items.find(({ id }) => id === mediaId)?.name) || String(clipId);
}
