/*
 * Runs the lifecycle with real sockets on loopback, and checks when its port answers, which state
 * it reports and which token still lets a phone in. A helper builds the lifecycle before a small
 * upstream server and in a temporary folder, and returns what the tests need to act as a phone or
 * to wait for a state. Tests about waiting replace `setTimeout` and move the clock by hand; the
 * others run in real time. Two lifecycles over the same project folder play a server and its
 * successor, as the token, the settings and the note about phones lie in that folder.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { WebSocket, WebSocketServer } from 'ws';
import { until } from '../../journeys/until.ts';
import { openTestHome } from '../../local-backend/files/test-home.ts';
import { freePort } from '../../local-backend/processes/free-port.ts';
import { createRemoteMobileLifecycle, type RemoteMobileLifecycleOptions } from './lifecycle.ts';

/**
 * The category matters more than the numbers: a `lan` address is refused as an address from
 * outside and is still offered on the remote route, where the `overlay` one is left out.
 */
const LAN = { name: 'eth0', address: '192.168.7.5', category: 'lan' } as const;
const VPN = { name: 'wg0', address: '10.9.0.2', category: 'overlay' } as const;

/** A door on loopback, before a server that does no more than hold sockets. */
async function door(context: TestContext, options: Partial<RemoteMobileLifecycleOptions> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-phone-'));
  const upstream = createServer((_req, res) => void res.end('{}'));
  // The phones below offer a subprotocol, and a `ws` client breaks off when the server's answer
  // names none, so the first one offered is given back.
  const sockets = new WebSocketServer({ server: upstream, handleProtocols: (names) => [...names][0]! });
  await once(upstream.listen(0, '127.0.0.1'), 'listening');
  const { port: bridgePort } = upstream.address() as { port: number };
  // Chosen beforehand, so that a test can occupy this port before the door opens or expect the one
  // after it.
  const preferredRemotePort = await freePort();
  const lifecycle = createRemoteMobileLifecycle({
    bridgePort,
    bridgeSessionToken: 's'.repeat(43),
    projectRoot: folder,
    pageRoot: join(folder, 'page'),
    env: {},
    remoteHost: '127.0.0.1',
    preferredRemotePort,
    listAddresses: () => [VPN, LAN],
    disconnectGraceMs: 15_000,
    ...options,
  });
  // The lifecycle goes first, while its upstream still answers. Closing an HTTP server doesn't end
  // sockets that were upgraded, so they are terminated by hand; otherwise they could keep the test
  // process alive.
  context.after(async () => {
    await lifecycle.stop();
    for (const socket of sockets.clients) socket.terminate();
    upstream.close();
    rmSync(folder, { recursive: true, force: true });
  });
  // Asks for the port at each call, since the door may have moved to another one. Sockets with the
  // same cookie count as one phone.
  const phone = async (token: string, cookie = '') => {
    const { port } = lifecycle.status();
    const socket = new WebSocket(`ws://127.0.0.1:${port}/api/events?projectId=a`, [`ql-token.${token}`], {
      headers: cookie ? { Cookie: `fabrio-pairing-client=${cookie}` } : {},
    });
    // `once` also rejects on an `error` event, so a phone that is turned away makes this promise
    // fail instead of hang.
    await once(socket, 'open');
    return socket;
  };
  const reaches = (state: string) => until(() => lifecycle.status().state === state, state);
  return { lifecycle, folder, phone, reaches, port: preferredRemotePort };
}

/**
 * A refused connection settles both promises, because waiting for `connect` rejects on `error`
 * too. Whichever wins the race, the answer is false; the outer `catch` covers the rejection.
 */
async function isOpen(port: number): Promise<boolean> {
  const socket = connect(port, '127.0.0.1');
  const answer = await Promise.race([
    once(socket, 'connect').then(() => true),
    once(socket, 'error').then(
      () => false,
      () => false,
    ),
  ]).catch(() => false);
  socket.destroy();
  return answer;
}

