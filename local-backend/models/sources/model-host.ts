// Where models are fetched from, and what is sent along.

import { failure } from '../../../config/contracts/failure.ts';
import { isLoopbackHost } from '../../../config/contracts/values/loopback-url.ts';

const MODEL_HOST = 'https://huggingface.co';
const USER_AGENT = 'Fabrio/0.2.0';

/** `HF_ENDPOINT` names a mirror, as for the tools of that host; it is asked without encryption on this machine only. */
export function modelHostOrigin(env: Readonly<NodeJS.ProcessEnv> = process.env): string {
  const url = URL.parse(env.HF_ENDPOINT || MODEL_HOST);
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && isLoopbackHost(url.hostname));
  if (!url || !isSafe) throw failure('MODEL_SOURCE_NETWORK_UNAVAILABLE');
  return url.origin;
}

/** The token goes to no one but the host: a redirect elsewhere drops it. */
export function requestHeaders(
  isAnonymous: boolean,
  env: Readonly<NodeJS.ProcessEnv> = process.env,
): Record<string, string> {
  const token = isAnonymous ? undefined : env.HF_TOKEN || env.HUGGING_FACE_HUB_TOKEN;
  return { 'user-agent': USER_AGENT, ...(token && { authorization: `Bearer ${token}` }) };
}
