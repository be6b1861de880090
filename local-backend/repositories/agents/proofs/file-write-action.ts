// An agent writes a file only as one of its actions that is under way: with the very text that the project has of it, over the
// one that it has read, and on the canvas that it has seen.
import { readFileSync } from 'node:fs';
import { storedCanvasHashNow } from '../../../../config/canvas-model/document/authority-hash.ts';
import type { ManagedAssetUpdate } from '../../../../config/contracts/asset-operations.ts';
import {
  isCount,
  isDigest,
  isText,
  type JsonObject,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { holds } from '../../../../config/contracts/schema.ts';
import { REPLACEMENTS, replacedPassages } from '../../../../config/contracts/values/replaced-passages.ts';
import { hashFile } from '../../../files/file-identity.ts';
import { hashText } from '../../../text/canvas-text.ts';
import { readAssetRow } from '../../assets/asset-rows.ts';
import type { StoredSnapshot } from '../../canvases/stored-snapshot.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import { getAgentRun } from '../stored-runs.ts';

const WRITE = 'file.content.write';
const INVALID = 'file_content_action_identity_invalid';

/** Whether the canvas is still the one that the agent saw; fails for what is no such action. */
export function isAgentFileWrite(
  store: ProjectStore,
  { actionId, assetId, action, patch, previousSha256, expectedRevision, fileWriteBasis }: ManagedAssetUpdate,
  { revision, stored }: StoredSnapshot,
): boolean {
  const { action: own } = objectOf(getAgentRun(store, actionId));
  const { actionId: ownId, projectId, pluginId, method, canonicalState, params: sent } = objectOf(own);
  const params = objectOf(sent);
  const isUnderWay =
    action === WRITE &&
    ownId === actionId &&
    projectId === store.projectId &&
    pluginId === 'core-canvas' &&
    method === WRITE &&
    canonicalState === 'dispatched';
  const isSame =
    isUnderWay &&
    params.assetId === assetId &&
    params.expectedSha256 === previousSha256 &&
    hashText(wordsOf(store, assetId, params)) === patch.sha256;
  const basis = objectOf(fileWriteBasis);
  const isOnBasis =
    isCount(basis.revision) && basis.revision <= revision && basis.revision === expectedRevision;
  if (!isSame || !isOnBasis) throw new Error(INVALID);
  return basis.documentHash === storedCanvasHashNow(store.projectId, stored.document);
}

/** What the file shall hold: all of it, or what is there with other passages. */
function wordsOf(store: ProjectStore, assetId: string, { content, replacements }: JsonObject): string {
  if (isText(content)) return content;
  if (!holds(REPLACEMENTS, replacements)) throw new Error(INVALID);
  const { artifactPath } = readAssetRow(store.image.db, assetId) ?? {};
  return replacedPassages(readFileSync(String(artifactPath), 'utf8'), replacements);
}

/** What the project's ledger keeps of it, once the file is still the one that was read. */
export function agentFileWriteFacts(
  { actionId, previousSha256, fileWriteBasis }: ManagedAssetUpdate,
  before: JsonObject,
  after: JsonObject,
  expectedRevision: number,
): JsonObject {
  const previousContentVersion = Number(before.contentVersion ?? 1);
  const { sha256, contentVersion } = after;
  if (before.sha256 !== previousSha256) throw new Error('file_content_changed');
  const isNext =
    isDigest(previousSha256) &&
    hashFile(String(before.artifactPath)).sha256 === previousSha256 &&
    contentVersion === previousContentVersion + 1;
  if (!isNext) throw new Error(INVALID);
  const content = { previousSha256, previousContentVersion, sha256, contentVersion };
  return { actionId, expectedRevision, fileWriteBasis, ...content };
}
