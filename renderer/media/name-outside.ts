// What a file is called once it leaves the program. An agent, or whoever made the project, may have called a text like a program or
// like a photo, and a double click would run it. A page runs by any name that a browser opens.
import { textOf } from '../../config/contracts/json-values.ts';
import { isClicked, nameByFile, READ } from '../../config/contracts/values/clicked-names.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { confirmAction } from '../ui/notices/alerts.ts';
import { mediaFileName } from './media-file-name.ts';
import { kindByExtension } from './resources/preview-kind.ts';
import { readWrittenAssetBlob } from './resources/read-project-asset.ts';
import { isForeignFile, isLively, isProjectOfOthers, letRun, mayRun } from './running-pages.ts';
import { saveFile } from './save-file.ts';

/** The user takes a file of the project out of the program. */
export async function saveStoredFile(
  content: Blob,
  name: string,
  projectId: string,
  assetId: string,
): Promise<void> {
  const named = await nameOutside(name, projectId, assetId);
  if (await mayLeave(content, named, projectId, assetId)) saveFile(content, named);
}

/** Browsers open these. */
const isPage = (name: string): boolean => /\.(?:[sx]?html?|xht|svg|xml|mht(?:ml)?)[. ]*$/i.test(name);

/**
 * A page that stands still in here would run outside, and could tell others what an agent has written into it. Its user is asked, unless
 * he has had it run already.
 */
export async function mayLeave(
  content: Blob,
  name: string,
  projectId: string,
  assetId: string,
): Promise<boolean> {
  if (!isPage(mediaFileName(name, content.type)) || !(await isForeignFile(content, projectId, assetId)))
    return true;
  const text = await content.text();
  if (!isLively(text) || mayRun(text)) return true;
  const isAgreed = await confirmAction({
    title: '让网页联网？',
    text: '网页来自 Agent 或他人。在浏览器中打开后，它会联网，可能把其中的内容告诉别人。',
    confirmLabel: '继续',
  });
  if (isAgreed) letRun(text);
  return isAgreed;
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

/** Where it lies, a double click opens it as well. */
export async function mayBeShownOutside(projectId: string, assetId: string): Promise<boolean> {
  const models = await getLocalBackend().projectReadModels({ projectId });
  const path = textOf(models?.assets[assetId]?.artifactPath);
  if (!isPage(path)) return true;
  return mayLeave(await readWrittenAssetBlob({ projectId, assetKey: assetId }), path, projectId, assetId);
}
