/*
 * Tries the tray, the keyring check and the power lock over buses of its own, where the test
 * itself plays the panel or the keeper of keys. The code under test finds its bus through
 * environment variables, so the order matters: an address is set before anything connects. One
 * session bus serves the whole run, and a test that points elsewhere puts the address back. The
 * processes gather in one list and are killed after the last test.
 */
import assert from 'node:assert/strict';
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, before, test } from 'node:test';
import { Message, sessionBus, Variant } from '@jellybrick/dbus-next';
import { until } from '../../../journeys/until.ts';
import { lacksKeyring } from './keyring-presence.ts';
import { createPower } from './power.ts';
import { exported } from './status-item.ts';
import { startBus, startPowerService, type TestBus } from './test-power-service.ts';
import { createTray } from './tray.ts';

const running: ChildProcess[] = [];
/**
 * A copy, because the tests change process.env in place.
 */
const environment = { ...process.env };

async function openBus(): Promise<TestBus> {
  const bus = await startBus();
  running.push(bus.process);
  return bus;
}

before(async () => {
  process.env.DBUS_SESSION_BUS_ADDRESS = (await openBus()).address;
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
    onClick: () => void told.push('click'),
  });
  const told: string[] = [];
  // The bus is there, but nobody owns the watcher's name yet, so the registration fails and show
  // gives null.
  assert.equal(await createTray('Fabrio').show(options(told)), null, 'no panel, no tray');

  const panel = sessionBus();
  const registered: string[] = [];
  // With void the method returns nothing, in keeping with its missing outSignature; push alone
  // would return a number.
  const watcher = { RegisterStatusNotifierItem: (service: string) => void registered.push(service) };
  const members = { methods: { RegisterStatusNotifierItem: { inSignature: 's' } } };
  panel.export('/StatusNotifierWatcher', exported('org.kde.StatusNotifierWatcher', watcher, members));
  await panel.requestName('org.kde.StatusNotifierWatcher', 0);

  // show settles only after the watcher has replied, so registered[0] is filled from here on.
  const icon = await createTray('Fabrio').show(options(told));
  assert.ok(icon);
  const ask = (path: string, member: string, signature: string, body: unknown[]) => {
    // Cuts at the last dot: com.canonical.dbusmenu.GetLayout becomes the interface
    // com.canonical.dbusmenu and the member GetLayout.
    const [iface, name] = [member.slice(0, member.lastIndexOf('.')), member.split('.').at(-1)!];
    return panel.call(
      new Message({ destination: registered[0]!, path, interface: iface, member: name, signature, body }),
    );
  };
  const layout = await ask('/MenuBar', 'com.canonical.dbusmenu.GetLayout', 'iias', [0, -1, []]);
  // The first entry is 1 and the separator 2, so 3 is the one that quits.
  const clicked = [3, 'clicked', new Variant('i', 0), 0];
  await ask('/MenuBar', 'com.canonical.dbusmenu.Event', 'isvu', clicked);
  await ask('/StatusNotifierItem', 'org.kde.StatusNotifierItem.Activate', 'ii', [0, 0]);
  assert.match(JSON.stringify(layout?.body), /显示 Fabrio[\s\S]*separator[\s\S]*退出/);
  // Each request was answered before this line, so both handlers have run, in the order of the
  // calls.
  assert.deepEqual(told, ['quit', 'click']);
  icon.remove();
  panel.disconnect();
});

test('a session bus that is gone, or silent, keeps nobody waiting', async (t) => {
  const sockets: Socket[] = [];
  // Takes connections and never writes a word. They are kept because closing a server doesn't end
  // those already open.
  const silent = createServer((socket) => sockets.push(socket.on('error', () => {})));
  const path = join(mkdtempSync(join(tmpdir(), 'fabrio-bus-')), 'bus');
  silent.listen(path);
  await once(silent, 'listening');
  const { DBUS_SESSION_BUS_ADDRESS: address } = process.env;
  t.after(() => {
    process.env.DBUS_SESSION_BUS_ADDRESS = address;
    for (const socket of sockets) socket.destroy();
    silent.close();
    rmSync(dirname(path), { recursive: true });
  });
  const options = { icon: '/fabrio.png', tooltip: 'Fabrio', menu: [], onClick() {} };
  // At the first address nobody listens, so connecting fails; at the second it succeeds, and only
  // the time limit ends the wait.
  for (const each of ['/nowhere', path]) {
    process.env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${each}`;
    assert.equal(await createTray('Fabrio').show(options), null);
    assert.equal(await lacksKeyring(), false, 'nobody has said so');
  }
});

test('only where nobody keeps keys the browser keeps its own', async (t) => {
  const bus = await openBus();
  const { DBUS_SESSION_BUS_ADDRESS: address } = process.env;
  t.after(() => {
    process.env.DBUS_SESSION_BUS_ADDRESS = address;
  });
  process.env.DBUS_SESSION_BUS_ADDRESS = bus.address;
  const keyring = sessionBus();
  // The path / is how the service says that an alias has no collection. ReadAlias reads the
  // variable at each call, so a new value below changes the answer without a new export.
  let collection = '/';
  const members = { methods: { ReadAlias: { inSignature: 's', outSignature: 'o' } } };
  const service = exported('org.freedesktop.Secret.Service', { ReadAlias: () => collection }, members);
  keyring.export('/org/freedesktop/secrets', service);
  await keyring.requestName('org.freedesktop.secrets', 0);
  assert.equal(await lacksKeyring(), true, 'it would ask for the password of a new one');
  collection = '/org/freedesktop/secrets/collection/login';
  assert.equal(await lacksKeyring(), false);
  keyring.disconnect();
});

test('the system stays awake until the lock is released', async () => {
  const bus = await openBus();
  process.env.DBUS_SYSTEM_BUS_ADDRESS = bus.address;
  const power = createPower('Fabrio');
  // This bus has no power service yet; the same power object gets its lock once one has started.
  assert.equal(await power.preventSuspend(), null, 'no service, no lock');

  const { process: service, isKeptAwake } = await startPowerService(bus);
  running.push(service);
  const held = await power.preventSuspend();
  assert.ok(held?.isRunning());
  assert.ok(isKeptAwake());
  held?.release();
  // The lock may take a moment to go, so the list is asked for repeatedly.
  await until(() => !isKeptAwake(), 'sleep');
});
