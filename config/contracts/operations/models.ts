// Models on this machine: the catalogue, products, sources and adapters.
import { hasOnly, isObject } from '../json-values.ts';
import type { AdapterCompatibility } from '../models/adapter-compatibility.ts';
import {
  type GeneratedMediaRefusal,
  MODEL_INSPECTION,
  MODEL_PREFLIGHT,
  type ModelAdapterReceipt,
  type ModelAdapterRequest,
} from '../models/adapter-requests.ts';
import type { ModelCatalogEntry } from '../models/catalog-entry.ts';
import type {
  ModelCatalogChange,
  ModelCatalogQuery,
  ModelCatalogView,
  ModelTextFile,
  NodePickerCatalog,
} from '../models/catalog-view.ts';
import {
  MODEL_TEXT_READING,
  type ModelDownload,
  ONE_PACKAGE,
  PACKAGE_PREPARATION,
  REMOTE_PREPARATION,
  SCHEMA_CAPTURE,
} from '../models/model-requests.ts';
import type {
  ModelProductInspection,
  ModelProductInspectRequest,
} from '../models/registry/registry-catalog.ts';
import type {
  ModelProductConfigureReceipt,
  ModelProductConfigureRequest,
  ModelProductRegistrySnapshot,
} from '../models/registry/registry-snapshot.ts';
import { loose, object, record } from '../schema.ts';
import { given, nothing } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/**
 * What the form's registration takes after `qwenRuntime` has sorted the two accepted shapes into
 * one. `configuration` is present in both; the two expectations exist only when the caller sent a
 * wrapper, so the code after the check has to cope with their absence.
 */
interface QwenRuntimeRegistration {
  /**
   * Stays `unknown` because this module doesn't look inside it: a bare form lands here whatever it
   * is, even `undefined`, and is handed on as the first argument of `registerQwenRuntime`.
   */
  configuration: unknown;
  /**
   * Travels with `expectedAdapterId` in the second argument of the service call. The check looks
   * at the names of the keys, so the text type is a declaration and isn't established here.
   */
  expectedSourceDigest?: string;
  expectedAdapterId?: string;
}

/** Either the form alone, or with what its editor has read before. */
function qwenRuntime(value: unknown): QwenRuntimeRegistration {
  // The presence of an own key `configuration` decides the shape. `{ a: 1 }` becomes `{
  // configuration: { a: 1 } }`, while `{ configuration: { a: 1 } }` goes on to the next check. A
  // form must therefore have no top-level field of that name, or it would be read as the wrapper.
  // `isObject` has to come first, since `Object.hasOwn` throws on null and undefined.
  if (!isObject(value) || !Object.hasOwn(value, 'configuration')) return { configuration: value };
  // A wrapper may carry these three keys and no others. The list must agree with the interface and
  // with the call below, which passes on every key besides `configuration`: a key added here
  // reaches the service without further change, and one left out here makes the whole request
  // fail.
  if (!hasOnly(value, ['configuration', 'expectedSourceDigest', 'expectedAdapterId'])) {
    // The message is a bare code, the same for every superfluous key, and doesn't say which one it
    // was. A bare form can't end here, as it has returned before.
    throw new Error('QWEN_TTS_RUNTIME_CONFIG_INVALID');
  }
  // The object that came in is returned itself, not a copy. The cast goes through `unknown` and
  // tests nothing at run time; what is established by now is that `configuration` is present and
  // that the key list was accepted.
  return value as unknown as QwenRuntimeRegistration;
}

/**
 * Declarations that pages reach by channel. Where `service` is a plain name, the method gets the
 * checked input as it is; where it has `with`, the returned list becomes the arguments, so their
 * order there is a contract with the method. The check gives `with` its parameter type, which is
 * why the members can be taken apart by name. The last three entries have neither route nor
 * service: the host has to answer them itself. `operation` freezes each descriptor, but not the
 * objects inside it, nor this table.
 */
