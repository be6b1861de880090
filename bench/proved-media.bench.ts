// Storing a long film that an agent had made as proved, against reading its file once for its digest.
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { hashFile } from '../local-backend/files/file-identity.ts';
import { revisionOf, sentOut } from '../local-backend/repositories/agents/proofs/test-action.ts';
import { readAssetRow } from '../local-backend/repositories/assets/asset-rows.ts';
import { closeProjectStore, openProjectStore } from '../local-backend/repositories/database/open-store.ts';
import { importAssets } from '../local-backend/repositories/imports/asset-import.ts';
import { bootstrap } from '../local-backend/repositories/projects/project-metadata.ts';

const SIZE = 200 * 1024 ** 2;
const ROUNDS = 5;
const root = mkdtempSync(join(tmpdir(), 'fabrio-proved-'));
const store = openProjectStore(root, 'film');
// The store needs its first document before the rounds can import into it.
bootstrap(store, { version: 10, title: 'bench', nodes: [], edges: [] });
const sourcePath = join(root, 'film.mp4');
const metadata = { provenance: { source: 'provider-direct', providerId: 'runway', modelId: 'gen4' } };
const median = (times: number[]) => times.sort((one, other) => one - other)[times.length >> 1]!;

function timed(work: () => unknown): number {
  const started = performance.now();
  work();
  return performance.now() - started;
}

const proofs: number[] = [];
const digests: number[] = [];
for (let round = 0; round < ROUNDS; round += 1) {
  // Every round has an action of its own, since completing it is what gets timed.
  const action = sentOut(store, { method: 'video.generate' });
  // The round's number is in the repeated text, so each film has other bytes and another digest
  // than those before it.
  writeFileSync(sourcePath, Buffer.alloc(SIZE, `film ${round}`));
  const [nodeId, assetId] = [`film-${round}`, `asset:film-${round}`];
  const item = { kind: 'video' as const, nodeId, assetId, sourcePath, metadata };
  // The revision is asked for in every round, because storing the round before has changed the
  // project.
  const answer = importAssets(store, { items: [item], expectedRevision: revisionOf(store) });
  if (!answer.ok) throw new Error('The film was not stored.');
  const { ledgerId, revision: canonicalRevision } = answer;
  // The path and the digest come from the stored row, so the proof names the file as the project
  // keeps it and not the source it was read from.
  const { artifactPath: outputPath, sha256 } = readAssetRow(store.image.db, assetId)!;
  const historyRef = `project-ledger:${ledgerId}`;
  const place = { ok: true, backend: 'provider-direct', nodeId, assetId, outputPath, sha256 };
  const result = { ...place, ledgerId, canonicalRevision, historyRef };
  // The history reference and the revision stand both in the result and beside it, taken from the
  // same import, so that the two agree.
  const proof = { result, surfaceHistoryRef: historyRef, surfaceCanonicalRevision: canonicalRevision };
  // Both timings concern the same stored film. The digest alone is the floor, and completing the
  // action is what is held against it.
  digests.push(timed(() => hashFile(String(outputPath))));
  proofs.push(timed(() => action.complete(proof)));
}
closeProjectStore(store);
rmSync(root, { recursive: true });
/**
 * The middle of five rounds is taken for each, so one slow round does not decide the result.
 */
const [proved, floor] = [median(proofs), median(digests)];
console.log(
  `a film of ${SIZE / 1024 ** 2} MiB is stored as proved in ${(proved / floor).toFixed(2)} times the time of its digest ` +
    `(${proved.toFixed(0)} to ${floor.toFixed(0)} ms; at most 1.5)`,
);
// A miss is told through the exit code after the report is printed. With a digest of 200 ms, 300
// ms still meets the limit.
if (proved / floor > 1.5) process.exitCode = 1;
