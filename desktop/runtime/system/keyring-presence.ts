// Whether the browser finds a keyring for the logins of web pages. Where there is none it would ask its user for the password
// of a new one, before anything of the application is to be seen.
import { Message } from '@jellybrick/dbus-next';
import { openSessionBus, type SessionBus } from './session-bus.ts';

const BUS = 'org.freedesktop.DBus';
const SECRETS = 'org.freedesktop.secrets';
const WALLET = /^org\.kde\.kwalletd\d*$/;
const NOBODY = '/';

/**
 * Only a certain "no" counts: with a keyring that is merely late, logins that were saved in it would be lost. Asks nobody
 * anything.
 */
export async function lacksKeyring(): Promise<boolean> {
  if (process.platform !== 'linux') return false;
  const session = openSessionBus();
  if (!session) return false;
  try {
    const names = await Promise.all(
      ['ListNames', 'ListActivatableNames'].map((list) => namesOf(session, list)),
    );
    const known = names.flat();
    if (known.some((name) => WALLET.test(name))) return false;
    return !known.includes(SECRETS) || (await defaultCollection(session)) === NOBODY;
  } catch {
    return false;
  } finally {
    session.bus.disconnect();
  }
}

async function namesOf({ call }: SessionBus, member: string): Promise<string[]> {
  const [names] = await call(
    new Message({ destination: BUS, path: '/org/freedesktop/DBus', interface: BUS, member }),
  );
  return names as string[];
}

async function defaultCollection({ call }: SessionBus): Promise<unknown> {
  const [path] = await call(
    new Message({
      destination: SECRETS,
      path: '/org/freedesktop/secrets',
      interface: 'org.freedesktop.Secret.Service',
      member: 'ReadAlias',
      signature: 's',
      body: ['default'],
    }),
  );
  return path;
}
