// An agent looks after the models of this machine: what is there, what is missing, where to get it, and how it is set up.
import { trustChanges } from '../../../../config/contracts/agents/trust-changes.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import type { ModelCatalogView } from '../../../../config/contracts/models/catalog-view.ts';
import type { ModelRecordPatch } from '../../../../config/contracts/models/registry/record-patches.ts';
import type { ModelProductInspectRequest } from '../../../../config/contracts/models/registry/registry-catalog.ts';
import {
  anything,
  closed,
  count,
  flag,
  list,
  object,
  oneOf,
  optional,
  text,
} from '../../../../config/contracts/schema.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import { translateHere } from '../../../i18n/translate.ts';
import { createNodeParameterPlatformRequest } from '../../../model-routes/node-parameters/platform-request.ts';
import type { AgentMethod } from '../agent-method.ts';
import { offeredModels } from '../media/chosen-model.ts';
import { changing, reading } from '../method-rows.ts';
import { checkModelRuntimeComponents } from './model-components.ts';
import {
  MODEL_CONFIGURATION_WINDOW_MAX_LENGTH,
  modelProductConfigurationWindow,
} from './model-configuration-window.ts';
import { ADAPTER_PARAMETER, MODEL_INVOCATION } from './model-parameters.ts';
import { toldRegistryChanges } from './told-changes.ts';

/**
 * An optional field may be left out of a call, so the methods below also have to cope with
 * undefined.
 */
const SOME_TEXT = optional(text);
const SOME_FLAG = optional(flag);

/** Not done is no success, whatever the answer is called. */
function done(answer: unknown): unknown {
  // Only an explicit ok of false counts as failure. An answer without ok, or one that is no object
  // with such a field, goes back unchanged.
  const { ok, error, current } = objectOf(answer);
  if (ok !== false) return answer;
  // The digest and revision that hold now go into the error text, so that the caller can see how
  // its expected values differ. A field that is absent drops out of the JSON.
  const { sourceDigest, revision } = objectOf(current);
  throw failure(String(error), { text: `${error}: ${JSON.stringify({ sourceDigest, revision })}` });
}

/** How it stands now; the records can be read by themselves. */
function withoutRecords(answer: unknown): JsonObject {
  // The historyRef is kept because model.product_restore takes it later. Errors are not kept, so
  // done has to look at the answer first.
  const { ok, status, historyRef, restoredFrom, revision, sourceDigest, diagnostics } = objectOf(answer);
  return withoutAbsent({ ok, status, historyRef, restoredFrom, revision, sourceDigest, diagnostics });
}

/**
 * The catalog is asked for one product, yet the id is compared again here. A missing registry and
 * a missing product end in the same error, so the caller gets a product or nothing.
 */
async function productOf({ modelCatalog }: LocalBackend, productId: string) {
  const view = await modelCatalog(undefined, { productId });
  const product = view.productRegistry?.products.find(({ id }) => id === productId);
  if (!product) throw failure('MODEL_PRODUCT_NOT_FOUND');
  return product;
}

/**
 * The longest wait in milliseconds; after it the approval is shown without a known licence.
 */
const LICENSE_MS = 5000;

/** Whoever has it downloaded accepts its licence. */
async function licenseOf(
  { installRecipeId, repoId }: JsonObject,
  { modelSourceSearch }: LocalBackend,
): Promise<string> {
  // The recipe id goes before the repository id, and the comparison below uses the same field that
  // the query came from.
  const query = String(installRecipeId ?? repoId);
  // The timer resolves this promise with undefined instead of rejecting it, so a late search looks
  // like one that found nothing. The search itself is not cancelled; its result is just ignored.
  const { promise: isLate, resolve } = Promise.withResolvers<undefined>();
  AbortSignal.timeout(LICENSE_MS).addEventListener('abort', () => resolve(undefined));
  // The catch belongs to the search alone: a failed search also becomes undefined, and asking for
  // the licence cannot stop the approval from being shown.
  const found = await Promise.race([modelSourceSearch({ query }).catch(() => undefined), isLate]);
  // A search can bring other models along, so the first result is not enough: the id must be
  // exactly the one asked for.
  const model = listOf(objectOf(found).results)
    .map(objectOf)
    .find((each) => (installRecipeId === undefined ? each.repoId : each.installRecipeId) === query);
  const { license } = objectOf(model);
  // A licence of "unknown" counts as none. With "mit" the text is the translated prefix followed
  // by "mit"; with a blank or missing licence the user is sent to the page of the model.
  return isNonBlank(license) && license !== 'unknown'
    ? translateHere('许可：') + license
    : translateHere('许可未注明，请先在模型页面查看。');
}

/**
 * Configuring and restoring both require these two values, which the caller has read before. They
 * go to the backend as they are, and when it refuses, done tells the current ones.
 */
const STATE = { expectedRevision: count, expectedDigest: text };

/**
 * Each row joins a declaration for the agent with the code that answers it. Rows made by changing
 * have a change, and two of them also a shown, which works out the targets to be told before the
 * change is made.
 */