test('the network is listened to only while somebody pairs a phone or one is connected', async (context) => {
  const { lifecycle, phone, port, reaches } = await door(context);
  // From here on, the grace period and the watch over the window pass only by `tick`. Sockets
  // still need real time, hence the polling in between.
  context.mock.timers.enable({ apis: ['setTimeout'] });
  assert.equal(await isOpen(port), false);
  const { token, state, addresses } = await lifecycle.openPairing();
  assert.deepEqual([state, await isOpen(port)], ['pairing', true]);
  assert.deepEqual(
    addresses.map(({ url }) => url),
    [VPN, LAN].map(({ address }) => `http://${address}:${port}/?mode=mobile#fabrio-session=${token}`),
  );
  // With no phone connected there is nobody to wait for: the door closes at once, without the
  // grace period.
  assert.equal((await lifecycle.closePairing()).state, 'stopped');
  assert.equal(await isOpen(port), false);

  // The token of the first opening is used again below. Closing the door doesn't change it.
  await lifecycle.openPairing();
  // Three sockets, two phones: the first two share this cookie and the third has none, so
  // `connectedCount` is 2.
  const cookie = 'c'.repeat(22);
  const first = await phone(token!, cookie);
  const second = await phone(token!, cookie);
  const other = await phone(token!);
  const after = await lifecycle.closePairing();
  assert.deepEqual([after.state, after.connectedCount], ['connected', 2]);
  first.close();
  other.close();
  await until(() => lifecycle.status().connectedCount === 1, 'the end of one phone');
  // Longer than the grace of 15,000 ms, but one socket is left, so no countdown may have begun.
  context.mock.timers.tick(20_000);
  assert.equal(lifecycle.status().state, 'connected');
  second.close();
  await reaches('draining');
  // One second before the end of the grace. The 20,000 ms after the return would set off a
  // countdown that had not been stopped.
  context.mock.timers.tick(14_000);
  const back = await phone(token!, cookie);
  await reaches('connected');
  context.mock.timers.tick(20_000);
  assert.equal(lifecycle.status().state, 'connected', 'a phone that comes back in time finds the door open');
  back.close();
  await reaches('draining');
  context.mock.timers.tick(15_000);
  await reaches('stopped');
  assert.equal(lifecycle.status().token, null);
  assert.equal(await isOpen(port), false);
});

test('a window that is gone leaves no door open', async (context) => {
  const { lifecycle, port } = await door(context);
  context.mock.timers.enable({ apis: ['setTimeout'] });
  await lifecycle.openPairing();
  // Each `status()` starts the wait of 180,000 ms afresh. The four looks cover 240,000 ms, so
  // without them the door would have closed within the loop.
  for (let look = 0; look < 4; look += 1) {
    context.mock.timers.tick(60_000);
    assert.equal(lifecycle.status().running, true);
  }
  context.mock.timers.tick(3 * 60_000);
  // `isRunning()` is asked here because `status()` counts as a look from the window and would
  // prolong the pairing.
  await until(() => !lifecycle.isRunning(), 'the end of the door');
  assert.equal(await isOpen(port), false);
});

test('a phone finds the server again that is started anew', async (context) => {
  const { lifecycle, phone, port } = await door(context);
  const { token } = await lifecycle.openPairing();
  // No phone has been connected yet, so there is no note to take up and the open door stays as it
  // is.
  await lifecycle.resume();
  const socket = await phone(token!);
  await lifecycle.closePairing();
  const gone = once(socket, 'close');
  await lifecycle.leave();
  await gone;
  assert.equal(await isOpen(port), false);
  // The phone was connected when the server left, so its port was noted. The door opens there
  // again without pairing and waits, which shows as `draining`.
  await lifecycle.resume();
  assert.equal(lifecycle.status().state, 'draining');
  await phone(token!);
  assert.equal(lifecycle.status().state, 'connected');
  // Whoever closes the door, or leaves it unused, finds it closed.
  await lifecycle.stop();
  await lifecycle.resume();
  assert.equal(await isOpen(port), false);
});

test('a phone finds the server again that follows one that was killed, but no door that somebody has closed', async (context) => {
  const { lifecycle, phone, folder: projectRoot } = await door(context);
  // Both share one project folder, and the first is never stopped, just as a killed server would
  // not clean up. It still holds its port, so the second one moves on to another.
  const next = await door(context, { projectRoot });
  const { token } = await lifecycle.openPairing();
  await phone(token!);
  await lifecycle.closePairing();
  // The first one says nothing of its end.
  await next.lifecycle.resume();
  assert.equal(next.lifecycle.status().state, 'draining');
  await next.phone(token!);
  // A deliberate stop removes the note that the returned phone had caused, so the `resume` after
  // it finds nothing.
  await next.lifecycle.stop();
  await next.lifecycle.resume();
  assert.equal(next.lifecycle.isRunning(), false);
});

test('a busy port makes way for the next, and a renewed code shuts out the phone that was lost', async (context) => {
  const { lifecycle, phone, port, folder } = await door(context);
  const busy = createServer();
  await once(busy.listen(port, '127.0.0.1'), 'listening');
  context.after(() => busy.close());
  const { token, port: used } = await lifecycle.openPairing();
  assert.equal(used, port + 1);
  const lost = await phone(token!);
  const dropped = once(lost, 'close');
  const renewed = await lifecycle.openPairing({ rotateToken: true });
  // 1001 is the WebSocket code for an endpoint that goes away: the renewal closes the whole door
  // before it opens one with the new token.
  assert.equal((await dropped)[0], 1001);
  assert.notEqual(renewed.token, token);
  await assert.rejects(phone(token!));

  // Nothing can take its place, as on a full disk.
  const file = join(folder, '.quillion', 'mobile-remote-token');
  assert.equal(readFileSync(file, 'utf8'), `${renewed.token}\n`);
  rmSync(file);
  // A folder with something in it can't be replaced by a file, so storing the new token fails. By
  // then the old door is closed already, and it stays closed.
  mkdirSync(join(file, 'in-the-way'), { recursive: true });
  await assert.rejects(lifecycle.openPairing({ rotateToken: true }), /原令牌仍然有效/);
  assert.equal(lifecycle.status().running, false);
  assert.equal(await isOpen(used!), false);
});

