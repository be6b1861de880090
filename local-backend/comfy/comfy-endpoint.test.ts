import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  assertComfyEndpoint,
  type ComfyEndpoint,
  comfyFetch,
  type RemoteComfyEndpoint,
  remoteConnectionPlan,
  remoteEndpoint,
} from './comfy-endpoint.ts';

/**
 * The port is `unknown` because settings may hold it as text or as a number that is no port.
 */
const settings = (remoteComfyIp: string, remoteComfyHttps = false, remoteComfyPort: unknown = 8188) => ({
  remoteComfyIp,
  remoteComfyPort,
  remoteComfyHttps,
});

test('a remote ComfyUI is at an address that the user typed in, and in public only with https', () => {
  const answers: [ip: string, https: boolean, port: unknown, answer: string][] = [
    ['10.0.0.5', false, 8188, 'http://10.0.0.5:8188'],
    ['8.8.8.8', false, 8188, 'REMOTE_COMFY_PUBLIC_HTTPS_REQUIRED'],
    ['8.8.8.8', true, 443, 'https://8.8.8.8:443'],
    ['[FD00::1]', false, '8188', 'http://[fd00::1]:8188'],
    ['comfy.example', false, 8188, 'REMOTE_COMFY_LITERAL_IP_REQUIRED'],
    ...[0, 65_536, 80.5].map((port): [string, boolean, unknown, string] => [
      '10.0.0.5',
      false,
      port,
      'REMOTE_COMFY_PORT_INVALID',
    ]),
    ...[
      '127.0.0.1',
      '192.168.1.255',
      '169.254.1.1',
      '100.64.0.1',
      '198.18.0.1',
      '168.63.129.16',
      '::1',
      '::ffff:10.0.0.1',
      'fe80::1',
      'fe80::1%eth0',
      '2001:db8::1',
      'ff02::1',
    ].map((ip): [string, boolean, unknown, string] => [ip, true, 8188, 'REMOTE_COMFY_IP_FORBIDDEN']),
  ];
  // An answer that begins with "http" is the expected origin; the others are the messages of the
  // errors.
  for (const [ip, https, port, answer] of answers) {
    const work = () => remoteEndpoint(settings(ip, https, port)).origin;
    if (answer.startsWith('http')) assert.equal(work(), answer);
    else assert.throws(work, { message: answer }, ip);
  }
  // A URL's origin leaves out the default port of its scheme, so ":443" is gone afterwards. The
  // check then puts 443 back from the scheme before it applies the rules for ports.
  const stored = { ...remoteEndpoint(settings('8.8.8.8', true, 443)), origin: 'https://8.8.8.8:443/' };
  assert.equal(assertComfyEndpoint(stored).origin, 'https://8.8.8.8');
  assert.throws(() => assertComfyEndpoint({ ...stored, origin: 'https://8.8.8.8/a' }), {
    message: 'REMOTE_COMFY_ORIGIN_INVALID',
  });
  assert.throws(() => assertComfyEndpoint({ mode: 'local-comfyui', origin: 'http://10.0.0.5:8188' }), {
    message: 'comfy_origin_non_loopback_forbidden',
  });
  // With https and no certificate files given, the plan says that they are still needed. One file
  // without the other is refused.
  assert.equal(remoteConnectionPlan(settings('8.8.8.8', true)).directTlsFilesRequired, true);
  assert.throws(() => remoteConnectionPlan(settings('8.8.8.8', true), { keyfile: 'key' }), {
    message: 'REMOTE_COMFY_TLS_PAIR_REQUIRED',
  });
});

test('only what runs need is asked of ComfyUI, with the token and without redirects', async () => {
  const local: ComfyEndpoint = { mode: 'local-comfyui', origin: 'http://127.0.0.1:8188' };
  const sent: { url: string; init: RequestInit }[] = [];
  const send = (async (url: URL, init: RequestInit) => {
    sent.push({ url: String(url), init });
    return new Response('{}');
  }) as typeof fetch;
  const passing = ['/history', '/history/a_b-1', '/view?filename=a.png&type=output', '/prompt'];
  for (const path of passing) await comfyFetch(send, local, path);
  // Some of these are near misses: "/view/../queue" becomes "/queue" when parsed and so differs
  // from what was asked, while "/%71ueue" stays encoded and matches no allowed path.
  const refused = ['/free', '/ws', '/userdata', '/history/a/b', '/queue#a', '/view/../queue', '/%71ueue'];
  for (const path of refused) {
    await assert.rejects(comfyFetch(send, local, path), { message: 'COMFY_REQUEST_PATH_FORBIDDEN' }, path);
  }
  for (const path of ['//evil.test/queue', 'queue', '/queue\\a', '@evil.test/queue']) {
    await assert.rejects(comfyFetch(send, local, path), { message: 'COMFY_REQUEST_PATH_INVALID' }, path);
  }
  // The name of the option is enough; its value isn't looked at.
  const own = { dispatcher: {} } as RequestInit;
  await assert.rejects(comfyFetch(send, local, '/queue', own), {
    message: 'REMOTE_COMFY_TLS_OVERRIDE_FORBIDDEN',
  });
  // Only the four allowed paths were recorded, so each refusal came before anything was sent.
  assert.deepEqual(
    sent.map(({ url }) => url.replace(local.origin, '')),
    passing,
  );

  const remote: RemoteComfyEndpoint = {
    ...remoteEndpoint(settings('10.0.0.5')),
    remoteComfyTokenEnv: 'COMFY_PROXY_TEST',
  };
  // Has to come before the variable is set: without a token the request fails instead of going out
  // without one.
  const unset = { message: 'REMOTE_COMFY_PROXY_CREDENTIAL_UNCONFIGURED' };
  await assert.rejects(comfyFetch(send, remote, '/queue'), unset);
  process.env.COMFY_PROXY_TEST = 'secret';
  // The token replaces the caller's own header, however its name is written.
  await comfyFetch(send, remote, '/queue', { headers: { authorization: 'mine' } });
  const { headers, redirect } = sent.at(-1)!.init;
  assert.deepEqual([new Headers(headers).get('Authorization'), redirect], ['Bearer secret', 'error']);
  // The name is checked before the variable is read, so it makes no difference whether `HOME` is
  // set.
  await assert.rejects(comfyFetch(send, { ...remote, remoteComfyTokenEnv: 'HOME' }, '/queue'), {
    message: 'REMOTE_COMFY_TOKEN_ENV_INVALID',
  });
});
