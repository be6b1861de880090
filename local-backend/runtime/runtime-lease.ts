// What callers hand to the runtime authority, and what they get.
import type { RuntimeSpec, RuntimeState } from './runtime-supervisor.ts';

/** The local server, and the ComfyUI that the application manages. */
export type HelperKind = 'agent-bridge' | 'comfyui';

export interface RuntimeLeaseRequest {
  kind: HelperKind;
  /** 18188 for the managed ComfyUI, 8188 for one that the user has started. */
  port?: number;
  managedRoot?: string;
  launchArgs?: string;
  /** Who the execution is for; null when no agent asked for it. */
  executionOwner?: string | null;
  /** Only the managed installation may serve the request. */
  enforceRoot?: boolean;
  disablePinnedMemoryOnWindowsRocm?: boolean;
}

export interface ProcessIdentity {
  pid: number;
  generation: number;
}

export interface RuntimeReleaseOptions {
  failedRun?: boolean;
  /** The process whose graphics context the failed run left unusable. */
  deviceFault?: ProcessIdentity;
  releaseAfterRun?: boolean;
}

export type LeasedRuntime = RuntimeState & { leaseCount: number; health?: ComfyHealth };

export type ComfyHealth =
  | { ready: false; busy?: boolean }
  | { ready: true; version: string; busy: boolean; accelerator: ComfyAccelerator };

export interface ComfyAccelerator {
  backend: 'cpu' | 'directml' | 'amd-rocm' | 'nvidia-cuda' | 'unknown';
  device?: string;
  type?: string;
  pytorchVersion?: string;
  vramTotal?: number;
  vramFree?: number;
}

/** How the authority reaches and starts ComfyUI. */
export interface ComfyAccess {
  /** A ComfyUI that doesn't answer is one that is not ready. */
  healthProbe(port: number): Promise<ComfyHealth>;
  /** Asks a ComfyUI to free what its models take. */
  releaseComfyModels(port: number): Promise<unknown>;
  comfySpec(
    managedRoot: string | undefined,
    hostPid: number,
    launchArgs: string | undefined,
    /** Without one, the launch finds the accelerator by itself. */
    detectAccelerator: (() => ComfyAccelerator & { available: true }) | undefined,
    options: { disablePinnedMemoryOnWindowsRocm: boolean },
  ): RuntimeSpec;
}
