// The files that a project knows.
import { isObject, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { editorMediaItem } from '../../../config/contracts/plugins/clip-project/editor-records.ts';

/**
 * A project without a library gives an empty list.
 */
export const mediaItemsOf = ({ mediaLibrary }: JsonObject): JsonObject[] =>
  listOf(objectOf(mediaLibrary).items).filter(isObject);

export function withMedium(project: JsonObject, medium: JsonObject, frameRate: number): JsonObject {
  const items = mediaItemsOf(project);
  // A known id gives back the same project object, even if the medium differs otherwise, so filmOf
  // still finds its film.
  if (items.some(({ id }) => id === medium.id)) return project;
  const added = editorMediaItem(medium, frameRate);
  return { ...project, mediaLibrary: { ...objectOf(project.mediaLibrary), items: [...items, added] } };
}
