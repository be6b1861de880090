// The one object through which requests reach the services.
import { LOCAL_BACKEND_COMMANDS, LOCAL_BACKEND_COMMANDS_BY_METHOD } from '../../config/contracts/commands.ts';
import { unavailableCode, unavailableService } from '../../config/contracts/unavailable-service.ts';
import { BACKEND_CAPABILITIES } from './backend-capabilities.ts';
import type { LocalBackendServices } from './local-backend-services.ts';

export type LocalBackendFacade = ReturnType<typeof createLocalBackendFacade>;

interface Disposable {
  dispose?(): unknown;
}

/** An operation of a service that is still to come. */
type PendingOperation = (...args: unknown[]) => Promise<unknown>;
type PendingService = Record<string, PendingOperation> & Disposable;

/** Services that are still to come; each takes its own place in the service table when it is built. */
const PENDING_SERVICES = [
  'browserImportService',
  'webPageService',
  'fileService',
  'assetService',
  'mediaService',
  'mediaInspectionService',
  'vexloVideoAnalysis',
  'codexImageGenerationService',
  'dependencyService',
  'pluginService',
  'modelCatalogService',
  'modelSourceService',
  'modelAdapterService',
  'modelPackages',
  'cosyVoiceService',
  'skillCatalogService',
  'skillMarketService',
  'workflowCatalogService',
  'comfyOutputService',
  'agentSessionService',
  'snapshotStagingService',
  'artifactService',
  'directorModelCompareService',
  'clipExportService',
  'mediaTransformService',
  'mcpConnectorService',
  'hostApplicationService',
  'applicationMemoryService',
  'agentProviderSettingsService',
  'goalService',
] as const;

export function createLocalBackendFacade(services: LocalBackendServices) {
  const { projectRepository, resourceRoot, ...exposed } = services;
  const pending = Object.fromEntries(
    PENDING_SERVICES.map((member) => [member, unavailableService(unavailableCode(member))]),
  ) as Record<(typeof PENDING_SERVICES)[number], PendingService>;

  return Object.freeze({
    ...pending,
    ...exposed,
    descriptor: Object.freeze({
      kind: 'web-local-backend',
      version: 1,
      durability: 'sqlite-atomic',
      writeScope: 'canonical',
      transport: 'http+ws',
      networkBoundary: 'loopback-only',
      resourceRoot,
      enabledGenerationProviders: Object.freeze(['comfyui-frozen']),
      cloudFeatures: 'disabled',
    }),
    domains: Object.freeze([...new Set(LOCAL_BACKEND_COMMANDS.map(({ domain }) => domain))]),
    methods: Object.freeze(LOCAL_BACKEND_COMMANDS.map(({ method }) => method)),
    capabilities: BACKEND_CAPABILITIES,

    isManagedWorkspaceTarget: async (
      ...[projectId, payload]: Parameters<typeof projectRepository.isManagedWorkspaceTarget>
    ) => projectRepository.isManagedWorkspaceTarget(projectId, payload),

    async invokeCommand(method: string, payload?: unknown): Promise<unknown> {
      const command = LOCAL_BACKEND_COMMANDS_BY_METHOD.get(method);
      if (!command) throw new Error('project_method_not_allowed');
      return command.invoke(projectRepository, payload);
    },

    close: () => closeServices(services),
  });
}

/** Ends what works on projects first and the store last. One failure keeps nothing else open; the first is reported. */
export async function closeServices(services: {
  projectRepository: { close(): Promise<unknown> };
  [member: string]: unknown;
}): Promise<void> {
  const failures: unknown[] = [];
  const attempt = async (work: () => unknown) => {
    try {
      await work();
    } catch (error) {
      failures.push(error);
    }
  };
  const dispose = (member: string) =>
    attempt(() => (services[member] as Disposable | undefined)?.dispose?.());

  await Promise.all(
    ['modelAdapterService', 'comfyRunService', 'cosyVoiceService', 'modelConfigurationRefresh'].map(dispose),
  );
  for (const member of ['productRegistryRepository', 'connectionStore', 'modelCatalogRepository']) {
    await dispose(member);
  }
  await attempt(() => services.projectRepository.close());
  const [first, ...others] = failures;
  for (const failure of others) console.error('[agent-bridge] closing a service failed:', failure);
  if (failures.length > 0) throw first;
}
