// The address of ComfyUI as people type it, which may lie on another computer.
import type { ConnectionSettings } from '../../../config/contracts/comfy/inference-connection.ts';
import { isLoopbackHost } from '../../../config/contracts/values/loopback-url.ts';
import { withScheme } from '../../../config/contracts/values/with-scheme.ts';

type RemoteComfy = Pick<ConnectionSettings, 'remoteComfyIp' | 'remoteComfyPort' | 'remoteComfyHttps'>;

const USUAL_PORT = 8188;
const SECURE_PORT = 443;
/** Names are looked up by nobody. */
const IP_ADDRESS = /^(?:\d{1,3}(?:\.\d{1,3}){3}|\[[\da-f:.]+\])$/;

/** Nothing where the address names no other computer. */
export function remoteComfyOf(text: string): RemoteComfy | undefined {
  const url = URL.parse(withScheme(text));
  if (!url || !IP_ADDRESS.test(url.hostname) || isLoopbackHost(url.hostname)) return undefined;
  const isSecure = url.protocol === 'https:';
  return {
    remoteComfyIp: url.hostname.replace(/^\[|\]$/g, ''),
    remoteComfyPort: Number(url.port) || (isSecure ? SECURE_PORT : USUAL_PORT),
    remoteComfyHttps: isSecure,
  };
}
