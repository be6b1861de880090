// The settings that may be edited as a list of changes, and how each is read and written by the service that owns it.
import { failure } from '../../../../config/contracts/failure.ts';
import {
  equalJson,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  pick,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { DEFAULT_INFERENCE_CONNECTION } from '../../../comfy/settings/inference-connection.ts';
import { normalizeModelRoots } from '../../../models/catalogue/catalog-state.ts';
import { type ProductSnapshot, productConfigurationWrite } from './product-write.ts';
import { type ProviderSettings, providersValue, providerWrite } from './provider-write.ts';

export interface ResourceContext {
  [key: string]: string;
}

export interface ResourceState {
  value: unknown;
  /** What its owner compares before it writes; without one the value itself. */
  marker?: unknown;
  /**
   * Without one the service derives a schema from the value.
   */
  schema?: unknown;
  metadata?: unknown;
  /**
   * Such a state can still be read, but the service refuses an update of it.
   */
  readOnly?: boolean;
}

/**
 * The current state is the one read right before the write, after it was found equal to the
 * reader's snapshot. Its marker is therefore fresh enough to hand to the owner.
 */
export interface ResourceWrite {
  next: unknown;
  current: ResourceState;
  context: ResourceContext;
}

export interface ResourceDefinition {
  readonly resource: string;
  readonly label: string;
  /**
   * Names the texts that pick one of many, such as the id of a workflow. The service requires them
   * all and accepts no others.
   */
  readonly contextKeys?: readonly string[];
  /** Whether its owner refuses a write on an outdated state, or only this service does. */
  readonly protection: 'original-domain-cas' | 'read-before-write';
  read(context: ResourceContext): Promise<ResourceState>;
  /**
   * A refusal may be thrown or answered with ok false. Of a successful answer the service passes
   * on pending and historyRef.
   */
  write(change: ResourceWrite): Promise<unknown>;
  /** Whether what was read back is what was written, where its owner puts it into a form of its own. */
  isWritten?(actual: unknown, next: unknown): boolean;
  /** When a change takes effect, unless at once. */
  readonly activation?: string;
}

type Answered = Promise<unknown> | unknown;

/** The owners of the settings. One that isn't there can't be read. */
export interface ResourceOwners {
  comfy: {
    readManagedRoot(): Answered;
    writeManagedRoot(value: JsonObject): Answered;
    readLaunchArgs(): Answered;
    writeLaunchArgs(value: JsonObject): Answered;
    readConnection(): Answered;
    writeConnection(value: JsonObject): Answered;
  };
  models: {
    readConfiguration(): Answered;
    configure(change: JsonObject): Answered;
    productConfiguration(): Promise<ProductSnapshot>;
    configureProducts(request: unknown): Answered;
  };
  /**
   * May be absent, as the providers may. Their reads then fail, so no snapshot arises and their
   * writes aren't reached.
   */
  adapters?: { catalog(): Answered; register(manifest: unknown, expected: object): Answered } | undefined;
  workflows: {
    list(): Answered;
    detail(request: { id: string; includeGraph: boolean }): Answered;
    rewriteGraph(request: { id: string; graph: unknown; expectedSourceSha256: string }): Answered;
  };
  market: { getConfig(): Answered; configure(value: unknown): Answered };
  connectors: { configuration(): Answered; configure(value: JsonObject): Answered };
  providers?: ProviderSettings | undefined;
}

/**
 * Revision and digest go together: a difference in either one counts as a change.
 */
const markerOf = ({ revision, sourceDigest }: ProductSnapshot) => [revision, sourceDigest];

const COSY_SCHEMA = 'fabrio.cosyvoice.runtime.v1';
const NEXT_START = 'next-managed-backend-start';

export const adapterConfigurations = async (adapters: ResourceOwners['adapters']): Promise<JsonObject[]> =>
  listOf(objectOf(await adapters?.catalog()).adapterConfigurations).filter(isObject);

export function createConfigurationResourceDefinitions(
  owners: ResourceOwners,
): readonly ResourceDefinition[] {
  const { comfy, models, workflows, market, connectors } = owners;
  // A function and not a value, so each read asks the owner again; a value kept from creation
  // would hide later changes.
  const modelSettings = async () => objectOf(await models.readConfiguration());
  const launchText = async () => textOf(objectOf(await comfy.readLaunchArgs()).text);

  return [
    {
      resource: 'comfy-root',
      label: '生成后端目录',
      protection: 'read-before-write',
      activation: NEXT_START,
      read: async () => ({ value: { root: textOf(objectOf(await comfy.readManagedRoot()).root) } }),
      // The flag stands after the spread, so a field of the same name in the edit can't replace
      // it.
      write: async ({ next }) => comfy.writeManagedRoot({ ...objectOf(next), mustStart: true }),
    },
    {
      resource: 'comfy-args',
      label: '生成后端启动参数',
      protection: 'original-domain-cas',
      activation: NEXT_START,
      async read() {
        // The list of arguments is what gets edited; the text they are stored as serves as the
        // marker.
        const { args, text } = objectOf(await comfy.readLaunchArgs());
        return { value: { args: listOf(args) }, marker: text };
      },
      write: async ({ next }) =>
        comfy.writeLaunchArgs({ args: objectOf(next).args, expectedText: await launchText() }),
    },
    {
      resource: 'connection',
      label: '生成后端连接',
      protection: 'read-before-write',
      async read() {
        const read = objectOf(await comfy.readConnection());
        // The owner may answer with the settings wrapped or bare; both end in the same value.
        const settings = isObject(read.settings) ? read.settings : read;
        // Fields that the defaults don't know are dropped, so they can be neither seen nor
        // compared.
        return { value: pick(settings, Object.keys(DEFAULT_INFERENCE_CONNECTION)) };
      },
      // The defaults lie beneath the edit, so a field removed from it returns to its default. The
      // last flag can't be overridden by the edit.
      write: async ({ next }) =>
        comfy.writeConnection({ ...DEFAULT_INFERENCE_CONNECTION, ...objectOf(next), fromAgent: true }),
    },
    {
      resource: 'model-roots',
      label: '模型目录',
      protection: 'read-before-write',
      read: async () => ({ value: { roots: listOf((await modelSettings()).roots) } }),
      write: async ({ next }) => models.configure({ roots: objectOf(next).roots }),
      // The owner stores the roots in normalized form, so the wanted ones are normalized before
      // comparing. Without that, a root merely written differently would be reported as
      // unverified. The order of the roots counts.
      isWritten: (actual, next) =>
        JSON.stringify(objectOf(actual).roots) === JSON.stringify(normalizeModelRoots(objectOf(next).roots)),
    },
    {
      resource: 'cosy',
      label: '声音克隆运行环境',
      protection: 'original-domain-cas',
      async read() {
        const audio = objectOf((await modelSettings()).audioClone);
        // What was configured comes first, then what is in effect. With neither, a value holding
        // just the schema name lets a runtime that was never configured be edited too.
        const value = audio.configuration ?? audio.effectiveConfiguration ?? { $schema: COSY_SCHEMA };
        // Without a digest the marker is null, and the write hands that same null to the owner as
        // the expected digest.
        return { value, marker: audio.sourceDigest ?? null, schema: audio.schema };
      },
      write: async ({ next, current }) =>
        models.configure({ audioClone: { configuration: next, expectedDigest: current.marker } }),
    },
    {
      resource: 'market',
      label: '技能市场',
      protection: 'read-before-write',
      read: async () => ({ value: await market.getConfig() }),
      write: async ({ next }) => market.configure(next),
    },
    {
      resource: 'adapter',
      label: '模型接入配置',
      contextKeys: ['adapterId'],
      protection: 'original-domain-cas',
      async read({ adapterId }) {
        const known = await adapterConfigurations(owners.adapters);
        const stored = known.find((entry) => entry.adapterId === adapterId);
        // An unknown adapter fails on reading, so there is no snapshot from which a write could
        // start.
        if (!stored) throw failure('CONFIGURATION_ADAPTER_NOT_FOUND');
        return { value: stored.configuration, marker: stored.sourceDigest };
      },
      async write({ next, current }) {
        // The context names the adapter to change, so the edited manifest may not carry the id of
        // another.
        if (objectOf(next).id !== objectOf(current.value).id) {
          throw failure('CONFIGURATION_ADAPTER_ID_IMMUTABLE');
        }
        // The write follows a successful read, which isn't possible without adapters, so the owner
        // is present here.
        return owners.adapters!.register(next, { expectedSourceDigest: current.marker });
      },
    },
    {
      resource: 'products',
      label: '模型与工作流绑定',
      protection: 'original-domain-cas',
      async read() {
        const products = await models.productConfiguration();
        return { value: products.configuration, marker: markerOf(products) };
      },
      async write({ next, current }) {
        // Read once more because the smallest write is worked out from the overrides, which the
        // state doesn't hold. The marker is compared again, since the products may have changed
        // after the service looked: revision 1 in the state against 2 here is refused.
        const products = await models.productConfiguration();
        if (!equalJson(markerOf(products), current.marker)) throw failure('CONFIGURATION_RESOURCE_CHANGED');
        return models.configureProducts(productConfigurationWrite(next, products));
      },
    },
    {
      resource: 'providers',
      label: '语言模型服务商',
      protection: 'read-before-write',
      async read() {
        const state = await owners.providers?.publicState();
        // An undefined value makes the service report the resource as unavailable.
        if (!state) return { value: undefined };
        // The reader learns whether a key is stored, not the key. Anything but true counts as not
        // configured.
        const credentials = state.providers.map(({ id, credentialConfigured }) => ({
          id,
          configured: credentialConfigured === true,
        }));
        return { value: providersValue(state), metadata: { credentials } };
      },
      // The current value is the baseline from which the write finds out which providers to save
      // and which to remove.
      write: async ({ next, current }) => providerWrite(owners.providers!, next, current.value),
    },
    {
      resource: 'mcp',
      label: '外部工具连接',
      protection: 'original-domain-cas',
      async read() {
        const { configuration, sourceDigest, available } = objectOf(await connectors.configuration());
        // Availability is metadata and not part of the value, so it can't be edited and its change
        // doesn't count as a conflict.
        return { value: configuration, marker: sourceDigest, metadata: { available } };
      },
      write: async ({ next, current }) =>
        connectors.configure({ configuration: next, expectedDigest: current.marker }),
    },
    {
      resource: 'workflow',
      label: '自定义生成流程',
      contextKeys: ['id'],
      protection: 'original-domain-cas',
      async read({ id = '' }) {
        const { graph, source_sha256, title, format, agent_enabled } = objectOf(
          await workflows.detail({ id, includeGraph: true }),
        );
        // Since a write reads first, this also stops the change of a workflow that was closed to
        // agents after the snapshot was taken.
        if (agent_enabled !== true) throw failure('workflow_agent_disabled');
        return {
          value: graph,
          marker: source_sha256,
          metadata: { id, title, format },
          readOnly: !isWritableWorkflow(id),
        };
      },
      async write({ next, current, context: { id = '' } }) {
        const expectedSourceSha256 = textOf(current.marker);
        const answer = objectOf(await workflows.rewriteGraph({ id, graph: next, expectedSourceSha256 }));
        // The place where the owner kept the earlier graph leaves as historyRef, the name under
        // which the service passes it to the caller.
        return { ...answer, historyRef: answer.keptAt };
      },
    },
  ];
}

/** The user's own; the shipped ones come back with every update. */
export const isWritableWorkflow = (id: unknown): boolean => textOf(id).startsWith('user:');
