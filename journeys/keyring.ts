// A keyring of the desktop, unlocked, as it is after a person has logged in.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { until } from './until.ts';

/** Told on the way to the desktop's services. */
const START =
  'echo "$DBUS_SESSION_BUS_ADDRESS"; exec gnome-keyring-daemon --foreground --unlock --components=secrets';

/** Nothing starts by itself in it: services of a desktop would put file systems of their own into the folder. */
const SESSION = `<busconfig>
  <type>session</type>
  <listen>unix:tmpdir=/tmp</listen>
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/>
    <allow eavesdrop="true"/>
    <allow own="*"/>
  </policy>
</busconfig>`;

/** Its files lie in the folder. A program finds it by the environment. */
export async function openKeyring(folder: string) {
  const configuration = join(folder, 'session.conf');
  writeFileSync(configuration, SESSION);
  const session = spawn('dbus-run-session', [`--config-file=${configuration}`, '--', 'sh', '-c', START], {
    env: { ...process.env, HOME: folder, XDG_RUNTIME_DIR: folder, XDG_DATA_HOME: folder },
    stdio: ['pipe', 'pipe', 'ignore'],
    detached: true,
  });
  session.stdin.end('password');
  const [address] = await once(createInterface({ input: session.stdout }), 'line');
  const environment = { DBUS_SESSION_BUS_ADDRESS: String(address) };
  const question = ['--session', '--print-reply', '--dest=org.freedesktop.DBus', '/'];
  const name = ['org.freedesktop.DBus.NameHasOwner', 'string:org.freedesktop.secrets'];
  const env = { ...process.env, ...environment };
  const isOpen = () =>
    execFileSync('dbus-send', [...question, ...name], { env, encoding: 'utf8' }).includes('true');
  await until(isOpen, 'the keyring');
  return {
    environment,
    close() {
      process.kill(-session.pid!, 'SIGKILL');
    },
  };
}
