/*
 * Runs the reader and the inspection service on small files in a temporary folder, so real paths,
 * links and times take part. One helper builds the bytes of a weight file; another sets up the
 * folder, the service and a function that writes a file and answers its catalogue entry. The first
 * test uses the reader alone, the second follows the receipts of one file until it is touched, and
 * the third inspects several files at once. The steps of the second test build on receipts stored
 * by earlier steps, so their order counts.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { ArtifactFile } from '../../../config/contracts/models/model-product.ts';
import { indexedFile, readSafetensors } from './weight-file.ts';
import { createModelWeightInspectionService, type WeightReaders } from './weight-inspection-service.ts';

/**
 * Two elements of two bytes fill the four data bytes that weightBytes adds by default.
 */
const up = { dtype: 'F16', shape: [2], data_offsets: [0, 4] };

/**
 * A header given as text goes in unchanged, which allows JSON that stringify would not write. The
 * length alters only what is declared, not what is there.
 */
function weightBytes(header: unknown, data = 4, length?: number): Buffer {
  const text = Buffer.from(typeof header === 'string' ? header : JSON.stringify(header));
  const size = Buffer.alloc(8);
  size.writeBigUInt64LE(BigInt(length ?? text.length));
  return Buffer.concat([size, text, Buffer.alloc(data)]);
}

/**
 * The data root is the parent of the models folder, so a file put directly into it lies outside
 * the model's root.
 */
function models(t: TestContext, readers?: WeightReaders) {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-weights-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const root = join(home, 'models');
  mkdirSync(root);
  const place = (name: string, bytes: Buffer) => {
    const filePath = join(root, name);
    writeFileSync(filePath, bytes);
    return { id: name, root, relativePath: name, name, filePath };
  };
  return { home, root, place, service: createModelWeightInspectionService(home, readers) };
}

test('a header is read only when it accounts for the whole file', (t) => {
  const { place, home } = models(t);
  // No code means that the file must be read. The faulty ones follow the order of the checks, and
  // each passes those before its own. F4 has no known width, so its 99 elements are not held
  // against four bytes.
  const cases: [code: string | undefined, bytes: Buffer][] = [
    [undefined, weightBytes({ __metadata__: { format: 'pt' }, up })],
    [undefined, weightBytes({ up, a: { ...up, shape: [0], data_offsets: [4, 4] } })],
    [undefined, weightBytes({ up: { ...up, dtype: 'F4', shape: [99] } })],
    ['HEADER_INCOMPLETE', Buffer.alloc(7)],
    ['HEADER_LIMIT', weightBytes({ up }, 4, 16 * 1024 * 1024 + 1)],
    ['HEADER_INVALID', weightBytes(` ${JSON.stringify({ up })}`)],
    ['HEADER_INVALID', weightBytes('{"up"')],
    ['DUPLICATE_HEADER_KEY', weightBytes(`{"up": ${JSON.stringify(up)}, "u\\u0070" : {}}`)],
    ['METADATA_INVALID', weightBytes({ __metadata__: { a: 1 }, up })],
    ['TENSORS_INVALID', weightBytes({}, 0)],
    ['TENSOR_INVALID', weightBytes({ up: { ...up, data_offsets: [4, 0] } })],
    ['TENSOR_EXTENT_INVALID', weightBytes({ up: { ...up, shape: [3] } })],
    ['TENSOR_OVERLAP_OR_GAP', weightBytes({ up, a: up })],
    ['DATA_INCOMPLETE', weightBytes({ up }, 3)],
  ];
  for (const [code, bytes] of cases) {
    // The file is looked up anew for each case, as its identity changes with each rewrite.
    const read = () => readSafetensors(indexedFile(place('a.safetensors', bytes)));
    if (code) assert.throws(read, { message: `MODEL_WEIGHT_${code}` });
    else assert.equal(read().summary.size, bytes.length);
  }
  // The target is a valid weight file, so only its place can be the reason for the failure.
  writeFileSync(join(home, 'private'), weightBytes({ up }));
  const model = place('b.safetensors', weightBytes({ up }));
  rmSync(model.filePath);
  symlinkSync(join(home, 'private'), model.filePath);
  assert.throws(() => indexedFile(model), { message: 'MODEL_WEIGHT_PATH_ESCAPE' });
});

test('a proof holds until the file is touched, and costs one hash', async (t) => {
  let hashes = 0;
  const { place, service } = models(t, {
    hashFile: async () => {
      hashes += 1;
      return 'a'.repeat(64);
    },
  });
  const model = place('a.safetensors', weightBytes({ up }));
  // The digest is declared in capitals while the stub answers small letters; the two must still
  // match.
  const inspection = { format: 'safetensors', contentSha256: 'A'.repeat(64), tensorCount: 1 };
  const selector: ArtifactFile = { relativePath: 'a.safetensors', inspection };
  const inspect = async (options = {}, file = selector) =>
    (await service.inspectArtifact({ id: 'w', files: [file] }, [model], options)).files[0]!;

  assert.equal(service.peek(model, selector), undefined);
  // The structure fits, but the declared digest has not been compared yet.
  assert.equal((await inspect()).status, 'unverified');
  assert.equal(service.peek(model, selector, { metadataOnly: true })?.status, 'matched');
  assert.equal((await inspect({ verifyContent: true })).status, 'matched');
  // Another rule needs another receipt, yet the header is the same, so the known digest is taken
  // over and the count stays at one.
  const other = { ...selector, inspection: { ...inspection, tensorCount: 1, dtypeCounts: { F16: 1 } } };
  assert.equal((await inspect({ verifyContent: true }, other)).status, 'matched');
  assert.equal(hashes, 1);
  const wrong = { ...selector, inspection: { ...inspection, tensorCount: 2 } };
  assert.deepEqual((await inspect({ verifyContent: true }, wrong)).issues, ['tensor_count_mismatch']);
  // The mismatch found just before outweighs a size that is fine.
  assert.equal((await inspect({ metadataOnly: true }, wrong)).status, 'mismatch');

  // Only the times change, and that is enough to make the stored receipt worthless.
  utimesSync(model.filePath, 1, 1);
  assert.equal(service.peek(model, wrong), undefined);
});

test('a file that can’t be proven says why, and stops no other', async (t) => {
  const { place, service } = models(t);
  const index = [
    place('a.safetensors', weightBytes({ up })),
    place('b.safetensors', Buffer.alloc(3)),
    place('c.gguf', Buffer.alloc(3)),
  ];
  const files = [
    { relativePath: 'a.safetensors', bytes: 5 },
    { relativePath: 'b.safetensors' },
    { relativePath: 'c.gguf' },
    { relativePath: 'd.gguf' },
  ];
  const { status, files: found } = await service.inspectArtifact({ id: 'w', files }, index);
  assert.equal(status, 'missing');
  assert.deepEqual(
    found.map((file) => [file.status, file.issues[0]]),
    [
      ['mismatch', 'file_size_mismatch'],
      ['invalid', 'MODEL_WEIGHT_HEADER_INCOMPLETE'],
      ['unsupported', 'reader_unregistered'],
      ['missing', undefined],
    ],
  );
  // One file more than the service takes.
  const many = { id: 'w', files: Array(65).fill(files[0]) };
  await assert.rejects(service.inspectArtifact(many, index), { message: 'MODEL_WEIGHT_ARTIFACT_LIMIT' });
});
