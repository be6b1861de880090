import assert from 'node:assert/strict';
import { linkSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { SingleAssetImport } from '../../config/contracts/asset-operations.ts';
import { sha256 } from '../files/catalog-files.ts';
import { createTestMedia } from '../media/test-media.ts';
import { createMediaProbeService } from './media-probe-service.ts';
import { importOwnedProjectFile } from './owned-file-import.ts';
import { ownedFileImportPayload } from './owned-file-request.ts';
import { validateOwnedModel } from './owned-model.ts';

/**
 * The project is one level below, which leaves room for files that lie outside it.
 */
const root = mkdtempSync(join(tmpdir(), 'fabrio-owned-'));
const project = join(root, 'film');
mkdirSync(join(project, 'out'), { recursive: true });
after(() => rmSync(root, { recursive: true, force: true }));

let imported: (SingleAssetImport & { content: string }) | undefined;

async function importing(path: string, content?: string | Uint8Array) {
  if (content !== undefined) writeFileSync(join(project, path), content);
  imported = undefined;
  return importOwnedProjectFile({
    projectId: 'film',
    payload: { path, expectedRevision: 1 },
    projectDirectory: () => project,
    probe: createMediaProbeService(),
    importAsset(item) {
      // Read during the call, because the captured copy is deleted as soon as the import ends.
      const bytes = readFileSync(item.sourcePath);
      imported = { ...item, content: bytes.toString('utf8') };
      const { nodeId, assetId = '' } = item;
      // Hash and size must be those of the bytes handed over; importOwnedProjectFile refuses a
      // placement that differs.
      const placements = [{ nodeId, assetId, sha256: sha256(bytes), size: bytes.length, reused: false }];
      const document = { nodes: [], edges: [] };
      const counts = { assetsCreated: 1, assetsReused: 0, placements };
      return {
        ok: true,
        projectId: 'film',
        revision: 2,
        document,
        updatedAt: 1,
        nodeId,
        assetId,
        artifactPath: '',
        ...counts,
      };
    },
  });
}

test('a file of the project is placed as it was when it was asked for', async () => {
  const answer = await importing('out/场记.md', '雨夜');
  assert.ok(answer.ok && 'kind' in answer);
  assert.deepEqual([answer.kind, answer.metadata], ['file', { mimeType: 'text/markdown' }]);
  assert.deepEqual(
    [imported?.content, imported?.label, imported?.position],
    ['雨夜', '场记.md', { x: 120, y: 120 }],
  );
  // The folder of the capture is gone once the import has answered.
  assert.throws(() => readFileSync(imported!.sourcePath), { code: 'ENOENT' });
});

test('a film that is too long to be made anew comes in as a file: no page could play it', async (t) => {
  // One frame a second for 601 seconds keeps the film small although it is long.
  const long = createTestMedia(t).make('long.avi', '-f', 'lavfi', '-i', 'color=s=16x16:r=1:d=601');
  const answer = await importing('long.avi', readFileSync(long));
  assert.ok(answer.ok && 'kind' in answer);
  assert.deepEqual([answer.kind, imported?.kind, imported?.label], ['file', 'file', 'long.avi']);
});

test('a file that is not what its name says, or not a file of the project, is refused', async () => {
  writeFileSync(join(root, 'secret.txt'), 'secret');
  // The two links reach the same outside file in different ways: the symbolic one is refused as a
  // link, the hard one because its file then has two names.
  symlinkSync(join(root, 'secret.txt'), join(project, 'link.txt'));
  linkSync(join(root, 'secret.txt'), join(project, 'hard.txt'));
  // Only the address of the buffer varies: 'mesh.bin' points to another file and is refused, while
  // a data: address is accepted below.
  const gltf = (uri: string) =>
    JSON.stringify({
      asset: { version: '2.0' },
      meshes: [{ primitives: [{ attributes: { POSITION: 0 } }] }],
      buffers: [{ uri }],
    });
  // The 1100 spaces push %%EOF out of the last 1024 bytes, where it is looked for. The bytes ff fe
  // are no UTF-8. The path under film/ needs no file, since it is refused before the disk is
  // touched.
  for (const [code, path, content] of [
    ['asset_owned_import_text_invalid', 'a.json', '{"a":1,}'],
    ['asset_owned_import_text_invalid', 'a.txt', 'a\0'],
    ['asset_owned_import_text_invalid', 'b.txt', Uint8Array.of(0xff, 0xfe, 0x41)],
    ['asset_owned_import_size_invalid', 'empty.txt', ''],
    ['asset_owned_import_pdf_invalid', 'a.pdf', `%PDF-1.7 %%EOF${' '.repeat(1100)}`],
    ['asset_owned_import_model_external', 'a.gltf', gltf('mesh.bin')],
    ['asset_owned_import_file_unavailable', 'none.txt', undefined],
    ['asset_owned_import_file_invalid', 'hard.txt', undefined],
    ['file_reparse_point_denied', 'link.txt', undefined],
    ['asset_owned_import_project_prefix_denied', 'film/a.txt', undefined],
  ] as const) {
    await assert.rejects(importing(path, content), { message: code }, path);
    // The refusal came before the import step was called.
    assert.equal(imported, undefined);
  }
  assert.ok((await importing('b.gltf', gltf('data:,'))).ok);
  // In turn: an empty first segment, an empty middle one, a step upwards, a dot at the end, a
  // backslash, a device name, nothing at all, and a colon.
  for (const path of ['/a', 'a//b', '../a', 'a./b', 'a\\b', 'con.txt', '', 'a:b']) {
    const payload = { path, expectedRevision: 1 };
    assert.throws(() => ownedFileImportPayload(payload), {
      message: 'asset_owned_import_relative_path_required',
    });
  }
});

test('a model holds a shape, whichever way its format writes it', () => {
  const json = Buffer.from(
    JSON.stringify({
      asset: { version: '2.0' },
      meshes: [{ primitives: [{ attributes: { POSITION: 0 } }] }],
    }),
  );
  // Five words make 20 bytes: the file's magic, version 2 and total length, then the length and
  // type of the JSON chunk.
  const glb = (length: number) => {
    const header = Buffer.alloc(20);
    for (const [at, word] of [0x46546c67, 2, length, json.length, 0x4e4f534a].entries())
      header.writeUInt32LE(word, at * 4);
    return Buffer.concat([header, json]);
  };
  // A binary STL has an 80-byte header, a 4-byte count and 50 bytes for each triangle, so one
  // triangle makes 134.
  const stl = Buffer.alloc(134);
  stl.writeUInt32LE(1, 80);
  const obj = Buffer.from('v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n');
  for (const [bytes, extension] of [
    [glb(json.length + 20), '.glb'],
    [stl, '.stl'],
    [obj, '.obj'],
  ] as const) {
    assert.ok(validateOwnedModel(bytes, extension)?.mimeType.startsWith('model/'));
    writeFileSync(join(root, `m${extension}`), bytes);
    // The same check takes a path in place of the bytes.
    assert.ok(validateOwnedModel(join(root, `m${extension}`), extension));
  }
  // The header states one byte more than there is.
  assert.throws(() => validateOwnedModel(glb(json.length + 21), '.glb'), {
    message: 'asset_owned_import_model_invalid',
  });
  // A single point without a face is no shape.
  assert.throws(() => validateOwnedModel(Buffer.from('v 0 0 0'), '.obj'), {
    message: 'asset_owned_import_model_invalid',
  });
  // An extension that isn't a model's gives undefined rather than an error.
  assert.equal(validateOwnedModel(obj, '.txt'), undefined);
});