export const MODEL_METHODS: readonly AgentMethod[] = [
  reading({
    method: 'model.catalog',
    description:
      'List the models of this machine. Without parameters it is an index; name a category (image, video, audio, 3d, llm), a productId or a modelId for what there is to know of them. forCards are those that the cards offer, workflows among them.',
    parameters: { category: SOME_TEXT, productId: SOME_TEXT, modelId: SOME_TEXT },
    async read({ category, productId, modelId }, { backend }) {
      const { modelCatalog } = backend;
      // An empty category is treated like a missing one, so it does not narrow the catalog.
      const kind = category || undefined;
      // A productId wins over a modelId when both are given, and either of them skips the index
      // and the cards.
      if (productId) return modelCatalog(kind, { productId });
      if (modelId) return modelCatalog(kind, { modelId });
      const ask = createNodeParameterPlatformRequest(backend);
      // What the cards offer is an addition: if it cannot be had, the list is empty and the index
      // is still answered.
      const offered = await offeredModels((path) => ask('', path), kind).catch(() => []);
      const forCards = offered.map(({ id, label, category: of }) => ({ id, label, category: of }));
      return { ...indexOf(await modelCatalog(kind), kind), forCards };
    },
  }),
  reading({
    method: 'model.voice_catalog',
    description:
      'List the voices that a speech model has, or with modelId "voice-library" the recorded voices that others can imitate.',
    parameters: { modelId: text, voicePath: SOME_TEXT },
    // Whoever speaks in a recording may be a stranger, and it would be read in all projects: a voice is chosen by its name.
    async read({ modelId, voicePath }, { backend: { audioVoiceCatalog, voiceLibraryList } }) {
      // The id "voice-library" is kept for the recordings and never reaches audioVoiceCatalog. An
      // empty voicePath is left out of the request rather than sent.
      if (modelId !== 'voice-library') return audioVoiceCatalog({ modelId, ...(voicePath && { voicePath }) });
      const { entries } = await voiceLibraryList({});
      return { voices: entries.map(({ id, name }) => ({ id, name })) };
    },
  }),
  reading({
    method: 'model.image_catalog',
    description:
      'Tell whether the Codex program is signed in, and list the picture models that it brings along. They depend neither on the model of the chat nor on any cloud service.',
    read: (_, { backend }) => backend.codexImageCatalog(),
  }),
  reading({
    method: 'model.read_text',
    description: 'Read a text file that lies with a model, such as its description or its settings.',
    parameters: { modelId: text, path: text },
    read: (file, { backend }) => backend.modelReadText(file),
  }),
  changing({
    method: 'model.product_inspect',
    description: 'Check the files of a model, or with runtimeCheck whether this machine can run it.',
    parameters: {
      productId: SOME_TEXT,
      artifactId: SOME_TEXT,
      modeId: SOME_TEXT,
      loraIds: optional(list(text)),
      parameters: optional(object),
      verifyContent: SOME_FLAG,
      runtimeCheck: SOME_FLAG,
    },
    change: (wanted, { backend }) => backend.modelProductInspect(wanted as ModelProductInspectRequest),
  }),
  reading({
    method: 'model.product_configuration',
    description: `Read how models are set up. Without parameters it tells the places; with a JSON pointer such as "/configuration/executionProfiles", and perhaps a recordId, it reads up to ${MODEL_CONFIGURATION_WINDOW_MAX_LENGTH} characters from offset on.`,
    parameters: {
      pointer: SOME_TEXT,
      recordId: SOME_TEXT,
      offset: optional(count),
      length: optional(count),
      expectedDigest: SOME_TEXT,
    },
    // The overview is made first and the window is cut from it afterwards, so the length limit
    // also holds for a call without a pointer.
    read: async (window, { backend }) =>
      modelProductConfigurationWindow(overviewOf(await backend.modelProductConfiguration(), window), window),
  }),
  changing({
    method: 'model.product_configure',
    description:
      'Change how models are set up, on the state that was read with model.product_configuration. path is a JSON pointer into the record; copy-bundled takes back the value that came along.',
    parameters: {
      ...STATE,
      recordPatches: list(
        closed({
          collection: text,
          recordId: text,
          path: text,
          op: oneOf('set', 'remove', 'copy-bundled'),
          value: optional(anything),
        }),
        1,
      ),
    },
    // The rest, state, holds the expected revision and digest. done has to come before
    // withoutRecords, which would drop the error and the current state that done reports.
    change: async ({ recordPatches, ...state }, { backend }) =>
      withoutRecords(
        done(
          await backend.modelProductConfigure({
            ...state,
            recordPatches: recordPatches as readonly ModelRecordPatch[],
          }),
        ),
      ),
  }),
  changing({
    method: 'model.product_restore',
    description:
      'Bring back an earlier state of how models are set up, by the historyRef that a change has answered.',
    parameters: { ...STATE, historyRef: text },
    // The present configuration is compared with the one that the backend answers to a request
    // with previewOnly. If that request is refused, done throws and no targets are shown. A record
    // that the earlier state lacks is told as removed, one that only it has as set.
    async shown({ historyRef: restoreHistoryRef, ...state }, { backend }) {
      const { configuration } = await backend.modelProductConfiguration();
      const wanted = { ...state, restoreHistoryRef, previewOnly: true };
      const then = objectOf(done(await backend.modelProductConfigure(wanted)));
      return { targets: toldRegistryChanges(objectOf(configuration), objectOf(then.configuration)) };
    },
    // This is the request of the preview without previewOnly, with the same expected revision and
    // digest.
    change: async ({ historyRef: restoreHistoryRef, ...state }, { backend }) =>
      withoutRecords(done(await backend.modelProductConfigure({ ...state, restoreHistoryRef }))),
  }),
  reading({
    method: 'model.product_compile',
    description: 'Check whether a model would take these settings, without running it.',
    parameters: MODEL_INVOCATION,
    read: (invocation, { backend }) => backend.modelProductCompile(invocation),
  }),
  changing({
    method: 'model.enable_components',
    description:
      'Start the ComfyUI that this program manages, with the components that a model needs, and check them.',
    parameters: { productId: text },
    // The product is looked up first, so an unknown id fails with MODEL_PRODUCT_NOT_FOUND before
    // any component is checked.
    change: async ({ productId }, { backend }) => ({
      ...(await checkModelRuntimeComponents(backend, await productOf(backend, productId), true)),
    }),
  }),
  reading({
    method: 'model.source_search',
    description: 'Look for models that can be downloaded.',
    parameters: { query: text },
    // Despite its name, query is the whole parameter object, { query: "..." }, and not the text.
    read: (query, { backend }) => backend.modelSourceSearch(query),
  }),
  changing({
    method: 'model.source_download',
    description: 'Download a model: by its installRecipeId, or a file of a repository at a fixed revision.',
    parameters: {
      installRecipeId: SOME_TEXT,
      repoId: SOME_TEXT,
      revision: SOME_TEXT,
      filename: SOME_TEXT,
      licenseAccepted: SOME_FLAG,
    },
    // The licence stands last, after the targets that trustChanges names. Looking it up delays
    // them by about five seconds at most.
    async shown(wanted, { backend }) {
      const named = trustChanges('model.source_download', wanted);
      return { targets: [...named, { id: 'license', title: await licenseOf(wanted, backend) }] };
    },
    change: async (wanted, { backend }) => done(await backend.modelSourceDownload(wanted)),
  }),
  changing({
    method: 'model.preflight',
    description: 'Ask the program behind a model whether it can run it.',
    parameters: {
      modelId: text,
      operation: SOME_TEXT,
      runProbe: SOME_FLAG,
      prepareSpeech: SOME_FLAG,
    },
    // The answer does not pass through done: one with ok false comes back to the caller as it is,
    // and nothing is thrown.
    change: (wanted, { backend }) => backend.modelAdapterPreflight(wanted),
  }),
  changing({
    method: 'model.adapter_register',
    description: 'Register a program that runs models which nothing here can run yet.',
    parameters: {
      manifest: ADAPTER_PARAMETER,
      expectedSourceDigest: SOME_TEXT,
      prepareModelId: SOME_TEXT,
    },
    change: async (program, { backend }) => done(await backend.modelAdapterRegister(program)),
  }),
  changing({
    method: 'model.configure_roots',
    description: 'Set the folders in which models are looked for, each by its whole path.',
    parameters: { roots: list(text, 1) },
    // As with the search, folders is the whole parameter object with roots in it, not the list
    // itself.
    change: async (folders, { backend }) => done(await backend.modelCatalogConfigure(folders)),
  }),
];

