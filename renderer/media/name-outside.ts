// What a file is called once it leaves the program. An agent, or whoever made the project, may have called a text like a program or
// like a photo, and a double click would run it.
import { textOf } from '../../config/contracts/json-values.ts';
import { isClicked, nameByFile, READ } from '../../config/contracts/values/clicked-names.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { kindByExtension } from './resources/preview-kind.ts';
import { isProjectOfOthers } from './running-pages.ts';
import { saveFile } from './save-file.ts';

/** The user takes a file of the project out of the program. */
export async function saveStoredFile(
  content: Blob,
  name: string,
  projectId: string,
  assetId: string,
): Promise<void> {
  saveFile(content, await nameOutside(name, projectId, assetId));
}

/**
 * Where the name says something else than the file that is kept, and nothing that is merely shown, the ending of that file comes behind
 * it: a program stays one only where its user has brought it as one.
 */
export async function nameOutside(name: string, projectId: string, assetId: string): Promise<string> {
  if (!isClicked(name) && kindByExtension(name)) return name;
  // A card may say anything of its file.
  const models = await getLocalBackend().projectReadModels({ projectId });
  const named = nameByFile(name, textOf(models?.assets[assetId]?.artifactPath));
  // Whoever has made the project has put the file there as well.
  return isClicked(named) && (await isProjectOfOthers(projectId)) ? named + READ : named;
}
