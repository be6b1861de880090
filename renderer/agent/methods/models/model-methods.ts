// An agent looks after the models of this machine: what is there, what is missing, where to get it, and how it is set up.
import { agentTool, type ToolName } from '../../../../config/contracts/agents/agent-tools.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import type { ModelCatalogView } from '../../../../config/contracts/models/catalog-view.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import type { AgentMethod, MethodCall } from '../agent-method.ts';
import { ownMethod } from '../method-rows.ts';
import { MODEL_PRODUCT_INVOCATION_SCHEMA } from '../parameter-schemas.ts';
import { checkModelRuntimeComponents } from './model-components.ts';
import {
  MODEL_CONFIGURATION_WINDOW_MAX_LENGTH,
  modelProductConfigurationWindow,
} from './model-configuration-window.ts';

const TEXT = { type: 'string' };
const FLAG = { type: 'boolean' };
const COUNT = { type: 'integer', minimum: 0 };
const OBJECT = { type: 'object' };

/** What it changes, it changes on this machine and not in the project, so its receipt is the proof. */
function row(
  method: ToolName,
  description: string,
  properties: JsonObject,
  required: readonly string[],
  execute: (params: JsonObject, backend: LocalBackend, call: MethodCall) => unknown,
): AgentMethod {
  return ownMethod({
    method,
    description,
    inputSchema: { type: 'object', properties, required, additionalProperties: false },
    ...(agentTool(method)?.proof && {
      preview: async (params) => ({ data: { status: 'validation_only', ...params } }),
    }),
    async execute(params, call) {
      return { data: await execute(params, call.backend, call) };
    },
  });
}

const textOrNothing = (name: string, value: unknown) => (isNonEmptyText(value) ? { [name]: value } : {});

/** Not done is no success, whatever the answer is called. */
function done(answer: unknown): unknown {
  const { ok, error, current } = objectOf(answer);
  if (ok !== false) return answer;
  const { sourceDigest, revision } = objectOf(current);
  throw failure(String(error), { text: `${error}: ${JSON.stringify({ sourceDigest, revision })}` });
}

/** How it stands now; the records can be read by themselves. */
function withoutRecords(answer: unknown): JsonObject {
  const { ok, status, historyRef, restoredFrom, revision, sourceDigest, diagnostics } = objectOf(answer);
  return withoutAbsent({ ok, status, historyRef, restoredFrom, revision, sourceDigest, diagnostics });
}

async function productOf({ modelCatalog }: LocalBackend, productId: unknown) {
  const view = await modelCatalog(undefined, { productId: String(productId) });
  const product = view.productRegistry?.products.find(({ id }) => id === productId);
  if (!product) throw failure('MODEL_PRODUCT_NOT_FOUND');
  return product;
}

const STATE = { expectedRevision: COUNT, expectedDigest: TEXT };

