/*
 * Builds small project folders with a real SQLite database and checks what the list and the cards
 * read from them without opening a store. `writeProject` writes only a database and no sidecar, so
 * a read has to go through the pages unless a test adds a `project.json` itself. Damage, foreign
 * folders, unusual page sizes and cover selection are each tried on folders below a temporary root
 * that is removed after the test.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { signatureOf } from '../database/database-image.ts';
import { ProjectDatabase } from '../database/engine.ts';
import { listProjects, readProjectCoverAssets, readProjectListMetadata } from './project-list.ts';

interface Fixture {
  pageSize?: number;
  schemaVersion?: number;
  document?: string;
  assets?: [id: string, metadata: object][];
}

/**
 * A document that lies in a payload file: with `filePayload` set, the reader takes no title from
 * it and doesn't validate it, but still reads `canonicalCanvasId`.
 */
const REFERENCE = JSON.stringify({ canonicalCanvasId: 'b', filePayload: { path: 'x' } });

/** A project folder as the store lays it out, with only the tables that a list reads. */
function writeProject(root: string, projectId: string, fixture: Fixture = {}): string {
  const { pageSize = 4096, schemaVersion = 12, document = REFERENCE, assets = [] } = fixture;
  const db = new ProjectDatabase();
  // Has to come before the first table, since SQLite fixes the page size once the database has
  // content.
  db.exec(`PRAGMA page_size = ${pageSize}`);
  db.exec('CREATE TABLE meta (key TEXT PRIMARY KEY, value TEXT)');
  db.exec(
    'CREATE TABLE snapshots (id INTEGER PRIMARY KEY, revision INTEGER, document_json TEXT, updated_at INTEGER)',
  );
  db.exec(
    'CREATE TABLE project_info (id INTEGER PRIMARY KEY, project_id TEXT, created_at INTEGER, updated_at INTEGER)',
  );
  // The reader picks columns by position: these two become 4 and 5, behind the four of the CREATE
  // statement.
  db.exec('ALTER TABLE project_info ADD COLUMN display_name TEXT');
  db.exec('ALTER TABLE project_info ADD COLUMN group_name TEXT');
  db.exec('CREATE TABLE assets (asset_id TEXT PRIMARY KEY, metadata_json TEXT)');
  db.run("INSERT INTO meta VALUES ('schema_version', ?)", String(schemaVersion));
  // An empty `document` leaves the table without a row, which the reader answers with undefined
  // instead of an error.
  if (document) db.run('INSERT INTO snapshots VALUES (1, 300, ?, 1790000000123)', document);
  db.run("INSERT INTO project_info VALUES (1, ?, 1780000000000, 0, '海边的片场', NULL)", projectId);
  for (const [id, metadata] of assets)
    db.run('INSERT INTO assets VALUES (?, ?)', id, JSON.stringify(metadata));
  const directory = join(root, projectId);
  mkdirSync(directory, { recursive: true });
  writeFileSync(join(directory, 'project.sqlite'), db.serialize());
  db.close();
  return directory;
}

function temporaryRoot(context: TestContext): string {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-list-'));
  context.after(() => rmSync(root, { recursive: true, force: true }));
  return root;
}

const image = (label: string, more: object = {}) => ({ kind: 'image', label, ...more });

test('a project without a sidecar is read from its pages', (context) => {
  const directory = writeProject(temporaryRoot(context), 'film');
  assert.deepEqual(readProjectListMetadata(directory, 'film'), {
    projectId: 'film',
    title: '海边的片场',
    groupName: null,
    revision: 300,
    createdAt: 1780000000000,
    updatedAt: 1790000000123,
    schemaVersion: 12,
    canonicalCanvasId: 'b',
  });
});

test('a sidecar counts only for the database it was written with, and for its own project', (context) => {
  const directory = writeProject(temporaryRoot(context), 'film');
  // Taken after the database is written, because a later write to it would change the signature
  // and make the sidecar stale.
  const signature = signatureOf(join(directory, 'project.sqlite'));
  const write = (databaseSignature: string | null, projectId: string) =>
    writeFileSync(
      join(directory, 'project.json'),
      JSON.stringify({
        format: 'fabrio-project-metadata.v1',
        databaseSignature,
        metadata: { projectId, title: 'sidecar' },
      }),
    );
  const title = () => readProjectListMetadata(directory, 'film')?.title;
  write(signature, 'film');
  assert.equal(title(), 'sidecar');
  write('1:2', 'film');
  assert.equal(title(), '海边的片场');
  write(signature, 'other');
  assert.equal(title(), '海边的片场');
});