/** Enough to choose what to ask for next. */
function indexOf({ models, productRegistry }: ModelCatalogView, category: string | undefined) {
  // Only products are filtered here, by nodeKind: "video" keeps those whose nodeKind is "video",
  // and no category keeps all. The models stay as the catalog answered them. Without a registry,
  // products is empty and sourceDigest undefined.
  return {
    projection: 'model-catalog-index',
    products: (productRegistry?.products ?? [])
      .filter(({ nodeKind }) => category === undefined || nodeKind === category)
      .map(({ id, label, nodeKind, status }) => ({ id, label, nodeKind, status })),
    models: models.map(({ id, name, category: kind }) => ({ id, name, category: kind })),
    sourceDigest: productRegistry?.sourceDigest,
  };
}

/** The whole would be more than anyone can read at once. */
function overviewOf(read: unknown, { pointer }: JsonObject): unknown {
  // A call with a pointer needs the full state, since the pointer is followed in it.
  if (pointer !== undefined || !isObject(read)) return read;
  // The three large parts are taken out, and what remains, such as digest or revision if present,
  // is passed on.
  const { configuration, overrides: _, bundledConfiguration: __, ...state } = read;
  // Each list becomes its pointer and the ids in it: executionProfiles with records "a" and "b"
  // gives "/configuration/executionProfiles" and ["a", "b"]. The pointer can be used as it stands
  // in the next call. Values that are no lists are left out.
  const collections = Object.entries(objectOf(configuration)).flatMap(([name, records]) =>
    Array.isArray(records)
      ? [{ pointer: `/configuration/${name}`, recordIds: records.map((record) => objectOf(record).id) }]
      : [],
  );
  return { ...state, collections };
}
