// Pages that an agent has written, or changed, stand still until their user has them run. A card or a page that the agent has read
// may have told it what to write, and whatever runs can send away what stands in it. So do those in a project of somebody else's:
// they may look like a part of the workspace that asks for a password. And whoever shares the folder of a project may have changed a file there.
import { objectOf } from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { isByAgent, type ProjectAsset } from '../../config/contracts/project-asset.ts';
import { sha256BytesHex } from '../../config/contracts/values/sha256.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { createAgreements } from './agreements.ts';

const RUNS = /<script|\son\w+\s*=|javascript:|(?:https?:)?\/\/[\w-]+\./i;
const agreed = createAgreements('fabrio.running-pages');

/** What was read isn't what its record tells of: nobody has written it here. Old records don't say what they tell of. */
export const isAltered = ({ sha256 }: Partial<ProjectAsset>, read: string): boolean =>
  Boolean(sha256) && sha256?.toLowerCase() !== read;

const digestOf = async (content: Blob) => sha256BytesHex(new Uint8Array(await content.arrayBuffer()));

/** Nor has its user. Where nobody can tell, it counts as such. */
export async function isWrittenByOther(content: Blob, projectId: string, assetId: string): Promise<boolean> {
  const models = await getLocalBackend()
    .projectReadModels({ projectId })
    .catch(() => undefined);
  const asset = objectOf(models?.assets[assetId]);
  return !models || isByAgent(asset) || isAltered(asset, await digestOf(content));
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
  if (!(await isWrittenByOther(content, projectId, assetId))) return undefined;
  const digest = await digestOf(content);
  return mayRun(digest) ? undefined : digest;
}
