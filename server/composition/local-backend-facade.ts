// The one object through which requests reach the services.

import { callService, callStore } from '../../config/contracts/operations/carry-out.ts';
import { LOCAL_BACKEND_COMMANDS } from '../../config/contracts/operations/commands.ts';
import type { Operation } from '../../config/contracts/operations/operation.ts';
import { BACKEND_CAPABILITIES } from './backend-capabilities.ts';
import type { LocalBackendServices } from './local-backend-services.ts';

export type LocalBackendFacade = ReturnType<typeof createLocalBackendFacade>;

type Closable = { dispose?(): unknown; close?(): unknown } | undefined;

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

/**
 * Services end their work (`dispose`) all at once, since each may wait for a process. What they write to closes (`close`)
 * after them, the last made first: the project store is the first. One failure keeps nothing else open; it is reported.
 */
export async function closeServices(services: object): Promise<void> {
  const members = Object.values(services).reverse() as Closable[];
  const failures: unknown[] = [];
  const attempt = async (work: () => unknown) => {
    try {
      await work();
    } catch (error) {
      failures.push(error);
    }
  };
  await Promise.all(members.map((member) => attempt(() => member?.dispose?.())));
  for (const member of members) await attempt(() => member?.close?.());
  const [first, ...others] = failures;
  for (const failure of others) console.error('[agent-bridge] closing a service failed:', failure);
  if (failures.length > 0) throw first;
}
