/*
 * Runs the changes, imports, copies and relinks of assets against backends made up of a few
 * methods. Most of these note what they were sent, and the tests compare those notes with the
 * answers. Which methods a backend has matters as much as what they return, since copying takes
 * another way if the host can do it. Revisions are made to grow with the notes where a test is
 * about changes that come one after the other.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { textFileResource } from '../../media/text-files/text-file.ts';
import { registerPersistenceParticipant } from '../../persistence/persistence-registry.ts';
import { setAssetHidden, updateAssetMetadata } from './asset-writes.ts';
import { importToCanvas } from './canvas-library.ts';
import { copyAssetAcrossProjects } from './copy-asset.ts';
import { relinkAssetToFile } from './relink-asset.ts';

const conflict = { ok: false, error: 'revision_conflict' };
/**
 * A store that stays at one revision, for tests in which nobody else writes.
 */
const atRevision = (revision: number) => ({ projectDiagnostics: async () => ({ revision }) });

test('an asset is hidden on the newest revision, also when others are faster, and nothing is guessed', async () => {
  const seen: number[] = [];
  const hide = (revision?: () => number) =>
    setAssetHidden({
      authority: testBackend({
        // push returns the new length, so the first two tries meet a conflict and the third
        // succeeds.
        projectAssetSetHidden: async ({ expectedRevision }: { expectedRevision: number }) =>
          seen.push(expectedRevision) > 2 ? { ok: true } : conflict,
        // Without a function the revision is undefined, which stands for a store that can't tell
        // it.
        projectDiagnostics: async () => ({ revision: revision?.() }),
      }),
      projectId: 'p',
      assetId: 'a',
      hidden: true,
    });
  // The revision is 10 plus the tries so far, so it has moved on each time it is asked for again:
  // 10, 11, 12.
  assert.deepEqual(await hide(() => 10 + seen.length), { ok: true });
  assert.deepEqual(seen, [10, 11, 12]);
  await assert.rejects(hide(), { code: 'PROJECT_AUTHORITY_UNAVAILABLE' });
  // Still three: without a revision the write was not even tried.
  assert.equal(seen.length, 3);
});

test('what is written about an asset is checked before it is sent', async () => {
  const sent: object[] = [];
  const write = (patch: object) =>
    updateAssetMetadata({
      authority: testBackend({
        ...atRevision(1),
        // Notes the patch as it reaches the store, after trimming and checking.
        projectAssetUpdateMetadata: async ({ patch: given }: { patch: object }) => {
          sent.push(given);
          return { ok: true };
        },
      }),
      projectId: 'p',
      assetId: 'a',
      patch,
    });
  // Description and prompt weren't given and arrive as empty texts; the two spellings of a become
  // one tag.
  await write({ label: ' sea ', tags: [' a', 'a', ''] });
  assert.deepEqual(sent, [{ label: 'sea', description: '', prompt: '', tags: ['a'] }]);
  // One more than the 30 tags allowed. They must differ, as doubles would be merged before the
  // count.
  const tooMany = Array.from({ length: 31 }, (_, index) => `t${index}`);
  // A label of 161 characters, 31 tags, and a label that is empty once trimmed.
  for (const fault of [{ label: 'x'.repeat(161) }, { label: 'a', tags: tooMany }, { label: ' ' }]) {
    assert.deepEqual(await write(fault), { ok: false, error: 'asset_metadata_invalid' });
  }
  // The one patch from before; none of the three faults was sent.
  assert.equal(sent.length, 1);
});

