// A bus of the system's own kind, and on it a stand-in for the service that keeps a machine awake.
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';

const STARTING_MS = 20_000;

export interface TestBus {
  address: string;
  process: ChildProcess;
}

export async function startBus(): Promise<TestBus> {
  // Without forking, the daemon stays the child itself, and killing the child ends the bus.
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--nopidfile', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  // The address is printed once the daemon listens, so this output also says that it is ready.
  const [address] = await once(bus.stdout!, 'data');
  return { address: String(address).trim(), process: bus };
}

export async function startPowerService({ address }: TestBus) {
  const env = { ...process.env, DBUS_SYSTEM_BUS_ADDRESS: address };
  const service = spawn('/usr/bin/python3', ['-m', 'dbusmock', '--system', '--template', 'logind'], { env });
  // An empty text means that the list couldn't be had, which the loop below takes for a service
  // that is still starting.
  const locks = () => {
    try {
      return execFileSync('systemd-inhibit', ['--list', '--no-pager'], {
        env,
        encoding: 'utf8',
        stdio: 'pipe',
      });
    } catch {
      return '';
    }
  };
  // Asks again every 50 ms for up to 20 seconds, then goes on without an error.
  for (const end = Date.now() + STARTING_MS; locks() === '' && Date.now() < end; ) await sleep(50);
  return { process: service, isKeptAwake: () => locks().includes('Fabrio') };
}