test('a renewed code shuts out the phone that was lost also where no way from other networks is set up', async (context) => {
  const { lifecycle } = await door(context);
  const { token: lost } = await lifecycle.openPairing();
  // No folder is set, so no door is started for this route. The token has to be renewed in its
  // file all the same, or the next local pairing would bring back the old one.
  const { remoteState } = await lifecycle.openPairing({ route: 'remote', rotateToken: true });
  assert.equal(remoteState, 'directory-required');
  assert.notEqual((await lifecycle.openPairing()).token, lost);
});

test('a renewed code shuts out who knows the token of the environment, also after a restart', async (context) => {
  using _home = openTestHome();
  const env = { QUILLION_REMOTE_TOKEN: 'e'.repeat(43) };
  const { lifecycle, folder: projectRoot } = await door(context, { env });
  assert.equal((await lifecycle.openPairing()).token, env.QUILLION_REMOTE_TOKEN);
  // The environment keeps the old value throughout. The renewed token must win over it, both in
  // this lifecycle and in a second one over the same folder.
  const { token: renewed } = await lifecycle.openPairing({ rotateToken: true });
  await lifecycle.stop();
  assert.equal((await lifecycle.openPairing()).token, renewed);
  await lifecycle.stop();
  const next = await door(context, { env, projectRoot });
  assert.equal((await next.lifecycle.openPairing()).token, renewed);
});

test('what stays of a pairing is checked before it is written', async (context) => {
  const { lifecycle, folder, port } = await door(context);
  // The door has to be open for the case with the LAN address: the own addresses are known only
  // together with the port that is listened on.
  await lifecycle.openPairing();
  const refused: [object, RegExp][] = [
    [{ route: 'both' }, /手机连接方式无效/],
    [{ overlayOrigin: 'phone.example.com' }, /请输入完整的穿透地址/],
    [{ overlayOrigin: 'https://a:b@phone.example.com' }, /只填写协议、主机和端口/],
    [{ overlayOrigin: 'https://phone.example.com/x' }, /只填写协议、主机和端口/],
    [{ overlayOrigin: `http://${LAN.address}:${port}` }, /该地址属于局域网/],
    [{ natpierceDirectory: 'natpierce' }, /请选择皎月连安装目录/],
    [{ natpierceDirectory: folder }, /natpierce\.exe、natpierce\.dll、network\.dll/],
  ];
  for (const [asked, reason] of refused) await assert.rejects(lifecycle.openPairing(asked), reason);
  // The default port and the final slash fall away, so what is kept is the bare origin.
  const { overlayOrigin, addresses } = await lifecycle.openPairing({
    overlayOrigin: 'https://phone.example.com:443/',
  });
  assert.equal(overlayOrigin, 'https://phone.example.com');
  assert.match(addresses[0]!.url, /^https:\/\/phone\.example\.com\/\?mode=mobile#/);

  const settings = join(folder, '.quillion', 'remote-mobile.json');
  writeFileSync(settings, '[]');
  // An empty origin is a change too. Settings that aren't an object stop it before anything is
  // written, so the file keeps its content.
  await assert.rejects(lifecycle.openPairing({ overlayOrigin: '' }), /pairing_settings_invalid/);
  assert.equal(readFileSync(settings, 'utf8'), '[]');
});

test('the way from other networks fails by itself, and the local network goes on working', async (context) => {
  const { lifecycle, folder, port } = await door(context);
  assert.equal((await lifecycle.openPairing({ route: 'remote' })).remoteState, 'directory-required');
  assert.equal(await isOpen(port), false);
  // Empty files will do, as the folder is only checked for their names.
  for (const name of ['natpierce.exe', 'natpierce.dll', 'network.dll']) writeFileSync(join(folder, name), '');
  const { remoteState, remoteError, running, addresses } = await lifecycle.openPairing({
    route: 'remote',
    natpierceDirectory: folder,
  });
  // The failed start is reported in the status and doesn't reject, so the door that was opened
  // before it stays open.
  assert.deepEqual(
    [remoteState, remoteError, running],
    ['failed', '皎月连桌面程序需要在 Windows 上启动', true],
  );
  // A private network of this computer is none of the phone's.
  assert.deepEqual(
    addresses.map(({ address }) => address),
    [LAN.address],
  );
});
