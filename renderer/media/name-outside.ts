// What a file is called once it leaves the program. An agent, or whoever made the project, may have called a text like a program or
// like a photo, and a double click would run it.
import { textOf } from '../../config/contracts/json-values.ts';
import {
  isLikeMedium,
  isProgramName,
  isScriptName,
  isShownFetched,
} from '../../config/contracts/values/clicked-names.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { kindByExtension } from './resources/preview-kind.ts';
import { saveFile } from './save-file.ts';

const ENDING = /\.[a-z][^.\s\\/]*$/i;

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
  const isRun = isProgramName(name) || isShownFetched(name) || isScriptName(name);
  // Windows hides the last ending.
  if (isRun && isLikeMedium(name)) return `${name}.txt`;
  if (!isRun && (!ENDING.test(name) || kindByExtension(name))) return name;
  // A card may say anything of its file.
  const models = await getLocalBackend().projectReadModels({ projectId });
  const [ending = isRun ? '.txt' : ''] = ENDING.exec(textOf(models?.assets[assetId]?.artifactPath)) ?? [];
  return name.toLowerCase().endsWith(ending.toLowerCase()) ? name : name + ending;
}