test('one project that cannot be read does not hide the others', (context) => {
  const root = temporaryRoot(context);
  writeProject(root, 'film');
  writeProject(root, 'empty', { document: '' });
  writeProject(root, 'newer', { schemaVersion: 13 });
  // An older schema skips the document check, so a document without a graph is still listed.
  writeProject(root, 'old', { schemaVersion: 9, document: '{"title":"no graph yet"}' });
  mkdirSync(join(root, 'broken'));
  writeFileSync(join(root, 'broken', 'project.sqlite'), Buffer.alloc(5000, 7));
  // What can't even be looked at, as the folder of another user: a test may run as root, whom no right stops.
  mkdirSync(join(root, 'closed'));
  // The link points to itself, so looking at the file fails with ELOOP for every user.
  symlinkSync('project.sqlite', join(root, 'closed', 'project.sqlite'));
  mkdirSync(join(root, 'notes'));
  // 'film' and 'old' have the same time and are ordered by id. Unavailable projects have no time,
  // count as 0 and come last, also by id. 'empty' has no document and 'notes' no database, so
  // neither is listed.
  assert.deepEqual(
    listProjects(root).map(({ projectId, unavailable, error }) => [
      projectId,
      unavailable,
      error?.split(':', 1)[0],
    ]),
    [
      ['film', undefined, undefined],
      ['old', undefined, undefined],
      ['broken', true, 'project_database_corrupt'],
      ['closed', true, 'ELOOP'],
      ['newer', true, 'project_schema_version_unsupported'],
    ],
  );
});

// The longest filler has 399 * 7 = 2793 characters of two bytes, 5586 in all, so it overflows
// pages of 512 and of 4096 bytes. The only image is the last of 400 rows: the answer is right only
// if the read gets that far.
test('long values, deep tables and every page size read as SQLite wrote them', (context) => {
  const root = temporaryRoot(context);
  const filler = 'ü'.repeat(3000);
  const assets = Array.from({ length: 400 }, (_, index): [string, object] => [
    `asset:${index}`,
    { kind: index < 399 ? 'video' : 'image', filler: filler.slice(0, index * 7), label: `${index}` },
  ]);
  for (const pageSize of [512, 4096, 65536]) {
    const directory = writeProject(root, `pages${pageSize}`, { pageSize, assets });
    assert.deepEqual(readProjectCoverAssets(directory, `pages${pageSize}`), [
      { assetId: 'asset:399', kind: 'image', label: '399' },
    ]);
  }
});

test('damaged pages end the read with a code and never in a loop', (context) => {
  const root = temporaryRoot(context);
  const assets = Array.from({ length: 60 }, (_, index): [string, object] => [
    `a${index}`,
    image('x'.repeat(900)),
  ]);
  const directory = writeProject(root, 'film', { pageSize: 512, assets });
  const path = join(directory, 'project.sqlite');
  const intact = readFileSync(path);
  // Starts behind the 16 bytes of SQLite's header string. Each round changes one byte of a fresh
  // copy, so damage never adds up.
  for (let offset = 16; offset < intact.length; offset += 331) {
    for (const byte of [0, 5, 13, 255]) {
      const damaged = Buffer.from(intact);
      damaged[offset] = byte;
      writeFileSync(path, damaged);
      try {
        readProjectCoverAssets(directory, 'film');
      } catch (error) {
        // A read may succeed where the byte doesn't matter. If it fails, the message must be a
        // bare code: a RangeError or a JSON syntax error that got through would fail here.
        assert.match((error as Error).message, /^project_[a-z_]+$/);
      }
    }
  }
  // One byte short of SQLite's 100-byte file header.
  writeFileSync(path, intact.subarray(0, 99));
  assert.throws(() => readProjectCoverAssets(directory, 'film'), /^Error: project_database_corrupt$/);
});

test('the cover is the first image, or the images of a collage in its order', (context) => {
  const root = temporaryRoot(context);
  const cover = (projectId: string, assets: Fixture['assets']) =>
    readProjectCoverAssets(writeProject(root, projectId, { assets }), projectId).map(
      ({ assetId }) => assetId,
    );
  const numbered: Fixture['assets'] = [
    ['x', image('x')],
    ['10', image('ten')],
    ['2', image('two')],
  ];
  // Insertion order would give 'x' and text order '10'; numeric ids go by their value.
  assert.deepEqual(cover('numbers', numbered), ['2']);
  const collage = ['a', 'b', 'gone', 'c', 'd', 'e'];
  const owner: [string, object] = ['owner', image('owner', { coverCollage: collage })];
  // Stored in reverse, so the expected order can only come from the collage. Being a video or
  // tombstoned doesn't keep a member out.
  const members = ['e', 'd', 'c', 'b', 'a'].map((id): [string, object] => [
    id,
    { kind: 'video', tombstoned: true },
  ]);
  // 'gone' has no asset and is passed over without using up one of the four places; 'e' is the
  // fifth and falls away.
  assert.deepEqual(cover('collage', [...members, owner]), ['a', 'b', 'c', 'd']);
  // With no member of the collage stored, the cover stays empty: it doesn't fall back to 'one',
  // though that is an image.
  assert.deepEqual(cover('missed', [['one', image('one')], owner]), []);
});
