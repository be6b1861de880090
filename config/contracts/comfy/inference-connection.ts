// Where generations of this machine go, and which models they were made with.
import type { MediaRouteSettings } from '../models/media-routes.ts';

export const INFERENCE_MODES = ['local-comfyui', 'local-adapter', 'remote-comfyui'] as const;

export interface ConnectionSettings {
  inferenceServiceMode: (typeof INFERENCE_MODES)[number];
  localComfyUrl: string;
  remoteComfyIp: string;
  remoteComfyPort: number;
  remoteComfyHttps: boolean;
  remoteComfyTokenEnv: string;
}

export interface ReadConnection extends ConnectionSettings {
  /** Absent while the settings lead nowhere. */
  serviceId?: string;
  /** Nobody typed the local address in: a ComfyUI that runs there was found. */
  isFoundComfy?: boolean;
  mediaModelRoutes?: MediaRouteSettings;
  configured: boolean;
}