export const MODELS = {
  qwenAudioRuntimeRegister: operation({
    channel: 'model-adapter:qwen-voice-clone-register',
    route: 'POST /api/model-adapters/qwen-voice-clone/register',
    input: { from: qwenRuntime },
    service: {
      method: 'modelAdapterService.registerQwenRuntime',
      // Takes the form out and leaves the rest as one record. `{ configuration: c,
      // expectedSourceDigest: 'd' }` gives `[c, { expectedSourceDigest: 'd' }]`, and a bare form
      // gives `[c, {}]`. The second argument is thus a record in either case, and a missing
      // expectation is a missing key, not one set to `undefined`.
      with: ({ configuration, ...expected }) => [configuration, expected],
    },
  }),
  modelCatalogConfigure: operation({
    channel: 'model-catalog:configure',
    route: 'PUT /api/models/config',
    input: given(loose<ModelCatalogChange>()),
    service: 'modelCatalogService.configure',
  }),
  modelProductConfiguration: operation({
    channel: 'model-products:configuration',
    route: 'GET /api/models/products/config',
    input: nothing,
    answer: answers<ModelProductRegistrySnapshot>(),
    service: 'modelCatalogService.productConfiguration',
  }),
  modelProductCompile: operation({
    channel: 'model-products:compile',
    route: 'POST /api/models/products/compile',
    // Held against the products that there are.
    input: given(object),
    service: 'modelCatalogService.compileProduct',
  }),
  modelProductInspect: operation({
    channel: 'model-products:inspect',
    route: 'POST /api/models/products/inspect',
    // Checked where the program itself asks, too.
    input: given(loose<ModelProductInspectRequest>()),
    answer: answers<ModelProductInspection>(),
    service: 'modelCatalogService.inspectProduct',
    timeout: 'long-media',
  }),
  modelProductConfigure: operation({
    channel: 'model-products:configure',
    route: 'PUT /api/models/products/config',
    // Configuration files are changed by the same rules.
    input: given(loose<ModelProductConfigureRequest>()),
    answer: answers<ModelProductConfigureReceipt>(),
    service: 'modelCatalogService.configureProducts',
  }),
  modelSourceSearch: operation({
    channel: 'model-source:search',
    route: 'GET /api/models/search?q=query',
    input: given(record({ query: loose<string>() })),
    service: { method: 'modelSourceService.search', with: ({ query }) => [query] },
  }),
  modelSourceDownload: operation({
    channel: 'model-source:download',
    route: 'POST /api/models/download',
    input: given(loose<ModelDownload>()),
    service: 'modelSourceService.download',
    timeout: 'none',
  }),
  modelSourceDownloadStatus: operation({
    channel: 'model-source:download-status',
    route: 'POST /api/models/download/status',
    input: given(loose<ModelDownload>()),
    service: 'modelSourceService.downloadStatus',
  }),
  modelReadText: operation({
    channel: 'model-read:text',
    route: 'POST /api/models/read-text',
    input: given(MODEL_TEXT_READING),
    answer: answers<ModelTextFile>(),
    service: 'modelCatalogService.readText',
  }),
  modelRuntimeCandidates: operation({
    channel: 'model-read:runtime-candidates',
    route: 'GET /api/models/runtime-candidates',
    input: nothing,
    service: 'modelCatalogService.runtimeCandidates',
  }),
  modelAdapterCatalog: operation({
    channel: 'model-adapter:catalog',
    route: 'GET /api/model-adapters',
    input: nothing,
    service: 'modelAdapterService.catalog',
  }),
  modelAdapterInspect: operation({
    channel: 'model-adapter:inspect',
    route: 'POST /api/model-adapters/inspect',
    input: given(MODEL_INSPECTION),
    answer: answers<{ compatibility?: Partial<AdapterCompatibility> }>(),
    service: { method: 'modelAdapterService.inspect', with: ({ modelId }) => [modelId] },
  }),
  modelAdapterRegister: operation({
    channel: 'model-adapter:register',
    route: 'POST /api/model-adapters/register',
    input: given(loose<{ manifest?: unknown; expectedSourceDigest?: string; prepareModelId?: string }>()),
    service: {
      method: 'modelAdapterService.register',
      // Names what it passes on, so further members of the loosely typed input stop here. Without
      // expectations the second argument is still a record, with both keys present and
      // `undefined`; that differs from the Qwen registration above, where they would be missing. A
      // new option has to be added to the input type, to the parameter and to this record.
      with: ({ manifest, expectedSourceDigest, prepareModelId }) => [
        manifest,
        { expectedSourceDigest, prepareModelId },
      ],
    },
  }),
  modelAdapterPreflight: operation({
    channel: 'model-adapter:preflight',
    route: 'POST /api/model-adapters/preflight',
    input: given(MODEL_PREFLIGHT),
    service: {
      method: 'modelAdapterService.preflight',
      // The two flags have opposite defaults. The probe runs unless `runProbe` is exactly `false`,
      // and speech is prepared only when `prepareSpeech` is exactly `true`: `{ modelId: 'm',
      // operation: 'o' }` gives `['m', 'o', true, false]`. Both arrive as real booleans, so the
      // method needn't tell absent from false. Inside this function `operation` is the member of
      // the input and hides the imported function of that name.
      with: ({ modelId, operation, runProbe, prepareSpeech }) => [
        modelId,
        operation,
        runProbe !== false,
        prepareSpeech === true,
      ],
    },
    timeout: 180_000,
  }),
  modelAdapterGenerate: operation({
    channel: 'model-adapter:generate',
    route: 'POST /api/model-adapters/generate',
    scope: 'canvas',
    input: given(loose<ModelAdapterRequest>()),
    answer: answers<ModelAdapterReceipt | GeneratedMediaRefusal>(),
    service: 'modelAdapterService.generate',
    timeout: 'long-media',
  }),

  scanModelDirectory: operation({
    channel: 'model:scan-directory',
    input: { from: String },
    answer: answers<ModelCatalogEntry[]>(),
  }),
  selectModelDirectory: operation({ channel: 'model:select-directory', input: nothing }),
  selectModelFiles: operation({ channel: 'model:select-files', input: nothing }),
};

