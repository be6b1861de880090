// How long the requests of one process to the local server may take.
import { ROUTES } from './route-table.ts';

export const ORDINARY_BRIDGE_TIMEOUT_MS = 900_000;

const LONG_MEDIA = { fallback: 3_600_000, minimum: 300_000, maximum: 14_400_000 };
const BRIDGE_GRACE_MS = 120_000;

type Environment = Readonly<Record<string, string | undefined>>;

/** The most that one media operation may take. */
export function longMediaTimeoutMs(environment: Environment = {}): number {
  const value = Number(environment.FABRIO_LONG_MEDIA_TIMEOUT_MS);
  if (!(Number.isFinite(value) && value > 0)) return LONG_MEDIA.fallback;
  return Math.min(LONG_MEDIA.maximum, Math.max(LONG_MEDIA.minimum, Math.trunc(value)));
}

/** Nothing for a request that may take as long as its connection lives. */
export function bridgeRequestTimeoutMs(
  pathname: string,
  method = 'GET',
  environment?: Environment,
): number | undefined {
  const [path = ''] = pathname.split('?', 1);
  const timeout = ROUTES.find(method.toUpperCase(), path)?.operation.timeout ?? ORDINARY_BRIDGE_TIMEOUT_MS;
  if (timeout === 'none') return undefined;
  return timeout === 'long-media' ? longMediaTimeoutMs(environment) + BRIDGE_GRACE_MS : timeout;
}
