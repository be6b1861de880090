import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { copyFileSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { storeRenderedStream } from './rendered-stream.ts';

test('half a film that a killed program has left goes with a later export, and nothing else', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-exports-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const id = randomUUID;
  const place = (name: string, age: number) => {
    writeFileSync(join(folder, name), 'film');
    const time = Date.now() / 1000 - age;
    utimesSync(join(folder, name), time, time);
    return name;
  };
  const days = 2 * 24 * 60 * 60;
  for (const name of [`.${id()}.${id()}.browser.mp4`, `.${id()}.tmp.mp4`, `.${id()}.ass`]) place(name, days);
  const kept = [place(`.${id()}.tmp.mp4`, 60), place(`clip-${id()}.mp4`, days), place('.notes', days)];
  const { outputPath } = await storeRenderedStream(
    {
      kind: 'clip',
      requestId: id(),
      format: 'mp4',
      body: [Buffer.from('film')],
      signal: new AbortController().signal,
    },
    folder,
    async (args, output) => copyFileSync(args[args.indexOf('-i') + 1]!, output),
  );
  assert.deepEqual(readdirSync(folder).sort(), ['.locks', ...kept, basename(outputPath)].sort());
});
