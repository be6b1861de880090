// All that can cut out the subject of a picture or split it into layers, and the choice among them. A choice that a person or
// an agent has made is refused when it can't serve, never replaced.
import { statSync } from 'node:fs';
import {
  callerText,
  type Failure,
  failure,
  failureOf,
  finding,
} from '../../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import {
  type ApplicationBackendDeclaration,
  type ForegroundModelDeclaration,
  IMAGE_PROCESSING,
} from '../../../../config/contracts/media/image-processing/table.ts';
import {
  type ImageOperationBackendDeclaration as ChoosableBackend,
  operationRequestOf,
  selectOperationBackend,
} from '../../../../config/contracts/media/operation-backends.ts';
import type { ModelProductConfiguration } from '../../../../config/contracts/models/model-product.ts';
import { isFile } from '../../../files/path-facts.ts';
import { createPythonFinder, missingPython } from '../find-python.ts';
import {
  type ForegroundResources,
  type GetIndexedModels,
  resolveInstalledForegroundResources,
} from './foreground-resources.ts';
import type { ProductModelOptions } from './model-worker.ts';
import type { ImageOperationAdapter } from './operation-adapter.ts';
import { picturePython } from './picture-program.ts';

/**
 * What can be chosen, together with what was found out about it on this machine. It is put
 * together anew for every list, so `available` holds for that moment only.
 */
export interface ImageOperationBackendDeclaration extends ChoosableBackend {
  readonly label: string;
  readonly notice?: string;
  readonly adapterId: string;
  readonly modelId?: string;
  readonly productId?: string;
  readonly products?: ApplicationBackendDeclaration['products'];
  readonly runtimeVerified: boolean;
  /** What it lacks, where a person can do something about it. */
  readonly problem?: Failure;
}

/**
 * Without `run`, because programs are started by the adapters, which bring their own.
 */
export interface ImageOperationBackendOptions extends Omit<ProductModelOptions, 'run'> {
  /** Holds `media-tools.json`. */
  readonly configRoot?: string;
  readonly getModelIndex?: GetIndexedModels;
  /**
   * The id has to be the `adapterId` of a declaration. A declared backend whose adapter isn't in
   * here is listed as unavailable.
   */
  readonly adapters: readonly (readonly [adapterId: string, adapter: ImageOperationAdapter])[];
}

export interface ChosenBackend {
  readonly declaration: ImageOperationBackendDeclaration;
  readonly adapter?: ImageOperationAdapter;
  /** Of a model that the picture program runs itself. */
  readonly foreground?: ForegroundResources;
}

/**
 * Keeps the files that were found beside the declaration, so that `resolve` needn't look for them
 * a second time, while `describe` leaves them out.
 */
interface ListedBackend {
  readonly declaration: ImageOperationBackendDeclaration;
  readonly foreground?: ForegroundResources;
}

export type ImageOperationBackends = ReturnType<typeof createImageOperationBackends>;

/**
 * For models whose declaration gives no priority.
 */
const USUAL_MODEL_PRIORITY = 10;
const ONNX = picturePython('onnxruntime');

/**
 * `describe` and `resolve` both build on `list`, which asks every adapter and every model again.
 * Nothing about availability is kept between two calls; an installation that changes is seen at
 * the next one.
 */
