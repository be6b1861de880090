/*
 * Runs the real delivery against a small local web server and a temporary folder, with the
 * publisher and signature checks replaced by switches. Tests swap the server's answer or a switch,
 * then look at the error code and at what is left on disk. The folder has to be empty after each
 * failure, because a stage that stays behind would be an installer nobody proved.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { failure } from '../../../config/contracts/failure.ts';
import { releaseManifest } from '../../../stand-ins/releases/release-feed.ts';
import { createWindowsUpdateArtifactDelivery } from './update-delivery.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-delivery-'));
const directory = join(folder, 'verified-updates');
const installer = Buffer.from('installer');
/**
 * Announces the true size and hash of the bytes above, so the usual answer passes.
 */
const manifest = releaseManifest('2.0.0', {
  size: installer.length,
  sha256: createHash('sha256').update(installer).digest('hex'),
});
const url = `https://releases.test/download/${manifest.artifact.fileName}`;
let answer: RequestListener = (_request, response) => response.end(installer);
/**
 * Looks up `answer` at each request, so a test can swap it while the server runs.
 */
const server = createServer((request, response) => answer(request, response));

before(() => new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve)));
after(() => {
  server.close();
  // Some answers are never ended, and their connections would keep the server open.
  server.closeAllConnections();
  rmSync(folder, { recursive: true });
});

function deliveryOf({ isInstallationTrusted = true, idleMs = 5000, isSigned = (): boolean => true } = {}) {
  return createWindowsUpdateArtifactDelivery({
    directory,
    installedExecutable: '/opt/Fabrio/current/Fabrio.exe',
    idleMs,
    // Only the path is kept and sent to the local server. The delivery sees the https address it
    // insists on, and nothing leaves the machine.
    request: (address, options) => {
      const { pathname } = new URL(address);
      return fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}${pathname}`, options);
    },
    trust: {
      async requireTrustedPublisher() {
        if (!isInstallationTrusted) throw failure('UPDATE_INSTALLED_PUBLISHER_UNVERIFIED');
        return { sha256: '', sha1: '' };
      },
      verifySignature: async () => isSigned(),
    },
  });
}

test('nothing is kept of what is not delivered as announced', async () => {
  const unsigned = deliveryOf({ isInstallationTrusted: false });
  await assert.rejects(unsigned({ url, manifest }), { code: 'UPDATE_INSTALLED_PUBLISHER_UNVERIFIED' });
  const deliver = deliveryOf();
  // In turn: no https, a user name, and a file name that differs in its case.
  for (const wrong of [url.replace('https', 'http'), url.replace('//', '//ada@'), url.toLowerCase()]) {
    await assert.rejects(deliver({ url: wrong, manifest }), { code: 'UPDATE_ARTIFACT_URL_INVALID' }, wrong);
  }
  // 2 ** 34 bytes are 16 GiB, twice what is allowed.
  const huge = releaseManifest('2.0.0', { size: 2 ** 34, sha256: 'a'.repeat(64) });
  await assert.rejects(deliver({ url, manifest: huge }), { code: 'UPDATE_ARTIFACT_TOO_LARGE' });
  // All refusals so far come before the folder is made.
  assert.equal(existsSync(directory), false);

  const usual = answer;
  const cases: [string, RequestListener, object?][] = [
    ['UPDATE_ARTIFACT_HTTP_302', (_, response) => response.writeHead(302, { location: '/mirror' }).end()],
    ['UPDATE_ARTIFACT_HTTP_404', (_, response) => response.writeHead(404).end('gone')],
    ['UPDATE_ARTIFACT_TRANSFER_STALLED', (_, response) => response.write('inst'), { idleMs: 150 }],
    ['RELEASE_SIGNATURE_INVALID', usual, { isSigned: () => false }],
  ];
  // The stalled case sends 4 of 9 bytes and then falls silent, which its 150 ms of patience end.
  for (const [code, given, options] of cases) {
    answer = given;
    await assert.rejects(deliveryOf(options)({ url, manifest }), { code }, code);
    assert.deepEqual(readdirSync(directory), [], code);
  }
  answer = (_, response) => response.write('inst');
  const stop = new AbortController();
  // Comes long before the 5 seconds of idle time, so the caller's reason has to be the one that is
  // told.
  setTimeout(() => stop.abort(failure('UPDATE_ARTIFACT_DOWNLOAD_CANCELLED')), 100);
  await assert.rejects(deliver({ url, manifest, signal: stop.signal }), {
    code: 'UPDATE_ARTIFACT_DOWNLOAD_CANCELLED',
  });
  assert.deepEqual(readdirSync(directory), []);
  answer = usual;
});

test('an installer is proven again before it is shown, and whenever it was changed meanwhile', async () => {
  const delivered = await deliveryOf()({ url, manifest });
  const shown: string[] = [];
  await delivered.reveal((path) => shown.push(path));
  const [path = ''] = shown;
  assert.ok(path.endsWith(manifest.artifact.fileName));
  // As long as 'installer', 9 bytes, so the size gives nothing away and the hash has to.
  writeFileSync(path, 'replaced!');
  // The callback fails the test if the path is shown in spite of the change.
  await assert.rejects(delivered.reveal(assert.fail), { code: 'RELEASE_ARTIFACT_HASH_MISMATCH' });
  await delivered.discard();
  assert.deepEqual(readdirSync(directory), []);

  // While its signature is read, somebody puts another file in its place.
  const isSigned = () => {
    // The folder was emptied above, so the single entry is the stage of this download.
    const [stage = ''] = readdirSync(directory);
    writeFileSync(join(directory, stage, 'partial.exe'), 'replaced!');
    return true;
  };
  // The signature is accepted here, so only a hash taken after that answer can notice the
  // exchange.
  await assert.rejects(deliveryOf({ isSigned })({ url, manifest }), {
    code: 'RELEASE_ARTIFACT_HASH_MISMATCH',
  });
});
