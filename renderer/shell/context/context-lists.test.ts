import assert from 'node:assert/strict';
import { test } from 'node:test';
import { generationEntries, outputAssets, outputMatchesType } from './context-lists.ts';
import { buildSanitizedDiagnosticsReport, sanitizeDiagnosticText } from './diagnostics-report.ts';

test('a report counts, and names neither files nor secrets', () => {
  const report = buildSanitizedDiagnosticsReport({
    projectId: 'film',
    runtimeDiagnostics: {
      project: 'ready',
      provider: 'https://me:pass@example.test/v1',
      comfy: { state: 'idle' },
    },
    mediaDirectory: [{ available: true }, {}, { available: false }],
    generationTasks: new Map(
      ['running', 'queued', 'failed', 'running'].map((status, index) => [`${index}`, { status }]),
    ),
  });
  assert.deepEqual(report.generation, {
    total: 4,
    active: 3,
    byStatus: { failed: 1, queued: 1, running: 2 },
  });
  assert.deepEqual(report.media, { total: 3, available: 1, missing: 2 });
  assert.equal(report.provider.route, 'https://[redacted]@example.test/v1');
  const said: [text: unknown, clean: string][] = [
    ['cannot open /home/mira/film/a.mp4: busy', 'cannot open [path]: busy'],
    ['C:\\Users\\Mira\\a.mp4 is gone', '[path] is gone'],
    ['api_key=abc123 refused', 'api_key=[redacted] refused'],
    ['Authorization: "Bearer x y"', 'Authorization: [redacted]'],
    [undefined, ''],
  ];
  for (const [text, clean] of said) assert.equal(sanitizeDiagnosticText(text), clean);
});

test('the newest stands first, and only media that can be seen counts as output', () => {
  const byTaskId = {
    a: { status: 'failed', updatedAt: 1 },
    b: { status: 'queued', prompt: 'fog', updatedAt: 2 },
    c: { status: 'running', sourceNodeId: 'shot-1', label: 'shot-1', updatedAt: 3 },
    'shot-1': { status: 'ready', nodeId: 'shot-1', updatedAt: 4 },
    'node:photo': { status: 'ready', nodeId: 'photo', lifecycle: 'projection', updatedAt: 5 },
    'node:film': { status: 'generating', nodeId: 'film', lifecycle: 'projection', updatedAt: 6 },
  };
  assert.deepEqual(
    generationEntries({ byTaskId }, (id) => (id === 'shot-1' ? 'Harbour' : undefined)).map((entry) => [
      entry.title,
      entry.nodeId,
    ]),
    [
      // Its card is on another canvas.
      ['', undefined],
      ['Harbour', 'shot-1'],
      ['fog', undefined],
      ['', undefined],
    ],
  );
  const asset = (kind: string, more = {}) => ({ assetId: '', kind, ...more });
  const outputs = outputAssets({
    byAssetId: {
      'asset:a': asset('image'),
      'asset:b': asset('clip', { updatedAt: 5 }),
      'asset:c': asset('image', { hidden: true }),
      'asset:d': asset('file'),
      'node:e': asset('image'),
    },
  });
  assert.deepEqual(
    outputs.map(({ assetId }) => assetId),
    ['asset:b', 'asset:a'],
  );
  assert.deepEqual(
    outputs.map((output) => outputMatchesType(output, 'video')),
    [true, false],
  );
});
