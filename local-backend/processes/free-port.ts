// A port of this machine that nobody uses, for tests.
import { once } from 'node:events';
import { createServer } from 'node:http';

/** Connections on their way out are given ports from 32768 upwards: one of those may be gone after a restart. */
const [LOWEST, HIGHEST] = [12_000, 32_000];

export async function freePort(): Promise<number> {
  for (;;) {
    const port = LOWEST + Math.floor(Math.random() * (HIGHEST - LOWEST));
    const probe = createServer().listen(port, '127.0.0.1');
    const isFree = await once(probe, 'listening').then(
      () => true,
      () => false,
    );
    if (!isFree) continue;
    probe.close();
    await once(probe, 'close');
    return port;
  }
}