/**
 * Kept apart from `MODELS` because it has no channel, which `operation` would demand. The query
 * names in the route are the ones that get read, so a new filter must be added there as well as in
 * `modelCatalogPath`, which writes five of the six and leaves out `view`. That builder writes a
 * set flag as the text "1" and omits an unset one, so `retryRuntime` and `indexOnly` don't come
 * from it as booleans. The answer has one of two shapes, and callers have to tell them apart.
 */
export const MODEL_ROUTES = {
  modelCatalog: serverOperation({
    route: 'GET /api/models?view&category&productId&modelId&retryRuntime&indexOnly',
    input: given(loose<ModelCatalogQuery>()),
    answer: answers<ModelCatalogView | NodePickerCatalog>(),
    service: 'modelCatalogService.view',
  }),
};

/** Folders that are models as a whole, and the workflows that are made of them. */
export const MODEL_PACKAGES = {
  modelPackages: serverOperation({
    route: 'GET /api/models/preparations',
    input: nothing,
    service: 'modelPackages.list',
  }),
  modelPackagePrepare: serverOperation({
    route: 'POST /api/models/preparations/prepare',
    input: given(PACKAGE_PREPARATION),
    service: 'modelPackages.prepare',
  }),
  modelPackagePrepareRemote: serverOperation({
    route: 'POST /api/models/preparations/prepare-remote',
    input: given(REMOTE_PREPARATION),
    service: 'modelPackages.prepareRemote',
  }),
  modelPackagePreflight: serverOperation({
    route: 'POST /api/models/preparations/preflight',
    input: given(ONE_PACKAGE),
    service: 'modelPackages.preflight',
  }),
  modelPackageRemove: serverOperation({
    route: 'POST /api/models/preparations/remove',
    input: given(ONE_PACKAGE),
    service: 'modelPackages.remove',
  }),
  comfySchemaStatus: serverOperation({
    route: 'GET /api/models/comfy-schema',
    input: nothing,
    service: 'modelPackages.schemaStatus',
  }),
  comfySchemaCapture: serverOperation({
    route: 'POST /api/models/comfy-schema/capture',
    input: given(SCHEMA_CAPTURE),
    service: 'modelPackages.captureSchema',
  }),
};
