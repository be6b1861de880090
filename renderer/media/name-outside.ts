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

const ENDING = /\.[a-z][a-z0-9]{0,7}$/i;

/** Behind the name of a program comes the ending of the file that is kept, unless its user has brought it as one. */
export async function nameOutside(name: string, projectId: string, assetId: string): Promise<string> {
  const isProgram = isProgramName(name) || isShownFetched(name);
  // Windows hides the last ending.
  if (isLikeMedium(name) && (isProgram || isScriptName(name))) return `${name}.txt`;
  if (!isProgram) return name;
  // A card may say anything of its file.
  const models = await getLocalBackend().projectReadModels({ projectId });
  const [ending = '.txt'] = ENDING.exec(textOf(models?.assets[assetId]?.artifactPath)) ?? [];
  return name.toLowerCase().endsWith(ending.toLowerCase()) ? name : name + ending;
}
