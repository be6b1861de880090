// Every spoken line becomes a sound of the project at once. Its name tells the line and the words, so that it is found again.
import { failureOf } from '../../../config/contracts/failure.ts';
import { isDigest, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { AudioDialogueLine } from '../../../config/contracts/media/dialogue-draft.ts';
import { sha256BytesHex, sha256Hex } from '../../../config/contracts/values/sha256.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import type { DialogueScope, DialogueTake, DialogueTarget } from '../draft/dialogue-take.ts';
import { readPlainWave, setWaveLength } from '../mix/plain-wave.ts';
import { type AttachedFile, attachToDialogue, requireImport } from './attach-file.ts';
import { readProjectAudioTake } from './project-audio.ts';

export interface StoredTakeRequest {
  readonly lineId: string;
  readonly key: string;
  /** Of the finished sound, or of the clip, that has the line's present take. */
  readonly savedAssetId: string | undefined;
}

export type RestoredTake = readonly [lineId: string, take: DialogueTake, savedAssetId: string | undefined];

export interface RestoredTakes {
  readonly entries: readonly RestoredTake[];
  /** Lines whose take is there, but can't be read. */
  readonly missing: readonly string[];
}

export type ProjectAssets = Readonly<Record<string, JsonObject>>;

const LONGEST_LABEL = 100;
const IDENTITY_TAKEN = 'asset_import_identity_exists';
const UNCONFIRMED = '项目尚未确认保存配音片段。';

/** Short enough for the id of an asset, with the digest of the sound behind it. */
const takePrefix = ({ canvasId, nodeId }: DialogueTarget, lineId: string, key: string): string =>
  `dialogue-line_${sha256Hex(JSON.stringify([canvasId, nodeId, lineId, key])).slice(0, 32)}_`;

export const labelOfLine = ({ text }: Pick<AudioDialogueLine, 'text'>): string =>
  text.trim().slice(0, LONGEST_LABEL) || '配音片段';

export async function persistDialogueTake(
  target: DialogueTarget,
  line: AudioDialogueLine,
  take: DialogueTake,
): Promise<DialogueTake> {
  const prefix = takePrefix(target, line.id, take.key);
  // No node names the take before the dialogue is finished: by this it goes along when its canvas moves.
  const record = { label: labelOfLine(line), metadata: { dialogueNodeId: target.nodeId } };
  // The latest take of a line counts: an older one that sounds the same would give way to its repair.
  const isOvertaken = (assets: ProjectAssets, id: string) =>
    Object.entries(assets).some(
      ([other, asset]) =>
        other.startsWith(`asset:${prefix}`) && isThere(asset) && timeOf(asset) > timeOf(assets[id]),
    );
  return { ...take, ...(await storeSound(target, prefix, take.blob, record, isOvertaken)) };
}

/** The digest of the sound is part of its name: the same one is stored once. */
export async function storeSound(
  target: DialogueTarget,
  prefix: string,
  blob: Blob,
  record: Pick<AttachedFile, 'label' | 'metadata'>,
  isOvertaken: (assets: ProjectAssets, assetId: string) => boolean = () => false,
): Promise<{ blob: Blob; sourceAssetId: string }> {
  requireImport(target, '当前环境无法保存配音片段。');
  const sha256 = await sha256BytesHex(new Uint8Array(await blob.arrayBuffer()));
  const id = `${prefix}${sha256}`;
  const sourceAssetId = `asset:${id}`;
  try {
    const placed = await attachToDialogue(target, {
      id,
      content: blob,
      extension: 'wav',
      kind: 'audio',
      ...record,
      forceCopy: true,
    });
    if (placed?.assetId !== sourceAssetId) throw new Error(UNCONFIRMED);
  } catch (error) {
    const { code } = failureOf(error);
    if (code === 'revision_conflict') throw new Error(UNCONFIRMED, { cause: error });
    if (code !== IDENTITY_TAKEN) throw error;
    // The same words often sound the same again.
    const assets = await readProjectAssets(target);
    if (!isUsable(assets[sourceAssetId], sha256) || isOvertaken(assets, sourceAssetId)) {
      // That sound was deleted, or overtaken, and its id stays taken. One more sample of silence changes the id, and nobody
      // hears it.
      return storeSound(target, prefix, await withTail(blob), record, isOvertaken);
    }
  }
  return { blob, sourceAssetId };
}

async function withTail(blob: Blob): Promise<Blob> {
  const bytes = new Uint8Array(await blob.arrayBuffer());
  const longer = new Uint8Array(bytes.length + 2);
  longer.set(bytes);
  if (readPlainWave(bytes)?.channels === 1) setWaveLength(longer);
  return new Blob([longer], { type: blob.type });
}

const isThere = (asset: JsonObject | undefined): asset is JsonObject =>
  asset !== undefined && asset.tombstoned !== true;

const isUsable = (asset: JsonObject | undefined, sha256: string): boolean =>
  isThere(asset) && asset.available !== false && asset.sha256 === sha256;

const timeOf = (asset: JsonObject | undefined): number => Number(asset?.updatedAt ?? 0);

export async function readProjectAssets(scope: DialogueScope): Promise<ProjectAssets> {
  const { projectId } = scope;
  const models = await getLocalBackend(scope).projectReadModels({ projectId });
  return objectOf(models?.assets) as ProjectAssets;
}

function storedTakeIds(target: DialogueTarget, assets: ProjectAssets, lineId: string, key: string): string[] {
  const prefix = `asset:${takePrefix(target, lineId, key)}`;
  return Object.keys(assets).filter(
    (id) =>
      id.startsWith(prefix) &&
      isDigest(id.slice(prefix.length)) &&
      assets[id]!.kind === 'audio' &&
      isThere(assets[id]),
  );
}

export const hasStoredTake = (...of: Parameters<typeof storedTakeIds>): boolean =>
  storedTakeIds(...of).length > 0;

/** Finds what was spoken for these lines before, where it is newer than what they have. */
export async function restorePersistedTakes(
  target: DialogueTarget,
  requests: readonly StoredTakeRequest[],
  given?: ProjectAssets,
): Promise<RestoredTakes> {
  if (requests.length === 0) return { entries: [], missing: [] };
  const assets = given ?? (await readProjectAssets(target));
  const timeOfAsset = (assetId = '') => timeOf(assets[assetId]);
  const missing: string[] = [];
  const entries = await Promise.all(
    requests.map(async ({ lineId, key, savedAssetId }): Promise<RestoredTake[]> => {
      const [newest] = storedTakeIds(target, assets, lineId, key).sort(
        (one, other) => timeOfAsset(other) - timeOfAsset(one),
      );
      if (!newest || (savedAssetId && timeOfAsset(savedAssetId) >= timeOfAsset(newest))) return [];
      try {
        if (assets[newest]!.available === false) throw new Error('asset_unavailable');
        return [[lineId, { ...(await readProjectAudioTake(target, newest)), key }, savedAssetId]];
      } catch {
        missing.push(lineId);
        return [];
      }
    }),
  );
  return { entries: entries.flat(), missing };
}