test('many files go in batches, each on the revision of the one before', async () => {
  const sent: { count: number; expectedRevision: number }[] = [];
  const authority = testBackend({
    runtimeKind: 'web-local-backend',
    // Goes up by one with each batch that has arrived, as a real store would, so a batch on an old
    // revision would show in the numbers below.
    projectDiagnostics: async () => ({ revision: 5 + sent.length }),
    projectImportWebFiles: async ({ items, expectedRevision }: { items: []; expectedRevision: number }) => {
      sent.push({ count: items.length, expectedRevision });
      return { ok: true, revision: expectedRevision + 1, placements: [...items] };
    },
  });
  // Two full batches of 30 and a rest of 1.
  const files = Array.from({ length: 61 }, (_, index) => new File(['x'], `${index}.png`));
  const document = { nodes: [], edges: [] };
  const canvas = { authority, projectId: 'p', canvasId: 'c', document };
  const { placements } = await importToCanvas(canvas, files);
  assert.equal(placements.length, 61);
  assert.deepEqual(
    sent.map(({ count, expectedRevision }) => [count, expectedRevision]),
    [
      [30, 5],
      [30, 6],
      [1, 7],
    ],
  );
});

test('tall pictures that come to a canvas nobody has open reach into no row below', async () => {
  // A set, as files side by side share their y; what stays is one number for each row.
  const rows = new Set<number>();
  const authority = testBackend({
    runtimeKind: 'web-local-backend',
    ...atRevision(1),
    async projectImportWebFiles({ items }: { items: { position: Point }[] }) {
      for (const { position } of items) rows.add(position.y);
      return { ok: true, revision: 2, placements: [] };
    },
  });
  // Six files are enough to begin a second row.
  const files = Array.from({ length: 6 }, (_, index) => new File(['x'], `${index}.png`));
  const document = { nodes: [], edges: [] };
  const canvas = { authority, projectId: 'p', canvasId: 'c', document };
  await importToCanvas(
    canvas,
    files,
    files.map(() => ({ width: 350, height: 900 })),
  );
  // An empty canvas starts at 80. The second row begins 940 further down, which is more than the
  // 900 that the pictures are tall.
  assert.deepEqual([...rows], [80, 1020]);
});

test('a browser copies an asset by itself, and never over another one unasked', async () => {
  const imported: { label: string; file: File; metadata?: object }[] = [];
  const noted: object[] = [];
  const webPage = { sourceUrl: 'https://site.test/' };
  // It has no projectCopyAssetToProject, so the copy has to read the file, compare the names and
  // import by itself.
  const authority = testBackend({
    projectNoteCardsOf: async (request: object) => void noted.push(request),
    projectReadWebFile: async () => new Blob(['x'], { type: 'image/png' }),
    ...atRevision(4),
    // The same assets are given for both projects: they serve as names taken there and as the
    // sources of page and saved. 'A.png ' differs from 'a.png' in case and a blank, and must still
    // count as the same name.
    projectReadModels: async () => ({
      assets: {
        'asset:1': { label: 'A.png ' },
        'asset:2': { label: 'a 副本.png' },
        'asset:page': { writtenByAgent: true },
        'asset:saved': { webPage },
      },
    }),
    projectImportWebFiles: async ({ items }: { items: typeof imported }) => {
      imported.push(...items);
      return { ok: true, placements: [{ assetId: 'asset:new' }] };
    },
  });
  const copy = (conflictStrategy?: 'copy', label = 'a.png', assetId = 'asset:0') =>
    copyAssetAcrossProjects({
      authority,
      sourceProjectId: 'here',
      targetProjectId: 'there',
      label,
      conflictStrategy,
      asset: { assetId, kind: 'image' },
    });
  // No strategy is given, so the taken name is reported and nothing is imported.
  const { error, existingAssetId } = await copy();
  assert.deepEqual([error, existingAssetId, imported.length], ['asset_name_conflict', 'asset:1', 0]);
  assert.deepEqual(noted, [], 'nothing has come there');
  // 'a 副本.png' is taken as well, so the copy gets the number 2.
  assert.equal((await copy('copy')).copiedAssetId, 'asset:new');
  // What follows the dot in 1.5 is no file ending, so the file gets .png from its type while the
  // label stays as it is.
  await copy(undefined, '1.5 米');
  assert.deepEqual(
    imported.map(({ label, file }) => [label, file.name]),
    [
      ['a 副本 2.png', 'a 副本 2.png'],
      ['1.5 米', '1.5 米.png'],
    ],
  );
  assert.deepEqual(noted[0], { projectId: 'there', sourceProjectId: 'here' }, 'its words come along');
  // Neither name is taken there, so both are imported without a strategy.
  for (const name of ['page', 'saved']) await copy(undefined, name, `asset:${name}`);
  assert.deepEqual(
    imported.map(({ metadata }) => metadata),
    [undefined, undefined, { writtenByAgent: true }, { webPage, ofOthers: true }],
    'what an agent has written stays known as such, and so does a page of the web',
  );
});

