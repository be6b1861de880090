/*
 * Drives the update authority through its states with a feed and an installer made of plain
 * functions, so neither network nor disk is involved. Each test opens its own authority and
 * changes the offered release or the artifact between calls. The list of what was done then shows
 * whether an installer was fetched, applied or discarded, and the count of reads shows whether the
 * feed was really asked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { releaseManifest } from '../../../stand-ins/releases/release-feed.ts';
import { createUpdateAuthority, requireFeedUrl, type UpdateAuthorityOptions } from './update-authority.ts';
import type { ArtifactRequest, WindowsUpdateArtifact } from './update-delivery.ts';

const feedUrl = 'https://releases.test/download/latest.json';

/** An authority whose feed has the version of `offer`, and what it does with an installer. */
function openAuthority(changes: Partial<UpdateAuthorityOptions> = {}) {
  // Read anew at each request, so a test publishes another release by changing these fields.
  const offer = { version: '2.0.0', sha256: 'a'.repeat(64), reads: 0 };
  const done: string[] = [];
  const artifact: WindowsUpdateArtifact = {
    reveal: async (show) => void show('/installer.exe'),
    discard: async () => void done.push('discard'),
    apply: async () => void done.push('apply'),
  };
  const authority = createUpdateAuthority({
    currentVersion: '1.0.0',
    feedUrl,
    async requestJson() {
      offer.reads += 1;
      return releaseManifest(offer.version, { size: 7, sha256: offer.sha256 });
    },
    arch: process.arch,
    async downloadArtifact({ url }) {
      done.push(url);
      return artifact;
    },
    ...changes,
  });
  return { authority, offer, done, artifact };
}

test('a release is found, fetched, and installed once the application quits', async () => {
  const { authority, offer, done } = openAuthority();
  assert.deepEqual(authority.status(), {
    ...{ currentVersion: '1.0.0', downloadSupported: true, status: 'idle', checkedAt: null },
  });
  // Both calls come before the first look has begun, and they share its promise. That is why even
  // the status object is the same one.
  const [one, other] = await Promise.all([authority.check(), authority.check()]);
  assert.equal(one, other, 'two windows share one look');
  assert.equal(offer.reads, 1);
  assert.equal(one.status, 'available');
  assert.equal((await authority.download()).installSupported, true);
  // The file name takes the place of latest.json in the feed's address.
  assert.deepEqual(done, [`https://releases.test/download/Fabrio-2.0.0-${process.arch}.exe`]);

  // The same installer is kept; another one under the same version is not.
  assert.equal((await authority.check()).status, 'downloaded');
  offer.sha256 = 'b'.repeat(64);
  assert.equal((await authority.check()).status, 'available');
  assert.equal(done.at(-1), 'discard');
  await authority.download();
  assert.equal((await authority.apply()).status, 'install-scheduled');
  // Once an install is scheduled, a check answers from the state and leaves the feed alone, so the
  // count must not move.
  const { reads } = offer;
  assert.equal((await authority.check()).status, 'install-scheduled');
  assert.equal(offer.reads, reads);
  assert.equal(authority.cancelApply()?.error, 'UPDATE_INSTALL_CANCELLED');
  assert.equal(authority.cancelApply(), undefined);
});

test('a download that is cancelled can be asked for again, and a check waits for it', async () => {
  const cancelled = Promise.withResolvers<void>();
  let isSlow = true;
  const { authority, offer, artifact } = openAuthority({
    async downloadArtifact({ signal }: ArtifactRequest) {
      if (!isSlow) return artifact;
      signal?.addEventListener('abort', () => cancelled.resolve());
      // This download ends by being aborted and in no other way, so the test decides when it is
      // over.
      await cancelled.promise;
      throw signal?.reason;
    },
  });
  await authority.check();
  const download = authority.download();
  const check = authority.check();
  // Gives the check time to start if it were going to. The state is still 'downloading', so it did
  // not.
  await sleep(10);
  assert.equal(authority.status().status, 'downloading');
  await authority.cancelDownload();
  const { status, error, latestVersion } = await download;
  assert.deepEqual(
    [status, error, latestVersion],
    ['available', 'UPDATE_ARTIFACT_DOWNLOAD_CANCELLED', '2.0.0'],
  );
  // The check got the promise of the download, and the feed was read just once, by the check
  // before it.
  assert.equal(await check, await download);
  assert.equal(offer.reads, 1);
  isSlow = false;
  assert.equal((await authority.download()).status, 'downloaded');
});

test('what goes wrong is told by its code, and an installer that failed is given up', async () => {
  // The message has 300 characters, of which the status keeps 200.
  const refuse = async () => {
    throw new Error('x'.repeat(300));
  };
  const failing = openAuthority({ requestJson: refuse });
  assert.equal((await failing.authority.check()).error?.length, 200);
  const foreign = openAuthority({ arch: 'riscv' });
  assert.equal((await foreign.authority.check()).error, 'RELEASE_ARCH_MISMATCH');
  const plain = openAuthority({ feedUrl: undefined });
  assert.equal(plain.authority.status().status, 'unconfigured');
  assert.equal((await plain.authority.check()).error, 'UPDATE_FEED_NOT_CONFIGURED');

  const { authority, artifact, done } = openAuthority();
  await authority.check();
  // The authority holds this very object, so the replaced method is the one it calls.
  artifact.reveal = refuse;
  await authority.download();
  const { status, installSupported } = await authority.reveal(() => {});
  assert.deepEqual([status, installSupported, done.at(-1)], ['available', undefined, 'discard']);
  // In turn: no https, a user name in the address, and no address at all.
  for (const address of ['http://releases.test', 'https://ada@releases.test', 'elsewhere']) {
    assert.throws(() => requireFeedUrl(address), { code: 'UPDATE_FEED_URL_INVALID' }, address);
  }
});

test('a build that only its makers have counts as an alpha of its number', async () => {
  // It is compared as 1.4.0-alpha.3, so 1.4.0 is newer and 1.3.9 is not. The suffix '-night' is
  // not translated and fails as soon as the authority is created.
  const { authority, offer } = openAuthority({ currentVersion: '1.4.0-internal.3' });
  offer.version = '1.4.0';
  assert.equal((await authority.check()).status, 'available');
  offer.version = '1.3.9';
  assert.equal((await authority.check()).status, 'current');
  assert.throws(() => openAuthority({ currentVersion: '1.4.0-night' }), { code: 'RELEASE_CHANNEL_MISMATCH' });
});
