// A certificate for this machine alone, with which tests play services that must be reached over https.
import { readFileSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { createServer, type Server } from 'node:https';
import { join } from 'node:path';

/** To be named in `NODE_EXTRA_CA_CERTS` of whoever asks. */
export const LOOPBACK_CERTIFICATE = join(import.meta.dirname, 'loopback.crt');

export function createHttpsServer(listener: RequestListener): Server {
  const key = readFileSync(join(import.meta.dirname, 'loopback.key'));
  return createServer({ key, cert: readFileSync(LOOPBACK_CERTIFICATE) }, listener);
}