export function createImageOperationBackends(options: ImageOperationBackendOptions) {
  const adapters = new Map(options.adapters);
  const findPython = createPythonFinder(options);

  // A registry that is lacking, not valid or throwing all come to undefined here, so that the list
  // can still be made.
  async function productConfiguration(): Promise<ModelProductConfiguration | undefined> {
    try {
      const found = await options.getModelProductConfiguration?.();
      return found?.status === 'valid' ? found.configuration : undefined;
    } catch {
      // What needs no product can still be chosen.
      return undefined;
    }
  }

  // Asks the adapter for its state, which by its contract doesn't fail.
  async function application(
    declared: ApplicationBackendDeclaration,
    managedRoot: string,
  ): Promise<ListedBackend> {
    // Without an adapter for the id, `found` is undefined, and both flags below become false.
    const found = await adapters.get(declared.adapterId)?.describe({ managedRoot, declaration: declared });
    const [available, runtimeVerified] = [found?.available === true, found?.runtimeVerified === true];
    // A problem is only passed on for what can't be used; with an available backend it would
    // contradict the flag.
    const lacking = found?.problem && !available ? { problem: found.problem } : {};
    // The order matters: `domains` is a default that the declaration may replace, while the state
    // that was found replaces whatever is declared under the same names.
    return { declaration: { domains: [], ...declared, available, runtimeVerified, ...lacking } };
  }

  /** The Python is looked for where there is a model for it: that takes a moment. */
  async function lackOf(resources: ForegroundResources | undefined): Promise<Failure | undefined> {
    // Comes first, so a machine without the weights is told of the model and not of a Python that
    // would be of no use yet.
    if (!hasModel(resources)) return finding('subject_model_missing');
    if (await findPython(ONNX)) return undefined;
    const { configRoot } = options;
    const text = callerText(finding('image_tool_python_required'));
    // Turned into plain data and not thrown, since it becomes the `problem` of one entry in the
    // list.
    return failureOf(missingPython(ONNX.modules, { configRoot, text }));
  }

  // Applications first and then the models, each in the order of the table, whichever of them
  // answers first.
  async function list(managedRoot: string): Promise<ListedBackend[]> {
    const configuration = await productConfiguration();
    let index: ReturnType<GetIndexedModels> | undefined;
    // Keeps the promise and not its result. The models are looked up side by side, and the first
    // that needs the index starts the reading that the others then wait for; if none needs it, it
    // isn't read.
    const readIndex = () => (index ??= options.getModelIndex?.() ?? Promise.resolve([]));
    // A failure with one model leaves that model without resources, and `lackOf` tells it as
    // missing. Uncaught, it would reject the whole list.
    const resourcesOf = ({ id }: ForegroundModelDeclaration) =>
      resolveInstalledForegroundResources(managedRoot, id, configuration, readIndex, options).catch(
        () => undefined,
      );
    const { operationBackends = [], foreground } = IMAGE_PROCESSING;
    return Promise.all([
      ...operationBackends.map((declared) => application(declared, managedRoot)),
      ...foreground.models.map(async (model) => {
        const resources = await resourcesOf(model);
        return modelBackend(model, resources, await lackOf(resources));
      }),
    ]);
  }

  return Object.freeze({
    async describe(managedRoot = ''): Promise<ImageOperationBackendDeclaration[]> {
      return (await list(managedRoot)).map(({ declaration }) => declaration);
    },

    // Looks at the machine again and then leaves the choice to `selectOperationBackend`, which
    // gets the whole list, with the unavailable ones in it, so that it can say why a named one
    // doesn't serve.
    async resolve({ actionId, settings, managedRoot }: BackendRequest): Promise<ChosenBackend> {
      const listed = await list(managedRoot);
      const { imageOperationBackendId: backend, foregroundModelId: model } = settings;
      const byModel = model ? `foreground:${String(model)}` : undefined;
      // A named backend goes before a named model, and `auto` counts as no name. With `auto` and
      // the model `u2net` the id is `foreground:u2net`; with `auto` alone it is undefined, and the
      // choice is free.
      const chosenId = backend && backend !== 'auto' ? String(backend) : byModel;
      const declarations = listed.map(({ declaration }) => declaration);
      // The last argument tells whether somebody has chosen, which an id that is undefined has to
      // agree with.
      const request = operationRequestOf(actionId, settings, chosenId !== undefined);
      const declaration = selectOperationBackend(declarations, request, chosenId);
      if (!declaration) throw failure('IMAGE_OPERATION_BACKEND_REQUIRED');
      // Found by identity: `declarations` has the same order as `listed`, and the selection has to
      // hand back one of its very objects, not a copy.
      const { foreground } = listed[declarations.indexOf(declaration)]!;
      const adapter = adapters.get(declaration.adapterId);
      // A model that the picture program runs has `foreground` and needs no adapter, so each is
      // added only where there is one.
      return { declaration, ...(adapter && { adapter }), ...(foreground && { foreground }) };
    },
  });
}

interface BackendRequest {
  readonly actionId: string;
  /** As the caller gave them. */
  readonly settings: JsonObject;
  readonly managedRoot: string;
}

/**
 * Brings a model into the same form as an application, so that both can be compared in one choice.
 * It is available exactly when `lackOf` has found no problem.
 */
function modelBackend(
  { id, label, notice, productId, domains = [], priority = USUAL_MODEL_PRIORITY }: ForegroundModelDeclaration,
  foreground: ForegroundResources | undefined,
  problem: Failure | undefined,
): ListedBackend {
  // `runtimeVerified` stays false: the files and a Python were found, but the model hasn't been
  // run.
  return {
    declaration: {
      id: `foreground:${id}`,
      label,
      ...(notice && { notice }),
      adapterId: 'onnx-foreground',
      modelId: id,
      ...(productId && { productId }),
      actions: ['image.remove-bg', 'image.layers'],
      output: 'source-mask',
      preservesSourceRgb: true,
      domains,
      priority,
      available: !problem,
      runtimeVerified: false,
      ...(problem && { problem }),
    },
    ...(foreground && { foreground }),
  };
}

/**
 * A declared size has to match to the byte, so a download that broke off doesn't count as
 * installed. Without one, the file alone is enough.
 */
function hasModel(foreground: ForegroundResources | undefined): boolean {
  // Has to come before `statSync`, which throws for a path where nothing is.
  if (!foreground || !isFile(foreground.model)) return false;
  const { bytes } = foreground.profile;
  return bytes === undefined || statSync(foreground.model).size === bytes;
}
