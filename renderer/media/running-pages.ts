// Pages that an agent has written, or changed, stand still until their user has them run. A card or a page that the agent has read
// may have told it what to write, and whatever runs can send away what stands in it. So do those in a project of somebody else's:
// they may look like a part of the workspace that asks for a password. And so do those that were changed in the folder of a project, which
// somebody else may share.
import { objectOf } from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import type { ProjectReadModels } from '../../config/contracts/project-answers.ts';
import { isByAgent, type ProjectAsset } from '../../config/contracts/project-asset.ts';
import { sha256BytesHex } from '../../config/contracts/values/sha256.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { createAgreements } from './agreements.ts';

const RUNS = /<script|\son\w+\s*=|javascript:|(?:https?:)?\/\/[\w-]+\./i;
const agreed = createAgreements('fabrio.running-pages');

/** Whether an agent has written what was read, or nobody here: its record tells of another file. Old records don't say of which. */
export function isWrittenByOther(
  models: ProjectReadModels | undefined,
  assetId: string,
  sha256: string,
): boolean {
  if (!models) return true;
  const asset: Partial<ProjectAsset> = objectOf(models.assets[assetId]);
  return isByAgent(asset) || (Boolean(asset.sha256) && asset.sha256?.toLowerCase() !== sha256);
}

const digestOf = async (content: Blob) => sha256BytesHex(new Uint8Array(await content.arrayBuffer()));

/** The same of a file of a project. */
export async function isForeignFile(content: Blob, projectId: string, assetId: string): Promise<boolean> {
  const models = await getLocalBackend()
    .projectReadModels({ projectId })
    .catch(() => undefined);
  return isWrittenByOther(models, assetId, await digestOf(content));
}

/** Where nobody can tell, it counts as such. */
export const isProjectOfOthers = async (
  projectId: string,
  backend: Pick<LocalBackend, 'projectHoldsWordsOfOthers'> = getLocalBackend(),
): Promise<boolean> => backend.projectHoldsWordsOfOthers({ projectId }).catch(() => true);

/** Whether it is another one once it runs. */
export const isLively = (html: string): boolean => RUNS.test(html);

/** From there come its scripts, where it names them without their address: the same text may run others. */
const withAddress = (text: string, address: string) => (address === '' ? text : `${address}\n${text}`);

/** By its text, and the address by which it goes: with another one the user is asked again. */
export const mayRun = (text: string, address = ''): boolean => agreed.has(withAddress(text, address));
export function letRun(text: string, address = ''): void {
  agreed.add(text);
  if (address !== '') agreed.add(withAddress(text, address));
}

/** What `letRun` wants to hear of a PDF before a press in it may count: it could open an address from anywhere on its pages. */
export async function standingPdf(
  content: Blob,
  projectId: string,
  assetId: string,
): Promise<string | undefined> {
  if (!(await isForeignFile(content, projectId, assetId))) return undefined;
  const digest = await digestOf(content);
  return mayRun(digest) ? undefined : digest;
}
