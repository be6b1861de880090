// What the host knows of the helpers of this application: those that run, those that could, and how the last ones ended.
import {
  COMFY_EXTERNAL_PORT,
  COMFY_MANAGED_PORT,
  type ComfyHealth,
} from '../../local-backend/comfy/comfy-access.ts';
import { probeComfy } from '../../local-backend/comfy/comfy-health.ts';
import type {
  RuntimeAuthority,
  RuntimeAuthoritySnapshot,
} from '../../local-backend/comfy/runtime-authority.ts';
import { planPackagedRuntime, type RuntimePlan } from '../../local-backend/runtime/runtime-plan.ts';
import { planDirectorComparisonRuntime } from '../media/director/comparison-worker.ts';
import type { CrashRecoveryManager } from '../release/crashes/crash-recovery.ts';
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts';
import { AGENT_BRIDGE, SERVER_ENTRY } from './server-process/server-child.ts';

/**
 * Adds to the authority's snapshot what it is given here: the plans, the answers of both ports and
 * the crash recovery state.
 */
export interface DesktopRuntimeStatus extends RuntimeAuthoritySnapshot {
  packaged: boolean;
  plans: RuntimePlan[];
  comfyHealth: { managed: ComfyHealth; external: ComfyHealth };
  crashRecovery: ReturnType<CrashRecoveryManager['status']>;
}

/**
 * Asks only for the members that are read, so a caller can pass small plain objects.
 */
export interface RuntimeStatusSources {
  app: Pick<DesktopRuntime['app'], 'isPackaged' | 'path'>;
  runtimeAuthority: Pick<RuntimeAuthority, 'snapshot'>;
  crashRecovery: Pick<CrashRecoveryManager, 'status'>;
}

/**
 * Rejects as a whole if either probe rejects; no partial status is returned.
 */
export async function readRuntimeStatus(sources: RuntimeStatusSources): Promise<DesktopRuntimeStatus> {
  const { app, runtimeAuthority, crashRecovery } = sources;
  // The probes run one after the other, so their waiting times add up.
  const managed = await probeComfy(COMFY_MANAGED_PORT);
  const external = await probeComfy(COMFY_EXTERNAL_PORT);
  // Snapshot and crash recovery state are read only after both probes have ended, with no wait
  // between them, so neither is older than the health results. The snapshot is spread first: a
  // field of the same name below would replace its value.
  return {
    ...runtimeAuthority.snapshot(),
    packaged: app.isPackaged,
    plans: packagedRuntimePlans(app),
    comfyHealth: { managed, external },
    crashRecovery: crashRecovery.status(),
  };
}

/** The helpers that come with the application, and what of them is missing. */
export function packagedRuntimePlans(app: RuntimeStatusSources['app']): RuntimePlan[] {
  // One folder serves as both application and resources path, so a plan resolves to the same place
  // whichever of the two its root kind selects.
  const folder = app.path('app');
  const places = { isPackaged: app.isPackaged, appPath: folder, resourcesPath: folder };
  return [
    planPackagedRuntime({
      ...places,
      name: AGENT_BRIDGE,
      kind: 'provider-bridge',
      rootKind: 'app',
      entries: { entry: SERVER_ENTRY },
    }),
    planDirectorComparisonRuntime(app),
    planPackagedRuntime({
      ...places,
      name: 'project-archive',
      kind: 'archive-helper',
      entries: { manifest: 'archive/runtime-manifest.json' },
    }),
  ];
}
