// The one object through which requests reach the services.

import { callService, callStore } from '../../config/contracts/operations/carry-out.ts';
import { LOCAL_BACKEND_COMMANDS } from '../../config/contracts/operations/commands.ts';
import type { Operation } from '../../config/contracts/operations/operation.ts';
import { BACKEND_CAPABILITIES } from './backend-capabilities.ts';
import type { LocalBackendServices } from './local-backend-services.ts';

export type LocalBackendFacade = ReturnType<typeof createLocalBackendFacade>;

interface Disposable {
  dispose?(): unknown;
}

export function createLocalBackendFacade(services: LocalBackendServices) {
  const { projectRepository, resourceRoot, ...exposed } = services;

  return Object.freeze({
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

    /** Carries out an operation: by its service where it names one, otherwise by the project store. */
    async answer(operation: Operation, payload?: unknown): Promise<unknown> {
      return operation.service
        ? callService(operation, services, payload)
        : callStore(operation, projectRepository, payload);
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
    [
      'mediaTransformService',
      'clipExportService',
      'modelAdapterService',
      'modelSourceService',
      'comfyRunService',
      'cosyVoiceService',
      'modelConfigurationRefresh',
      'goalService',
    ].map(dispose),
  );
  for (const member of ['productRegistryRepository', 'connectionStore', 'modelCatalogRepository']) {
    await dispose(member);
  }
  await attempt(() => services.projectRepository.close());
  const [first, ...others] = failures;
  for (const failure of others) console.error('[agent-bridge] closing a service failed:', failure);
  if (failures.length > 0) throw first;
}
