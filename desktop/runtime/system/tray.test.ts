import assert from 'node:assert/strict';
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { after, before, test } from 'node:test';
import { sessionBus } from '@jellybrick/dbus-next';
import { createPower } from './power.ts';
import { exported } from './status-item.ts';
import { createTray } from './tray.ts';

const running: ChildProcess[] = [];
const environment = { ...process.env };

/** A bus of its own, and its address. */
async function startBus(): Promise<string> {
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--nopidfile', '--print-address'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  running.push(bus);
  const [address] = await once(bus.stdout!, 'data');
  return String(address).trim();
}

before(async () => {
  process.env.DBUS_SESSION_BUS_ADDRESS = await startBus();
});
after(() => {
  for (const child of running) child.kill();
  process.env = environment;
});

test('a tray shows the icon with its menu, and tells of clicks', async () => {
  const options = (told: string[]) => ({
    icon: '/usr/share/fabrio/fabrio.png',
    tooltip: 'Fabrio',
    menu: [
      [{ label: '显示 Fabrio', run: () => told.push('show') }],
      [{ label: '退出', run: () => told.push('quit') }],
    ],
    onClick: () => told.push('click'),
  });
  const told: string[] = [];
  assert.equal(await createTray('Fabrio').show(options(told)), null, 'no panel, no tray');

  const panel = sessionBus();
  const registered: string[] = [];
  const watcher = { RegisterStatusNotifierItem: (service: string) => void registered.push(service) };
  const members = { methods: { RegisterStatusNotifierItem: { inSignature: 's' } } };
  panel.export('/StatusNotifierWatcher', exported('org.kde.StatusNotifierWatcher', watcher, members));
  await panel.requestName('org.kde.StatusNotifierWatcher', 0);

  const icon = await createTray('Fabrio').show(options(told));
  assert.ok(icon);
  const asked = new Promise<string>((resolve) => {
    // The answers come from this very process, so it can't stand still meanwhile.
    const child = spawn('sh', [
      '-c',
      `gdbus call --session --dest ${registered[0]} --object-path /MenuBar --method com.canonical.dbusmenu.GetLayout 0 -- -1 '[]'
       gdbus call --session --dest ${registered[0]} --object-path /MenuBar --method com.canonical.dbusmenu.Event 3 clicked '<0>' 0
       gdbus call --session --dest ${registered[0]} --object-path /StatusNotifierItem --method org.kde.StatusNotifierItem.Activate 0 0`,
    ]);
    let text = '';
    child.stdout.on('data', (data) => {
      text += data;
    });
    child.once('close', () => resolve(text));
  });
  assert.match(await asked, /显示 Fabrio[\s\S]*separator[\s\S]*退出/);
  assert.deepEqual(told, ['quit', 'click']);
  icon.remove();
  panel.disconnect();
});

test('the system stays awake until the lock is released', async () => {
  process.env.DBUS_SYSTEM_BUS_ADDRESS = await startBus();
  const power = createPower('Fabrio');
  assert.equal(await power.preventSuspend(), null, 'no service, no lock');

  running.push(spawn('/usr/bin/python3', ['-m', 'dbusmock', '--system', '--template', 'logind']));
  const locks = () => {
    try {
      return execFileSync('systemd-inhibit', ['--list', '--no-pager'], { encoding: 'utf8', stdio: 'pipe' });
    } catch {
      return '';
    }
  };
  const until = async (isSo: () => boolean) => {
    for (const end = Date.now() + 10_000; !isSo() && Date.now() < end; ) {
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    return isSo();
  };
  assert.ok(await until(() => locks() !== ''), 'the stand-in for the service answers');
  const held = await power.preventSuspend();
  assert.ok(held?.isRunning());
  assert.match(locks(), /Fabrio/);
  held?.release();
  assert.ok(await until(() => !locks().includes('Fabrio')));
});
