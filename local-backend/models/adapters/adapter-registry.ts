// Answers for each model which adapter runs it. The user's adapters come before those of the application.
import { hash } from 'node:crypto';
import { existsSync, mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { isNonBlank, isText } from '../../../config/contracts/json-values.ts';
import type {
  AdapterCompatibility,
  ModelFamilyFacts,
} from '../../../config/contracts/models/adapter-compatibility.ts';
import type {
  AdapterDeclarations,
  AdapterManifest,
  AdapterRuntime,
  RuntimeEngine,
} from '../../../config/contracts/models/adapter-manifest.ts';
import type { ModelCatalogEntry } from '../../../config/contracts/models/catalog-entry.ts';
import { openOwnMarks } from '../../files/own-marks.ts';
import { realPathOf, smallTextOf } from '../../files/path-facts.ts';
import { contentOfPrograms, placeAmong, programsAmong } from '../../files/programs-among.ts';
import { requireReadProgram } from '../unread-program.ts';
import { readAdapterDeclarations } from './adapter-manifest.ts';
import type { AdapterResources } from './adapter-resources.ts';
import {
  adapterMatchesModel,
  identifyBuiltinFamily,
  type MatchedModel,
  type ModelFamily,
} from './model-families.ts';
import { migrateQwenModelBinding } from './qwen/model-binding.ts';
import { qwenTtsRuntimeConfiguration } from './qwen/runtime-configuration.ts';
import {
  bundledModelAdapters,
  type FindManagedPython,
  resolveSharedPythonAdapter,
} from './shared-workers.ts';

/** Run ComfyUI's code inside a worker of ours. */
const COMFY_WORKERS = ['serverless_comfy_adapter.py', 'serverless_flux_image_adapter.py'];
/** Whatever is longer is no script that anybody reads. */
const LONGEST_PROGRAM = 200_000;
/**
 * Takes the place of the form's schema when `configurationOf` finds that the adapter's runtime no
 * longer fits the standard form.
 */
const CUSTOM_RUNTIME =
  '当前适配器使用自定义启动参数，无法无损映射到标准设置表单。请通过原适配器 JSON 编辑该自定义配置。';

/**
 * `prior` is the manifest as it was accepted, and `adapter` the one that takes its place after its
 * model has moved.
 */
export interface MovedAdapter {
  adapter: AdapterManifest;
  prior: AdapterManifest;
}

export type ModelAdapterRegistry = ReturnType<typeof createModelAdapterRegistry>;

/**
 * Keeps no list of manifests: each call of `adapters` reads the folders again, so edits on disk
 * count at once. What lasts between calls is `ownPrograms`, the marks of programs that have been
 * read.
 */
export function createModelAdapterRegistry(
  projectRoot: string,
  resources: AdapterResources,
  findManagedPython: FindManagedPython,
) {
  const adapterRoot = resolve(projectRoot, '.quillion', 'model-adapters');
  // The folder is made first, so the marks and the manifests below find it in place.
  mkdirSync(adapterRoot, { recursive: true });
  // With this suffix a file of another schema is reported as rejected, whereas plain ".json" would
  // pass over it in silence.
  const readOwn = () => readAdapterDeclarations(adapterRoot, resources.workerRoot, '.adapter.json');
  const wordsOf = (runtime: AdapterRuntime) =>
    runtime.transport === 'stdio-json' ? [runtime.command, ...runtime.args] : [];
  const placeOf = (runtime: AdapterRuntime) => ('cwd' in runtime ? runtime.cwd : undefined);
  // The mark covers the runtime and the content of programs among the projects, but not id or
  // label: renaming an adapter keeps its mark, while a changed script or argument gives a new one.
  const markOf = ({ runtime }: AdapterManifest): string => {
    const root = resolve(projectRoot);
    const content = contentOfPrograms(root, wordsOf(runtime), placeOf(runtime));
    // `JSON.stringify` calls this for each value. Texts are replaced by their place relative to
    // the root, so a project folder that has moved as a whole keeps its marks.
    const placed = (_: string, value: unknown) => (isText(value) ? placeAmong(root, value) : value);
    return hash('sha256', JSON.stringify(content.length > 0 ? [runtime, content] : runtime, placed));
  };
  // Hands over a function that gives the marks of the adapters as they stand. It uses the same
  // `markOf` as `withMark`, or the two would never agree.
  const ownPrograms = openOwnMarks('own-adapters', adapterRoot, () => readOwn().accepted.map(markOf));

  /** The application's own workers need no look. */
  function withMark(manifest: AdapterManifest): AdapterManifest {
    if (manifest.runtime.transport === 'shared-python') return manifest;
    const mark = markOf(manifest);
    // The manifest is frozen, so an unread one is copied with its mark added.
    return ownPrograms.has(mark) ? manifest : Object.freeze({ ...manifest, unread: mark });
  }

  function adapters(): AdapterDeclarations {
    const own = readOwn();
    const bundled = bundledModelAdapters(resources, findManagedPython);
    // Only accepted manifests displace those of the application. If the user's own is broken, the
    // bundled one with the same id stays in use.
    const replaced = new Set(own.accepted.map(({ id }) => id));
    const accepted: AdapterManifest[] = [];
    const rejected = [...own.rejected, ...bundled.rejected];
    // The user's come first, and `inspect` takes the first match. Marks have to be set before
    // `resolveSharedPythonAdapter`, which can turn a shared worker into an ordinary process that
    // `withMark` would no longer let through.
    for (const manifest of [
      ...own.accepted.map(withMark),
      ...bundled.accepted.filter(({ id }) => !replaced.has(id)),
    ]) {
      try {
        const family = familyOf(manifest);
        // A family that the application doesn't know is allowed; only a known one has to agree on
        // the kind.
        if (family && family.kind !== manifest.kind) {
          throw new Error('model_adapter_family_contract_mismatch');
        }
        accepted.push(resolveSharedPythonAdapter(manifest, resources, findManagedPython));
      } catch (error) {
        rejected.push({ file: manifest.sourceFile, error: (error as Error).message });
      }
    }
    return { accepted, rejected };
  }

  const familyOf = ({ family }: AdapterManifest) => resources.families().find(({ id }) => id === family);

  // Without `declarations` each call reads all the folders again; whoever asks about many models
  // should use `forCatalog`.
  function inspect(
    model: MatchedModel,
    declarations: AdapterDeclarations = adapters(),
  ): AdapterCompatibility {
    const matching = declarations.accepted.filter((adapter) => adapterMatchesModel(adapter, model));
    const [adapter] = matching;
    // A matching adapter decides the family. Only without one is the model itself examined.
    const family = adapter ? familyOf(adapter) : identifyBuiltinFamily(resources.families(), model);
    // `runtimeVerified` stays false because nothing here starts a runtime; the status tells only
    // what is present.
    const common = {
      runtimeVerified: false,
      recommendedSkillId: 'model-adapter-builder',
      ...profilesOf(family),
      ...configurationOf(family, adapter),
    } as const;
    // No adapter is chosen in a conflict, so no operations are offered. Family and kind come from
    // the first match, for display.
    if (adapter && matching.length > 1) {
      return {
        status: 'adapter-conflict',
        ...factsOf(family),
        kind: family?.kind ?? adapter.kind,
        operations: [],
        conditioning: [],
        ...common,
        adapterIds: matching.map(({ id }) => id),
      };
    }
    if (adapter) return { ...ofAdapter(adapter, family), ...common };
    return {
      status: family ? 'adapter-required' : 'unrecognized',
      ...factsOf(family),
      kind: family?.kind ?? null,
      operations: family?.operations ?? [],
      conditioning: [],
      ...common,
    };
  }

  // An adapter may name a family of its own, such as "own"; then its name serves as id and label,
  // and its transport as the preferred engine.
  function ofAdapter(adapter: AdapterManifest, family: ModelFamily | undefined) {
    const { runtime, kind, operations, conditioning, voiceCatalog, capabilities } = adapter;
    return {
      status: isRuntimePresent(adapter) ? 'runtime-configured' : 'runtime-missing',
      familyId: adapter.family,
      familyLabel: family?.label ?? adapter.family,
      kind,
      operations,
      conditioning,
      preferredEngine: family?.preferredEngine ?? runtime.transport,
      adapterId: adapter.id,
      adapterLabel: adapter.label,
      runtimeEngine: engineOf(runtime),
      ...(voiceCatalog && { voiceCatalog }),
      ...(capabilities && { capabilities }),
    } as const;
  }

  /** Whether the model is set up by a form, or has outgrown it. */
  function configurationOf(family: ModelFamily | undefined, adapter: AdapterManifest | undefined) {
    const runtimeConfigurationSchema = family?.runtimeConfigurationSchema;
    if (!runtimeConfigurationSchema) return {};
    // Without an adapter the form is still offered, since there is no custom setup that it could
    // lose.
    const isStandard = !adapter || qwenTtsRuntimeConfiguration(resources.qwen(), adapter);
    return isStandard ? { runtimeConfigurationSchema } : { runtimeConfigurationIssue: CUSTOM_RUNTIME };
  }

  function engineOf(runtime: AdapterRuntime): RuntimeEngine {
    if (runtime.transport === 'shared-python') return 'independent';
    // Real paths are compared, so a link or a relative argument to one of these workers is
    // recognised too. Workers without a real path drop out.
    const comfyWorkers = COMFY_WORKERS.flatMap((name) => realPathOf(join(resources.workerRoot, name)) ?? []);
    const runsComfy =
      runtime.transport === 'stdio-json' &&
      runtime.args.some((argument) => {
        const path = realPathOf(resolve(runtime.cwd ?? process.cwd(), argument));
        return path !== undefined && comfyWorkers.includes(path);
      });
    // What is really started outweighs what the manifest declares: "independent" on a ComfyUI
    // worker still gives "comfyui-library".
    return runsComfy ? 'comfyui-library' : (runtime.engine ?? 'independent');
  }

  return Object.freeze({
    adapterRoot,
    adapters,
    inspect,
    noteOwn: (manifest: AdapterManifest) => ownPrograms.add(markOf(manifest)),
    /** Its program starts only once its user has read what it is. */
    requireRead({ label: model, runtime, unread: digest }: AdapterManifest, read?: readonly unknown[]): void {
      // An adapter without a mark is shared or already read, and passes without a question.
      if (digest !== undefined) {
        const programs = programsAmong(resolve(projectRoot), wordsOf(runtime), placeOf(runtime));
        const texts = programs.map((path) => smallTextOf(path, LONGEST_PROGRAM));
        // The user sees how the program is started and then the text of each script, with whatever
        // is blank left out.
        const code = [startedBy(runtime), ...texts].filter(isNonBlank).join('\n\n');
        requireReadProgram(ownPrograms, { model, digest, code }, read);
      }
    },
    /** One reading of the manifests for a whole catalogue, with adapters that followed their moved models. */
    forCatalog(models: readonly ModelCatalogEntry[]) {
      const { accepted, rejected } = adapters();
      const moved: MovedAdapter[] = [];
      const current = accepted.map((prior) => {
        const adapter = migrateQwenModelBinding(resources.qwen(), prior, models);
        // Identity tells whether anything moved, so `migrateQwenModelBinding` has to return the
        // same object when it changes nothing.
        if (adapter !== prior) moved.push({ adapter, prior });
        return adapter;
      });
      const declarations: AdapterDeclarations = { accepted: current, rejected };
      return Object.freeze({
        // The list is fixed from here on, so all models of one catalogue are judged by the same
        // manifests.
        adapters: () => declarations,
        inspect: (model: MatchedModel) => inspect(model, declarations),
        moved,
      });
    },
    // The file and path patterns serve matching only and are taken out of the facts.
    families: (): ModelFamilyFacts[] => resources.families().map(({ file: _, path: __, ...facts }) => facts),
  });
}

function startedBy(runtime: AdapterRuntime): string {
  if (runtime.transport === 'loopback-http') return runtime.endpoint;
  if (runtime.transport !== 'stdio-json') return runtime.worker;
  // What it is started with may lie there.
  return [runtime.command, ...runtime.args, runtime.cwd].filter(isNonBlank).join('\n');
}

/**
 * The keys are present even without a family, as null, because undefined ones would vanish in
 * JSON.
 */
function factsOf(family: ModelFamily | undefined) {
  return {
    familyId: family?.id ?? null,
    familyLabel: family?.label ?? null,
    preferredEngine: family?.preferredEngine ?? null,
  };
}

/**
 * Without official profiles this gives a falsy value, and spreading that adds nothing.
 */
function profilesOf(family: ModelFamily | undefined) {
  const officialProfiles = family?.officialProfiles;
  return (
    officialProfiles && ({ officialProfiles, capabilityBasis: 'official-declaration-not-runtime' } as const)
  );
}

/**
 * A runtime that is still "shared-python" here was not turned into a command, so it can't run. A
 * loopback adapter is judged by its manifest's file alone; its endpoint is not contacted.
 */
function isRuntimePresent({ runtime, sourceFile }: AdapterManifest): boolean {
  if (runtime.transport === 'shared-python') return false;
  return existsSync(runtime.transport === 'stdio-json' ? runtime.command : sourceFile);
}
