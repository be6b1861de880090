// Every user of a machine reaches its own addresses, and may be the first to listen at one.
import { readFile } from 'node:fs/promises';

const LISTENS = '0A';
/** Below are the system and its services. */
const FIRST_PERSON = 1000;

/** Whether another person listens there. Only Linux tells. */
export async function isPortOfOther(port: number, own = process.getuid?.()): Promise<boolean> {
  const place = `:${port.toString(16).toUpperCase().padStart(4, '0')}`;
  const table = await readFile('/proc/net/tcp', 'utf8').catch(() => '');
  return table.split('\n').some((line) => {
    const [, local = '', , state, , , , user] = line.trim().split(/\s+/);
    return state === LISTENS && local.endsWith(place) && Number(user) >= FIRST_PERSON && Number(user) !== own;
  });
}
