// Saves finished files together, in one change of the project, or none of them.
import type { AssetImportItem } from '../../../config/contracts/asset-operations.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import type { MediaTransformResult } from '../../../config/contracts/media/media-transform.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import type { MediaTransformPlan } from '../transform/media-action.ts';
import { type FreshWriteContext, writeFresh } from './fresh-write.ts';
import { anchorOf, identityOf, labelOf, outputEntry, playingTime } from './import-items.ts';
import type { ImportingRepository } from './importing-repository.ts';

export interface PreparedMediaBatch extends FreshWriteContext {
  repository: ImportingRepository;
  plans: readonly MediaTransformPlan[];
  mediaProbe: MediaProbeService;
  actionId: string;
  sourceNodeId: string;
  position: unknown;
  stem: string;
  label: string;
  /** The code of the failure when the files could not be saved; the store's own is its reason. */
  unsaved: string;
  /** Throws when what the results were made for has changed. */
  validateSnapshot?(snapshot: ProjectSnapshot): void | Promise<void>;
  /** May link the items to each other. */
  prepareItems?(items: AssetImportItem[]): void | Promise<void>;
}

export async function settlePreparedMediaBatch(batch: PreparedMediaBatch): Promise<MediaTransformResult> {
  const { repository, projectId, plans, actionId, validateSnapshot, unsaved } = batch;
  const items: AssetImportItem[] = [];
  for (const [index, plan] of plans.entries()) items.push(await itemFor(batch, plan, index));
  await batch.prepareItems?.(items);
  const answer = await writeFresh(batch, async (snapshot) => {
    await validateSnapshot?.(snapshot);
    const { revision: expectedRevision } = snapshot;
    // What was checked on one revision may not be saved on another.
    const basis = validateSnapshot
      ? { expectedRevision }
      : { expectedRevision, onAnyRevision: true as const };
    return repository.importAssets(projectId, { items, ...basis, isStep: true });
  });
  if (!answer.ok) {
    throw failure(unsaved, { reason: failureOf(answer) });
  }

  const outputs = await Promise.all(
    plans.map((plan, index) => outputEntry(batch, plan, items[index]!, answer)),
  );
  return { ok: true, backend: 'native-runtime', actionId, ...outputs[0]!, outputs };
}

async function itemFor(
  { actionId, sourceNodeId, position, stem, label, mediaProbe }: PreparedMediaBatch,
  plan: MediaTransformPlan,
  index: number,
): Promise<AssetImportItem> {
  const { kind, output, mimeType, attachOnly, forceCopy } = plan;
  return {
    ...identityOf(stem, index, plan),
    kind,
    sourcePath: output,
    position: anchorOf(position, index),
    label: labelOf(label, plan),
    ...(attachOnly ? { attachOnly } : { sourceNodeId }),
    ...(forceCopy && { forceCopy }),
    metadata: {
      ...plan.metadata,
      mimeType,
      provenance: {
        source: 'local-media-transform',
        actionId,
        outputRole: plan.suffix,
        ...plan.provenance,
      },
      ...(kind === 'video' && (await playingTime(mediaProbe, output))),
    },
  };
}
