/*
 * Checks how adapter manifests are validated and how a folder of them is read. Most cases start
 * from one valid manifest and replace a few of its top-level fields, so each refusal can be traced
 * to that change. The expected messages are compared as text, which makes the error codes part of
 * what is tested. Manifests for a shared Python worker are also held against a contract file that
 * lies in the workers folder.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { readAdapterDeclarations, validateAdapterManifest } from './adapter-manifest.ts';

/**
 * Valid as it stands, and spread into the other manifests here: a change to it touches every test.
 * It has no label, and its format is written with a dot and in capitals, to show what validation
 * makes of both.
 */
const manifest = {
  $schema: 'fabrio.model-adapter.v1',
  id: 'tiny',
  family: 'tiny',
  kind: 'audio',
  formats: ['.ONNX'],
  operations: ['generate'],
  match: { filePatterns: ['tiny-*'] },
  runtime: { transport: 'stdio-json', command: '/usr/bin/python3', args: ['/opt/run.py'] },
};
const reference = [{ kind: 'audio', roles: ['reference'], maxItems: 1 }];
const voice = { id: 'ada', name: 'Ada', kind: 'builtin' };

function folder(context: TestContext): string {
  const path = mkdtempSync(join(tmpdir(), 'fabrio-adapters-'));
  context.after(() => rmSync(path, { recursive: true, force: true }));
  return path;
}

test('a manifest is kept in one form, with the first fault as its refusal', (context) => {
  const workers = folder(context);
  // The unknown field is dropped without an error, '.ONNX' becomes 'onnx', and the missing label
  // is filled in with 'tiny'.
  const valid = validateAdapterManifest({ ...manifest, more: 1 }, workers);
  assert.deepEqual([valid.formats, valid.label, 'more' in valid], [['onnx'], 'tiny', false]);
  // Changes replace whole top-level fields, so this helper merges into the runtime to keep its
  // other settings.
  const runtime = (change: object) => ({ runtime: { ...manifest.runtime, ...change } });
  const http = (endpoint: string) => ({ runtime: { transport: 'loopback-http', endpoint } });
  // Patterns that begin with ^ and end with $ allow no further text; the others leave room for an
  // explanation after the code.
  const cases: [object, RegExp][] = [
    [{ $schema: 'other' }, /^model_adapter_schema_invalid$/],
    [{ kind: 'text' }, /^model_adapter_kind_invalid$/],
    [{ operations: [' generate'] }, /^model_adapter_operations_invalid$/],
    [{ match: { filePatterns: 'tiny-*' } }, /^model_adapter_match_invalid$/],
    [{ match: { pathPatterns: ['x'.repeat(200)] } }, /^model_adapter_match_invalid$/],
    [
      runtime({ command: 'python' }),
      /^model_adapter_command_must_be_absolute: .*references\/adapter-contract/,
    ],
    [runtime({ transport: 'ssh' }), /^model_adapter_transport_unsupported: "ssh" is not supported/],
    [http('http://127.0.0.1:9000/#a'), /^model_adapter_endpoint_must_be_loopback$/],
    [http('http://192.168.0.2:9000/'), /^model_adapter_endpoint_must_be_loopback$/],
    [{ capabilities: {} }, /^MEDIA_CONTROL_CAPABILITIES_INVALID$/],
    [{ voiceCatalog: { voices: [voice, voice] } }, /^model_adapter_voice_catalog_invalid$/],
    [{ voiceCatalog: { voices: [voice], referenceAudio: true } }, /^model_adapter_voice_catalog_invalid$/],
    [
      { conditioning: [{ ...reference[0], kind: 'video', roles: ['first-frame'] }] },
      /_capabilities_invalid$/,
    ],
  ];
  for (const [change, message] of cases) {
    assert.throws(() => validateAdapterManifest({ ...manifest, ...change }, workers), { message });
  }
  // The same catalog with referenceAudio was refused above. It passes here because the
  // conditioning now takes a reference of kind audio.
  const speaking = { conditioning: reference, voiceCatalog: { voices: [voice], referenceAudio: true } };
  assert.equal(validateAdapterManifest({ ...manifest, ...speaking }, workers).voiceCatalog?.voices.length, 1);
});

test("an adapter of the application's own worker declares no more than that worker does", (context) => {
  const workers = folder(context);
  // Allows one kind, one operation and no conditioning, so that each manifest below can go beyond
  // it in a single point.
  const contract = {
    schemaVersion: 1,
    kind: 'image',
    operations: ['generate'],
    conditioning: [],
    capabilities: { controls: [] },
  };
  const image = {
    ...manifest,
    kind: 'image',
    runtime: { transport: 'shared-python', worker: 'draw.py', version: 1 },
  };
  const validate = (change: object) => validateAdapterManifest({ ...image, ...change }, workers);
  // Has to run before the contract is written: this is the case in which the worker has none.
  assert.throws(() => validate({}), { message: 'model_adapter_worker_contract_missing' });
  // The contract is found by the worker's name, with .py replaced: draw.py goes with
  // draw.contract.json.
  writeFileSync(join(workers, 'draw.contract.json'), JSON.stringify(contract));
  assert.equal(validate({}).kind, 'image');
  assert.throws(() => validate({ kind: 'audio' }), { message: 'model_adapter_worker_kind_mismatch' });
  assert.throws(() => validate({ operations: ['edit'] }), {
    message: 'model_adapter_worker_operation_conditioning_mismatch',
  });
});

test('a bad file among the manifests stops no other', (context) => {
  const root = folder(context);
  const write = (name: string, text: string) => writeFileSync(join(root, name), text);
  // Begins with a byte order mark, which must not keep the JSON from being read.
  write('a.adapter.json', `\uFEFF${JSON.stringify(manifest)}`);
  write('b.adapter.json', '{');
  // One byte more than 256 KiB.
  write('c.adapter.json', ' '.repeat(262145));
  write('d.json', JSON.stringify(manifest));
  // Neither d.json, which lacks the suffix, nor the link to it, which has the suffix, may turn up
  // in either list, although the content of both is valid.
  symlinkSync(join(root, 'd.json'), join(root, 'e.adapter.json'));
  const { accepted, rejected } = readAdapterDeclarations(root, root, '.adapter.json');
  assert.deepEqual(
    accepted.map(({ sourceFile }) => sourceFile),
    [join(root, 'a.adapter.json')],
  );
  // Files that fail are reported by path beside the accepted one, and the reading does not throw.
  assert.deepEqual(
    rejected.map(({ file }) => file),
    [join(root, 'b.adapter.json'), join(root, 'c.adapter.json')],
  );
});
