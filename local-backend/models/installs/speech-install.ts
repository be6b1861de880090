// Installs a speech model with everything that it needs to speak: its runtime, its weight, and the adapter that binds them.
import { lstat, mkdir, realpath } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { equalJson, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import {
  ADAPTER_MANIFEST_SCHEMA,
  type AdapterManifest,
} from '../../../config/contracts/models/adapter-manifest.ts';
import { packageFolder } from '../../../config/contracts/models/source-names.ts';
import { isSamePath } from '../../files/contained-path.ts';
import { errorCode } from '../../files/error-code.ts';
import { realPathOf } from '../../files/path-facts.ts';
import type { ReviewedModelRecipe, SpeechRecipe } from '../../inference/reviewed-recipes.ts';
import { createProjectFileLock } from '../../repositories/projects/project-lock.ts';
import type { AdapterFolders } from '../adapters/adapter-resources.ts';
import {
  packagedSpeechWorker,
  readSpeechDeclarations,
  upgradeReviewedSpeechManifest,
} from '../adapters/reviewed-speech.ts';
import type { ModelCatalogRepository } from '../catalogue/model-catalog-repository.ts';
import type { ModelAdapterService } from '../service/model-adapter-service.ts';
import { modelHostOrigin } from '../sources/model-host.ts';
import type { DownloadFile } from '../sources/pinned-download.ts';
import { realPathWithin } from './real-containment.ts';
import { deploySpeechRuntime, type SpeechRuntime } from './speech-runtime.ts';

/**
 * What an installation borrows from the application: the download, the index of models and the
 * adapters. Pick names the few methods used, so a test can stand in with small objects.
 */
export interface SpeechInstallTools {
  readonly download: DownloadFile;
  readonly repository: Pick<ModelCatalogRepository, 'scan'>;
  readonly adapters: Pick<ModelAdapterService, 'catalog' | 'inspect' | 'preflight' | 'register'>;
  readonly folders: AdapterFolders;
}

/**
 * Places a model by repository and revision below a root. The search for a present weight and the
 * installation both use it, so they look in the same place.
 */
const folderOf = (root: string, { repoId, revision }: Pick<ReviewedModelRecipe, 'repoId' | 'revision'>) =>
  join(root, ...packageFolder(repoId, revision));

/** The folder of models that holds the weight already, else the one that new models go to. */
export async function reviewedModelRoot(
  recipe: Pick<ReviewedModelRecipe, 'repoId' | 'revision' | 'filename'>,
  roots: readonly string[],
  fallback: string,
): Promise<string> {
  // The fallback comes first, and the Set drops a root named twice while keeping the order. With
  // fallback A and roots B, A, the search goes A, then B.
  for (const root of new Set([fallback, ...roots])) {
    try {
      const real = await realpath(root);
      const weight = join(folderOf(real, recipe), recipe.filename);
      // lstat doesn't follow links, so a link or a folder in the weight's place ends the search
      // with a failure instead of passing for the weight.
      if (!(await lstat(weight)).isFile()) throw failure('MODEL_SOURCE_EXISTING_FILE_INVALID');
      await realPathWithin(real, weight);
      // The root is given back as it was configured, not as its real path. The installation
      // resolves it again.
      return root;
    } catch (error) {
      // Only a missing root or weight leads on to the next root. A refused permission, say, is
      // thrown, or the weight might be downloaded a second time elsewhere.
      if (errorCode(error) !== 'ENOENT') throw error;
    }
  }
  return fallback;
}

/**
 * Compares with the running Node process, so an x64 Node on an arm64 machine counts as x64.
 */
export function requireMachine({ platform, arch }: ReviewedModelRecipe['runtime']): void {
  if (platform !== process.platform || arch !== process.arch) {
    throw failure('MODEL_REVIEWED_RUNTIME_PLATFORM_UNSUPPORTED');
  }
}

/** What a failed step leaves is proven and used by the next attempt. */
export async function installReviewedModel(
  recipe: SpeechRecipe,
  root: string,
  { download, repository, adapters, folders }: SpeechInstallTools,
): Promise<JsonObject> {
  // Asked before any folder is made or anything is downloaded, so a wrong machine leaves nothing
  // behind.
  requireMachine(recipe.runtime);
  await mkdir(root, { recursive: true });
  // realpath needs a folder that exists, so the root is made first. All later paths start from the
  // real one.
  const realRoot = await realpath(root);
  const folder = folderOf(realRoot, recipe);
  await mkdir(folder, { recursive: true });
  await realPathWithin(realRoot, folder);
  // Taken once the folder exists and held until the preflight is over, so others who take this
  // lock can't change the package or its adapter halfway through.
  const release = await createProjectFileLock(folder).acquire([`model-install:${recipe.id}`]);
  try {
    // The runtime comes before the weight. If it can't be put in place, the weight isn't fetched.
    const runtime = await deploySpeechRuntime(
      folder,
      recipe.runtime,
      packagedSpeechWorker(folders),
      download,
    );
    // Names are encoded when they are added to this address, so "voice a.gguf" is asked for as
    // "voice%20a.gguf" but saved under its plain name.
    const files = `${modelHostOrigin()}/${recipe.repoId}/resolve/${recipe.revision}/`;
    for (const notice of recipe.notices ?? []) {
      await download(files + encodeURIComponent(notice), join(folder, notice), { anonymous: true });
    }
    const weight = await download(
      files + encodeURIComponent(recipe.filename),
      join(folder, recipe.filename),
      { ...recipe, anonymous: true },
    );
    // Comparing the names first spares resolving the path of every other model. The real paths
    // then decide, as the index may reach the same file through a link.
    const isWeight = ({ filePath }: { filePath: string }) =>
      basename(filePath) === recipe.filename && isSamePath(realPathOf(filePath) ?? '', weight.path);
    // Must follow the download, since the adapter is bound to the id that the index gives the
    // weight.
    const model = (await repository.scan(true)).find(isWeight);
    if (!model) throw failure('MODEL_REVIEWED_WEIGHT_NOT_INDEXED');
    const manifest = manifestOf(recipe, runtime, weight.path, folders);
    // The pattern holds the path as the index has it, while the arguments of the runtime hold the
    // path that the download gave.
    await bindAdapter(
      { ...manifest, match: { pathPatterns: [model.filePath] } },
      model.id,
      root,
      adapters,
      folders,
    );
    // A preflight that isn't ok doesn't undo the installation: the result then carries ok: false
    // with its code and probe, and the files and the adapter stay.
    const { ok, code, probe, compatibility } = await adapters.preflight(model.id, 'generate', true);
    return {
      ...weight,
      modelId: model.id,
      adapterId: recipe.id,
      label: recipe.label,
      kind: recipe.kind,
      runtimeVerified: compatibility.runtimeVerified === true,
      generationVerified: false,
      ...(!ok && { ok: false, code, preflight: probe }),
    };
  } finally {
    release();
  }
}

/**
 * Registers the adapter when the model has another or none. When it has this one already, the
 * stored manifest is changed only if an upgrade is offered for it and it runs the same files.
 */
async function bindAdapter(
  manifest: ReturnType<typeof manifestOf> & JsonObject,
  modelId: string,
  root: string,
  adapters: SpeechInstallTools['adapters'],
  folders: AdapterFolders,
): Promise<void> {
  const { compatibility } = await adapters.inspect(modelId);
  if (compatibility.adapterId !== manifest.id) {
    await adapters.register(manifest, { modelRoots: [root] });
    return;
  }
  const { adapterConfigurations } = await adapters.catalog();
  const stored = adapterConfigurations.find(({ adapterId }) => adapterId === manifest.id);
  const upgrade =
    stored && upgradeReviewedSpeechManifest(stored.configuration as unknown as AdapterManifest, folders);
  // The arguments are worker, executable and weight. If one differs, the stored manifest runs
  // other files than this installation put in place, and it is left as it is.
  if (!upgrade || !equalJson(listOf(objectOf(upgrade.runtime).args), manifest.runtime.args)) return;
  // The digest of the manifest that was just read goes along, naming the state that this upgrade
  // was made from.
  await adapters.register(upgrade, { modelRoots: [root], expectedSourceDigest: stored.sourceDigest });
}

/**
 * Builds the manifest without its match, which installReviewedModel adds once the index knows the
 * weight.
 */
function manifestOf(
  { id, label, kind }: SpeechRecipe,
  { executable, worker }: SpeechRuntime,
  weight: string,
  folders: AdapterFolders,
) {
  // The worker runs under the Node named in the environment, else under the one running now. The
  // order of its arguments matters to bindAdapter, which compares them as a list.
  return {
    $schema: ADAPTER_MANIFEST_SCHEMA,
    id,
    family: id,
    label,
    kind,
    formats: ['gguf'],
    operations: ['generate'],
    ...readSpeechDeclarations(folders.modelAdapterRoot),
    runtime: {
      transport: 'stdio-json',
      engine: 'independent',
      command: process.env.FABRIO_NATIVE_ADAPTER_NODE || process.execPath,
      args: [worker, executable, weight],
      cwd: dirname(executable),
    },
  };
}
