// However often the output of one task of a cloud service arrives, it becomes one asset and one node. Who delivers it again
// gets the first answer; other bytes for the same task are refused.
import { existsSync } from 'node:fs';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import type { GeneratedOutputContext } from '../../media/settlement/generated-output.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { createProjectFileLock } from '../../repositories/projects/project-lock.ts';

export interface ProviderOutput {
  readonly projectId: string;
  readonly canvasId?: string | undefined;
  /** Of the service. Without it, or without its node, every delivery is one of its own. */
  readonly taskId?: string | undefined;
  readonly taskSourceNodeId?: string | undefined;
  readonly providerId: unknown;
  readonly modelId: unknown;
  readonly kind: string;
  readonly bytes: Uint8Array;
}

/** The identities under which an output must be committed, so that it is found again. */
export interface ProviderTaskReceipt {
  readonly assetId: string;
  readonly nodeId: string;
  readonly canvasId: string;
  readonly provenance: {
    readonly providerTaskReceiptId: string;
    readonly providerTaskSourceNodeId: string;
  };
}

export interface ReplayedOutput {
  ok: true;
  assetId: string;
  nodeId: string;
  outputPath: string;
  revision: number;
  sha256: string;
}

/**
 * What a second delivery is compared with while the first is still running.
 */
interface Settling {
  readonly kind: string;
  readonly payloadHash: string;
  readonly answer: Promise<unknown>;
}

type Repository = Pick<ProjectStoreManager, 'openProject' | 'getAsset'>;

/**
 * A letter or digit first, at most 120 characters in all.
 */
const NODE_ID = /^[a-zA-Z0-9][a-zA-Z0-9_-]{0,119}$/;
const ID_DIGITS = 48;

export function createProviderTaskSettlement(
  repository: Repository,
  storage: GeneratedOutputContext['storage'],
) {
  // Covers deliveries within this process. The file lock in settleOnce covers other processes that
  // work on the same project folder.
  const settling = new Map<string, Settling>();

  // Has three results: undefined when the asset was never stored, the earlier answer when it is
  // stored and intact, and an error when it differs or its file or node is gone.
  async function replayed(
    { projectId, kind }: ProviderOutput,
    { assetId, canvasId, provenance }: ProviderTaskReceipt,
    payloadHash: string,
  ): Promise<ReplayedOutput | undefined> {
    const { document, revision } = await repository.openProject(projectId, { canvasId });
    const asset = await repository.getAsset(projectId, assetId);
    if (!asset) return undefined;
    const isSame =
      objectOf(asset.provenance).providerTaskReceiptId === provenance.providerTaskReceiptId &&
      asset.kind === kind &&
      asset.sha256 === payloadHash;
    if (!isSame) throw failure('PROVIDER_TASK_OUTPUT_IDENTITY_CHANGED');
    // Searched by asset, not by the receipt's node id, so the answer names the node that really
    // holds it.
    const holder = document.nodes.find(holds(assetId));
    const outputPath = textOf(asset.artifactPath);
    // The order matters for cost: the file is hashed only after the record, the node and the
    // file's existence have been confirmed.
    const isThere =
      asset.available !== false &&
      !asset.tombstoned &&
      holder &&
      existsSync(outputPath) &&
      (await hashInBlocks(outputPath)).sha256 === payloadHash;
    if (!isThere) throw failure('PROVIDER_TASK_OUTPUT_UNAVAILABLE');
    return { ok: true, assetId, nodeId: holder.id, outputPath, revision, sha256: payloadHash };
  }

  async function settleOnce<Answer>(
    output: ProviderOutput,
    receipt: ProviderTaskReceipt,
    payloadHash: string,
    settle: (receipt: ProviderTaskReceipt) => Promise<Answer>,
  ): Promise<Answer | ReplayedOutput> {
    const lock = createProjectFileLock(storage.roots(output.projectId).project);
    const release = await lock.acquire([`provider-task:${receipt.provenance.providerTaskReceiptId}`]);
    try {
      // Asked again under the lock, since another process may have stored the output while this
      // one waited for it.
      const before = await replayed(output, receipt, payloadHash);
      if (before) return before;
      try {
        // The await is needed: without it a rejection would pass by the catch, and the lock would
        // be released while the settlement is still running.
        return await settle(receipt);
      } catch (error) {
        // Another process may have been first, or the failure came after the write.
        const after = await replayed(output, receipt, payloadHash);
        // If the output turns out to be stored, the failure is dropped and the stored output
        // answered. If there is none, the first error is thrown.
        if (after) return after;
        throw error;
      }
    } finally {
      release();
    }
  }

  return async function settleProviderTask<Answer>(
    output: ProviderOutput,
    settle: (receipt?: ProviderTaskReceipt) => Promise<Answer>,
  ): Promise<Answer | ReplayedOutput> {
    const { projectId, taskId, taskSourceNodeId, providerId, modelId, kind, bytes } = output;
    // Without an identity nothing can be found again, so settle runs without receipt, lock or
    // lookup.
    if (!taskId || !taskSourceNodeId) return settle();
    if (!NODE_ID.test(taskSourceNodeId) || typeof providerId !== 'string' || typeof modelId !== 'string') {
      throw failure('PROVIDER_TASK_IDENTITY_INVALID');
    }
    const { document } = await repository.openProject(projectId, { canvasId: output.canvasId });
    // The document's own canvas id goes first, so that a delivery that names no canvas gets the
    // same receipt as one that names it.
    const canvasId = textOf(document.canonicalCanvasId) || output.canvasId || projectId;
    // These values and their order make up the receipt id. Changing either gives known tasks new
    // ids, and their stored outputs wouldn't be found any more. JSON keeps the borders: 'ab', 'c'
    // and 'a', 'bc' give different texts.
    const identity = [projectId, canvasId, taskSourceNodeId, providerId, modelId, taskId];
    const receiptId = sha256(JSON.stringify(identity));
    const payloadHash = sha256(bytes);
    // No await may come between this lookup and the set below, or two deliveries could both find
    // nothing and settle twice.
    const running = settling.get(receiptId);
    if (running) {
      // The kind isn't part of the receipt id, so it is compared apart from the bytes.
      if (running.payloadHash !== payloadHash || running.kind !== kind) {
        throw failure('PROVIDER_TASK_OUTPUT_IDENTITY_CHANGED');
      }
      return running.answer as Promise<Answer>;
    }
    const digits = receiptId.slice(0, ID_DIGITS);
    const receipt: ProviderTaskReceipt = {
      assetId: `asset:provider_task_${digits}`,
      nodeId: `provider_${kind}_${digits}`,
      canvasId,
      provenance: { providerTaskReceiptId: receiptId, providerTaskSourceNodeId: taskSourceNodeId },
    };
    // The entry goes away after a failure too, so that a later delivery can try again. The removal
    // runs asynchronously and therefore after the set on the next line.
    const answer = settleOnce(output, receipt, payloadHash, settle).finally(() => settling.delete(receiptId));
    settling.set(receiptId, { kind, payloadHash, answer });
    return answer;
  };
}

/**
 * The asset named in the node's data goes before the one on the node itself, which counts only if
 * the data names none.
 */
const holds =
  (assetId: string) =>
  ({ data, assetId: own }: CanvasNode): boolean =>
    (data?.assetId || own) === assetId;