test('what a browser copies over another asset keeps the address of its page, and who has written it', async () => {
  const webPage = { sourceUrl: 'https://site.test/' };
  // Notes what is linked over the existing asset, with its metadata laid flat beside the id.
  const linked: object[] = [];
  const authority = testBackend({
    runtimeKind: 'web-local-backend',
    projectNoteCardsOf: async () => {},
    projectReadWebFile: async () => new Blob(['x'], { type: 'text/html' }),
    ...atRevision(4),
    // Just the source has a page and an author; the asset there has no more than the same name. So
    // what is linked can have its marks from the source alone.
    projectReadModels: async ({ projectId }: { projectId: string }) => ({
      assets: {
        'asset:page': { label: 'page', ...(projectId === 'here' && { webPage, writtenByAgent: true }) },
      },
    }),
    projectRelinkAssetBytes: async ({ assetId, metadata }: { assetId: string; metadata: object }) => {
      linked.push({ assetId, ...metadata });
      return { ok: true, revision: 5 };
    },
    projectAssetUpdateMetadata: async () => ({ ok: true }),
  });
  const { copiedAssetId } = await copyAssetAcrossProjects({
    authority,
    sourceProjectId: 'here',
    targetProjectId: 'there',
    label: 'page',
    conflictStrategy: 'overwrite',
    asset: { assetId: 'asset:page', kind: 'file' },
  });
  // The id is that of the asset that was there before, since overwriting keeps it.
  assert.deepEqual(linked, [{ assetId: copiedAssetId, webPage, writtenByAgent: true, ofOthers: true }]);
});

test('a subject that is copied into another project stays one, with its cover', async () => {
  const imported: { label: string; attachOnly?: true }[] = [];
  const written: { assetId: string; patch: object }[] = [];
  const authority = testBackend({
    runtimeKind: 'web-local-backend',
    projectNoteCardsOf: async () => ({ ok: true }),
    ...atRevision(4),
    projectReadWebFile: async () => new Blob(['x'], { type: 'image/png' }),
    // asset:gone is in neither project, so it can't be copied along.
    projectReadModels: async ({ projectId }: { projectId: string }) => ({
      assets: projectId === 'here' ? { 'asset:cover': { label: 'cover-1.png' } } : {},
    }),
    projectImportWebFiles: async ({ items }: { items: typeof imported }) => {
      imported.push(...items);
      // Ids follow the order of arrival: the subject becomes copy1 and its cover copy2.
      return { ok: true, placements: [{ assetId: `asset:copy${imported.length}` }] };
    },
    projectAssetUpdateMetadata: async (write: (typeof written)[number]) => {
      written.push(write);
      return { ok: true };
    },
  });
  await copyAssetAcrossProjects({
    authority,
    sourceProjectId: 'here',
    targetProjectId: 'there',
    label: 'Ada',
    asset: {
      assetId: 'asset:ada',
      kind: 'image',
      classification: 'character',
      tags: ['hero'],
      attachments: ['asset:cover', 'asset:gone'],
    },
  });
  // The subject is imported first and as usual; the cover comes after it, marked as attached only.
  assert.deepEqual(
    imported.map(({ label, attachOnly }) => [label, attachOnly]),
    [
      ['Ada', undefined],
      ['cover-1.png', true],
    ],
  );
  assert.equal(written[0]?.assetId, 'asset:copy1');
  // The attachments name the copy of the cover, not the source's id, and the missing one has been
  // left out.
  assert.deepEqual(written[0]?.patch, {
    label: 'Ada',
    description: '',
    prompt: '',
    tags: ['hero'],
    classification: 'character',
    attachments: ['asset:copy2'],
  });
});