const rows: readonly AgentMethod[] = [
  row(
    'model.catalog',
    'List the models of this machine. Without parameters it is an index; name a category (image, video, audio, 3d, llm), a productId or a modelId for what there is to know of them.',
    { category: TEXT, productId: TEXT, modelId: TEXT },
    [],
    async ({ category, productId, modelId }, { modelCatalog }) => {
      const kind = isNonEmptyText(category) ? category : undefined;
      if (isNonEmptyText(productId)) return modelCatalog(kind, { productId });
      if (isNonEmptyText(modelId)) return modelCatalog(kind, { modelId });
      return indexOf(await modelCatalog(kind), kind);
    },
  ),
  row(
    'model.voice_catalog',
    'List the voices that a speech model has, or with modelId "voice-library" the recorded voices that others can imitate.',
    { modelId: TEXT, voicePath: TEXT },
    ['modelId'],
    async ({ modelId, voicePath }, { audioVoiceCatalog, voiceLibraryList }) => {
      if (modelId !== 'voice-library') {
        return audioVoiceCatalog({ modelId: String(modelId), ...textOrNothing('voicePath', voicePath) });
      }
      const { entries } = await voiceLibraryList({});
      return { voices: entries.map(({ id, name, referenceText }) => ({ id, name, referenceText })) };
    },
  ),
  row(
    'model.image_catalog',
    'Tell whether the Codex program is signed in, and list the picture models that it brings along. They depend neither on the model of the chat nor on any cloud service.',
    {},
    [],
    (_params, { codexImageCatalog }) => codexImageCatalog(),
  ),
  row(
    'model.read_text',
    'Read a text file that lies with a model, such as its description or its settings.',
    { modelId: TEXT, path: TEXT },
    ['modelId', 'path'],
    ({ modelId, path }, { modelReadText }) => modelReadText({ modelId: String(modelId), path: String(path) }),
  ),
  row(
    'model.product_inspect',
    'Check the files of a model, or with runtimeCheck whether this machine can run it.',
    {
      productId: TEXT,
      artifactId: TEXT,
      modeId: TEXT,
      loraIds: { type: 'array', items: TEXT },
      parameters: OBJECT,
      verifyContent: FLAG,
      runtimeCheck: FLAG,
    },
    [],
    (params, { modelProductInspect }) => modelProductInspect(params as never),
  ),
  row(
    'model.product_configuration',
    `Read how models are set up. Without parameters it tells the places; with a JSON pointer such as "/configuration/executionProfiles", and perhaps a recordId, it reads up to ${MODEL_CONFIGURATION_WINDOW_MAX_LENGTH} characters from offset on.`,
    { pointer: TEXT, recordId: TEXT, offset: COUNT, length: COUNT, expectedDigest: TEXT },
    [],
    async (params, { modelProductConfiguration }) =>
      modelProductConfigurationWindow(overviewOf(await modelProductConfiguration(), params), params),
  ),
  row(
    'model.product_configure',
    'Change how models are set up, on the state that was read: recordPatches [{collection, recordId, path, op: set | remove | copy-bundled, value}].',
    { ...STATE, recordPatches: { type: 'array', items: OBJECT, minItems: 1 } },
    ['expectedRevision', 'expectedDigest', 'recordPatches'],
    async (params, { modelProductConfigure }) =>
      withoutRecords(done(await modelProductConfigure(params as never))),
  ),
  row(
    'model.product_restore',
    'Bring back an earlier state of how models are set up, by the historyRef that a change has answered.',
    { ...STATE, historyRef: TEXT },
    ['expectedRevision', 'expectedDigest', 'historyRef'],
    async ({ historyRef, ...state }, { modelProductConfigure }) =>
      withoutRecords(done(await modelProductConfigure({ ...state, restoreHistoryRef: historyRef } as never))),
  ),
  row(
    'model.product_compile',
    'Check whether a model would take these settings, without running it.',
    MODEL_PRODUCT_INVOCATION_SCHEMA.properties as JsonObject,
    ['productId', 'modeId'],
    (params, { modelProductCompile }) => modelProductCompile(params),
  ),
  row(
    'model.enable_components',
    'Start the ComfyUI that this program manages, with the components that a model needs, and check them.',
    { productId: TEXT },
    ['productId'],
    async ({ productId }, backend) => ({
      ...(await checkModelRuntimeComponents(backend, await productOf(backend, productId), true)),
    }),
  ),
  row(
    'model.source_search',
    'Look for models that can be downloaded.',
    { query: TEXT },
    ['query'],
    ({ query }, { modelSourceSearch }) => modelSourceSearch({ query: String(query) }),
  ),
  row(
    'model.source_download',
    'Download a model: by its installRecipeId, or a file of a repository at a fixed revision.',
    { installRecipeId: TEXT, repoId: TEXT, revision: TEXT, filename: TEXT, licenseAccepted: FLAG },
    [],
    async (params, { modelSourceDownload }) => done(await modelSourceDownload(params)),
  ),
  row(
    'model.preflight',
    'Ask the program behind a model whether it can run it.',
    { modelId: TEXT, operation: TEXT, runProbe: FLAG, prepareSpeech: FLAG },
    ['modelId'],
    (params, { modelAdapterPreflight }) => modelAdapterPreflight(params as never),
  ),
  row(
    'model.adapter_register',
    'Register a program that runs models which nothing here can run yet.',
    { manifest: OBJECT, expectedSourceDigest: TEXT, prepareModelId: TEXT },
    ['manifest'],
    async (params, { modelAdapterRegister }) => done(await modelAdapterRegister(params)),
  ),
  row(
    'model.configure_roots',
    'Set the folders in which models are looked for.',
    { roots: { type: 'array', items: { anyOf: [TEXT, OBJECT] } } },
    ['roots'],
    async ({ roots }, { modelCatalogConfigure }) => done(await modelCatalogConfigure({ roots })),
  ),
];

/** Enough to choose what to ask for next. */
function indexOf({ models, productRegistry }: ModelCatalogView, category: string | undefined) {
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
  if (pointer !== undefined || !isObject(read)) return read;
  const { configuration, overrides: _, bundledConfiguration: __, ...state } = read;
  const collections = Object.entries(objectOf(configuration)).flatMap(([name, records]) =>
    Array.isArray(records)
      ? [{ pointer: `/configuration/${name}`, recordIds: records.map((record) => objectOf(record).id) }]
      : [],
  );
  return { ...state, collections };
}

export const MODEL_METHODS: readonly AgentMethod[] = rows;
