// Workflows that speak with a model of this machine: each says in its listing whether exactly that model is there.
import { realpath, stat } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import type {
  WorkflowCatalogEntry,
  WorkflowDetail,
} from '../../../../config/contracts/agents/workflow-catalog.ts';
import type { WorkflowRule } from '../../../../config/contracts/comfy/frozen-manifest.ts';
import { type JsonObject, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import type { AdapterCompatibility } from '../../../../config/contracts/models/adapter-compatibility.ts';
import type { ModelCatalogEntry } from '../../../../config/contracts/models/catalog-entry.ts';
import { inspectQwenTtsModel } from '../../../models/adapters/qwen/model-package.ts';
import type { QwenResources } from '../../../models/adapters/qwen/runtime-configuration.ts';
import { describeModelFile } from '../../../models/catalogue/model-classification.ts';
import type { VoiceCatalogCollaborators } from '../../comfy-runs/voice-catalog.ts';

/**
 * runtimeVerified is false in both forms: the verdict rests on the files and the catalogue, and no
 * model is run for it.
 */
export type AudioModelDependencies =
  | {
      status: 'ready';
      /**
       * One id for each model file of the package, as the catalogue has them.
       */
      modelIds: string[];
      family: string;
      /**
       * All that was read from the package, which can be more than the rule asks for.
       */
      identity: JsonObject;
      variant: string;
      configSha256: string;
      runtimeVerified: false;
    }
  | { status: 'unavailable'; code: string; runtimeVerified: false };

export type DecoratedWorkflow = WorkflowCatalogEntry & {
  audioVoiceCatalog?: object;
  audioModelDependencies?: AudioModelDependencies;
};

type CataloguedModel = ModelCatalogEntry & {
  compatibility?: Partial<Pick<AdapterCompatibility, 'kind' | 'familyId'>>;
};

export interface AudioKnowledge {
  policy: VoiceCatalogCollaborators['frozenPolicy'];
  qwen(): QwenResources;
  /** The voices that a reviewed workflow offers. */
  readVoiceCatalog(workflowId: string): Promise<object>;
  readModels(): Promise<readonly CataloguedModel[]>;
  detail(id: string): Promise<WorkflowDetail>;
}

/** What is wrong with one workflow is told of that one alone. */
export async function decorateAudioWorkflows(
  entries: WorkflowCatalogEntry[],
  knowledge: AudioKnowledge,
): Promise<DecoratedWorkflow[]> {
  // Read when the first workflow needs them and then shared by the rest. A listing without such
  // workflows never reads them, and after a failed read the next workflow tries again.
  let models: readonly CataloguedModel[] | undefined;
  const decorated: DecoratedWorkflow[] = [];
  for (const entry of entries) {
    const rule = knowledge.policy.manifest.workflows[entry.id];
    // Needs all three: a bundled id, a SaveAudio node and a rule with a voice catalogue. Other
    // entries are passed on as the same objects, in their place.
    const isAudio = entry.id.startsWith('bundled:') && entry.nodeTypes.includes('SaveAudio');
    if (!isAudio || !rule?.voiceCatalog) {
      decorated.push(entry);
      continue;
    }
    const audioVoiceCatalog = await knowledge.readVoiceCatalog(entry.id);
    let audioModelDependencies: AudioModelDependencies;
    try {
      // Comes first because it needs no further reading: without usable voices, neither the models
      // nor the graph are fetched.
      requireBinding(objectOf(audioVoiceCatalog), entry);
      models ??= await knowledge.readModels();
      const detail = await knowledge.detail(entry.id);
      const { sourceSha256 } = knowledge.policy.verifyWorkflowSource(detail);
      // The entry comes from a listing and the detail is fetched now. Differing digests mean that
      // the file changed in between, so a verdict wouldn't belong to this entry.
      if (sourceSha256 !== entry.source_sha256) throw new Error('AUDIO_WORKFLOW_SOURCE_CHANGED');
      audioModelDependencies = await inspectAudioDependencies(knowledge.qwen(), detail, rule, models);
    } catch (error) {
      // The errors thrown here carry their code as the message. The message of any other error is
      // passed on in the same way.
      const code = (error as Error).message || 'AUDIO_WORKFLOW_MODEL_UNAVAILABLE';
      audioModelDependencies = { status: 'unavailable', code, runtimeVerified: false };
    }
    decorated.push({ ...entry, audioVoiceCatalog, audioModelDependencies });
  }
  return decorated;
}

/**
 * Returns only when the voices are ready and bound to the very source that the entry shows.
 * Otherwise the catalogue's own code, if it has one, goes before the general one.
 */
function requireBinding({ status, workflowBinding, code }: JsonObject, entry: WorkflowCatalogEntry): void {
  if (status === 'ready' && objectOf(workflowBinding).sourceSha256 === entry.source_sha256) return;
  throw new Error(textOf(code) || 'AUDIO_WORKFLOW_SOURCE_INVALID');
}

export async function inspectAudioDependencies(
  { contract }: QwenResources,
  { graph }: Pick<WorkflowDetail, 'graph'>,
  { modelDependency }: Pick<WorkflowRule, 'modelDependency'>,
  models: readonly CataloguedModel[],
): Promise<AudioModelDependencies> {
  const { family, identity, variantSlot } = modelDependency ?? {};
  const { node_id = '', parameter = '' } = variantSlot ?? {};
  // The rule says where the graph names its model: with node '3' and parameter 'model' this is the
  // value at graph[3].inputs.model.
  const variant = objectOf(objectOf(objectOf(graph)[node_id]).inputs)[parameter];
  // 'local:Ada' gives 'ada'. A slash, a backslash or a second colon gives undefined, so the name
  // is always that of a single folder and never a path.
  const name = /^local:([^/\\:]+)$/.exec(textOf(variant))?.[1]?.toLowerCase();
  if (family !== contract.family || !identity || name === undefined) {
    throw new Error('AUDIO_WORKFLOW_MODEL_DECLARATION_INVALID');
  }
  // A model goes by the name of the folder that directly holds its file, without regard to case:
  // one/Ada/model.safetensors answers to 'ada'.
  const candidates = models.filter(
    ({ filePath, compatibility }) =>
      compatibility?.kind === 'audio' &&
      compatibility.familyId === family &&
      filePath &&
      basename(dirname(filePath)).toLowerCase() === name,
  );
  // Keyed by real paths, so an entry whose path runs through a link is still found by the file it
  // leads to.
  const byFile = new Map<string, CataloguedModel>();
  for (const model of candidates) byFile.set(await realpath(model.filePath), model);
  // A set, since several files of one package share a folder, and that folder is to be inspected
  // and counted once.
  const packages = new Set<string>();
  for (const { filePath } of candidates) packages.add(await realpath(dirname(filePath)));
  const ready: AudioModelDependencies[] = [];
  for (const root of packages) {
    const inspected = inspectQwenTtsModel(contract, root, 'base');
    // Every declared key must match, while further keys of the package don't matter.
    const isMeant = Object.entries(identity).every(([key, value]) => inspected.identity[key] === value);
    // A single package that doesn't fit ends the check, even if another of the same name would
    // fit.
    if (inspected.family !== family || !isMeant) throw new Error('AUDIO_WORKFLOW_MODEL_IDENTITY_MISMATCH');
    const modelIds: string[] = [];
    for (const file of inspected.modelFiles) {
      const model = byFile.get(file);
      // A package counts only when each of its model files is in the catalogue; one unlisted file
      // is enough to refuse it.
      if (!model) throw new Error('AUDIO_WORKFLOW_MODEL_NOT_INDEXED');
      // The catalogue entry is described again with the size and time of now. If its digest comes
      // out differently, the file changed after it was catalogued.
      const { size, mtimeMs } = await stat(model.filePath);
      const current = describeModelFile({ ...model, size, mtimeMs });
      // A model that was moved keeps its id.
      if (current?.integrity.sha256 !== model.integrity.sha256)
        throw new Error('AUDIO_WORKFLOW_MODEL_INDEX_STALE');
      modelIds.push(model.id);
    }
    ready.push({
      status: 'ready',
      modelIds,
      family: inspected.family,
      identity: inspected.identity,
      variant: textOf(variant),
      configSha256: inspected.configSha256,
      runtimeVerified: false,
    });
  }
  // Without candidates there were no packages, so the loop above added nothing.
  if (!ready[0]) throw new Error('AUDIO_WORKFLOW_MODEL_NOT_INDEXED');
  // Two folders of one name in different places both got this far, and the workflow names only the
  // folder, so nothing tells which one is meant.
  if (ready.length > 1) throw new Error('AUDIO_WORKFLOW_MODEL_ALIAS_AMBIGUOUS');
  return ready[0];
}
