// Edits a project without pause and reports each revision, until a test kills this process.

import { readSnapshot } from '../canvases/snapshots.ts';
import { bootstrap } from '../projects/project-metadata.ts';
import { transact } from '../writes/transact.ts';
import { openProjectStore } from './open-store.ts';
import { canvas, textNode } from './test-project.ts';

const store = openProjectStore(process.argv[2] ?? '', 'film');
bootstrap(store, canvas(textNode('a')));
for (let expectedRevision = readSnapshot(store)?.revision ?? 0; ; ) {
  const document = canvas(textNode('a', { text: `${expectedRevision}`.repeat(2000) }));
  const answer = transact(store, { expectedRevision, document });
  if (!answer.ok) throw new Error(answer.error);
  expectedRevision = answer.revision;
  // Sent at once, so that a kill between two edits finds the report with the test.
  process.send?.(expectedRevision);
}
