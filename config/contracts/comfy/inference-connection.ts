// Where generations of this machine go, and which models they were made with.
import type { MediaRouteSettings } from '../models/media-routes.ts';
import { loose, type Of, optional, record } from '../schema.ts';

export const INFERENCE_MODES = ['local-comfyui', 'local-adapter', 'remote-comfyui'] as const;

export interface ConnectionSettings {
  inferenceServiceMode: (typeof INFERENCE_MODES)[number];
  localComfyUrl: string;
  remoteComfyIp: string;
  remoteComfyPort: number;
  remoteComfyHttps: boolean;
  remoteComfyTokenEnv: string;
}

/** What ComfyUI is started with: one argument a line, or a list of them. */
export const LAUNCH_ARGS_CHANGE = record({
  text: optional(loose<string>()),
  args: optional(loose<readonly string[]>()),
  /** As it was read; others may have changed it since. */
  expectedText: optional(loose<string>()),
});
export type LaunchArgsChange = Of<typeof LAUNCH_ARGS_CHANGE>;

/** None where the program looks for one by itself. */
export const MANAGED_ROOT_CHANGE = record({
  root: optional(loose<string>()),
  /** Refuses a folder from which no ComfyUI can be started. */
  mustStart: optional(loose<boolean>()),
});
export type ManagedRootChange = Of<typeof MANAGED_ROOT_CHANGE>;

export interface ReadConnection extends ConnectionSettings {
  /** Absent while the settings lead nowhere. */
  serviceId?: string;
  /** Nobody typed the local address in: a ComfyUI that runs there was found. */
  isFoundComfy?: boolean;
  mediaModelRoutes?: MediaRouteSettings;
  /** No phone that was paired until then belongs here any more. */
  phonesLeftAt?: number;
  configured: boolean;
}