test('a text that somebody has called a program is none in the project to which it is copied', async () => {
  const imported: { file: File }[] = [];
  const authority = testBackend({
    runtimeKind: 'web-local-backend',
    projectNoteCardsOf: async () => ({ ok: true }),
    ...atRevision(4),
    projectReadWebFile: async () => new Blob(['x'], { type: 'text/plain' }),
    projectReadModels: async ({ projectId }: { projectId: string }) => {
      // The stored file ends in .txt, whatever the label says. This ending is what the copy's name
      // must end in.
      const artifactPath = '/projects/here/assets/asset_1.txt';
      const assets = { 'asset:ada': { artifactPath }, 'asset:more': { artifactPath, label: 'Photos.url' } };
      return { assets: projectId === 'here' ? assets : {} };
    },
    projectImportWebFiles: async ({ items }: { items: typeof imported }) => {
      imported.push(...items);
      return { ok: true, placements: [{ assetId: `asset:copy${imported.length}` }] };
    },
    projectAssetUpdateMetadata: async () => ({ ok: true }),
  });
  await copyAssetAcrossProjects({
    authority,
    sourceProjectId: 'here',
    targetProjectId: 'there',
    label: 'Ada.bat',
    asset: { assetId: 'asset:ada', kind: 'file', classification: 'character', attachments: ['asset:more'] },
  });
  // Holds for the asset itself and for what is attached to it: the ending is added after the
  // label's own, so neither file ends in .bat or .url.
  assert.deepEqual(
    imported.map(({ file }) => file.name),
    ['Ada.bat.txt', 'Photos.url.txt'],
  );
});

test('a text file is copied with what was written in it just before', async () => {
  let stored = 'old';
  // Stands in for an open editor with unsaved words, under the same project and resource that the
  // copy flushes.
  const unregister = registerPersistenceParticipant({
    scope: { projectId: 'here', resource: textFileResource('asset:words') },
    // Ends in a later turn of the event loop, so a copy that didn't wait for it would still read
    // 'old'.
    async flush() {
      await new Promise((resolve) => setImmediate(resolve));
      stored = 'new';
    },
  });
  // This backend offers the copy itself, and its label shows what was stored at the moment it was
  // called.
  const copied = await copyAssetAcrossProjects({
    authority: testBackend({ projectCopyAssetToProject: async () => ({ ok: true, label: stored }) }),
    sourceProjectId: 'here',
    targetProjectId: 'there',
    label: 'a.md',
    asset: { assetId: 'asset:words', kind: 'file' },
  });
  // The registry is shared, so the participant would otherwise stay for the tests that follow.
  unregister();
  assert.equal(copied.label, 'new');
});

test('a browser says of a film that it is too large, before it reads it', async () => {
  const authority = testBackend({
    runtimeKind: 'web-local-backend',
    // Fails the test if the file gets as far as the backend.
    projectRelinkAssetBytes: () => assert.fail('it was sent'),
  });
  // One byte more than 32 MiB.
  const file = new File([new Uint8Array(32 * 1024 ** 2 + 1)], 'film.mp4');
  await assert.rejects(
    relinkAssetToFile(authority, { projectId: 'p', assetId: 'a', expectedRevision: 1, file }),
    { message: 'upload_too_large_for_browser' },
  );
});

test('a browser links a file with a very long name under one that the server takes', async () => {
  const named: string[] = [];
  const authority = testBackend({
    runtimeKind: 'web-local-backend',
    projectRelinkAssetBytes: async ({ name }: { name: string }) => void named.push(name),
  });
  // Each of these characters takes three bytes in UTF-8, so the name has 270 bytes before its
  // ending.
  const file = new File(['x'], `${'片'.repeat(90)}.mp4`);
  await relinkAssetToFile(authority, { projectId: 'p', assetId: 'a', expectedRevision: 1, file });
  // Cut to 60 characters, or 180 bytes, and the ending is kept.
  assert.deepEqual(named, [`${'片'.repeat(60)}.mp4`]);
});
