// Documents on their way from the store's thread into windows that open, follow, reload and look elsewhere.
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import type {
  CanonicalPatchOperation,
  ProjectChangeEvent,
  ProjectSnapshot,
} from '../../config/contracts/project-answers.ts';
import { splitDocument, textOfJson } from '../../config/contracts/transfer/lazy-document.ts';
import { canvas, textNode } from '../../local-backend/repositories/database/test-project.ts';
import { createWorkerProjectStoreManager } from '../../local-backend/repositories/manager/worker-manager.ts';
import { createProjectDocuments } from '../../window-bridge/project-documents.ts';
import { wireFormat } from '../runtime/wire-format.ts';
import { followProjects, forPages } from './document-delivery.ts';

/** A page that reads the changes of these projects, behind the bridge's own way to the host. */
function openWindow(...followed: string[]) {
  // Its identity is all that matters: the host remembers by this object what a page holds, so a
  // new window starts with nothing, like a reloaded page.
  const page = {};
  const { encode, decode } = wireFormat();
  // A payload that depends on the page comes as a function, and is settled for this page before it
  // is encoded.
  const sent = (payload: unknown): string => encode(typeof payload === 'function' ? payload(page) : payload);
  // Events don't arrive through the bridge's subscription, which is a stub here; the test passes
  // each one to receive. Only the followed projects go to the host through invoke.
  const { withDocument, onProjectChanged } = createProjectDocuments({
    invoke: async (_channel, projects) => decode(sent(followProjects(projects))),
    on: () => () => {},
  });
  const follow = (projectId: string) => onProjectChanged(() => {}, projectId);
  const listening = new Map(followed.map((projectId) => [projectId, follow(projectId)]));
  return {
    listening,
    follow: (projectId: string) => void listening.set(projectId, follow(projectId)),
    // Does nothing for a project that the window doesn't follow.
    leave(projectId: string) {
      listening.get(projectId)?.();
      listening.delete(projectId);
    },
    // Takes a record the whole way: cut down for the page, encoded, decoded, and put together
    // again by the bridge. The size is that of the encoded text, which shows whether a whole
    // document or a small change travelled.
    receive(record: object, kind: 'answer' | 'event') {
      const text = sent(forPages(record, kind));
      const { document, ...members } = withDocument(decode(text)) as ProjectSnapshot;
      return { documentText: JSON.stringify(document), size: text.length, members };
    },
  };
}

test('every window gets each document to the letter, and mostly as a small change', async (context) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-delivery-'));
  const manager = createWorkerProjectStoreManager(root);
  context.after(async () => {
    await manager.close();
    rmSync(root, { recursive: true, force: true });
  });
  const projects = ['film', 'trailer', 'poster'];
  // Makes whole documents clearly large: 40 × 90 = 3600 characters of text at the start, against
  // the 2000 below which a delivery counts as small.
  const nodes = Array.from({ length: 40 }, (_, index) => textNode(`n${index}`, { text: '雨'.repeat(90) }));
  for (const projectId of projects) await manager.createProject(projectId, canvas(...nodes));

  // The windows follow different sets: the first all three projects, the second 'trailer' and
  // 'poster', the third only 'poster'.
  const windows = projects.map((_, at) => openWindow(...projects.slice(at)));
  const sizes: number[] = [];
  // Collected rather than asserted on the spot, because deliver also runs inside the change
  // listener.
  const wrong: string[] = [];
  const deliver = (record: ProjectSnapshot | ProjectChangeEvent, kind: 'answer' | 'event', at: number) => {
    const { listening, receive } = windows[at]!;
    // The expected text comes from the record itself, without passing through the parcels that are
    // being tested.
    const expected = textOfJson(splitDocument(record).documentText!);
    const { documentText, size, members } = receive(record, kind);
    // The cards that an event names, too.
    if (!isDeepStrictEqual(members, JSON.parse(JSON.stringify(splitDocument(record).members)))) {
      wrong.push(`members of ${kind} ${record.projectId} ${at}`);
    }
    // An answer has to bring its document to whoever asked; an event has to only where the window
    // listens.
    const isRead = kind === 'answer' || listening.has(record.projectId);
    // A window that doesn't listen may get no document, but if it gets one, that must be right as
    // well.
    if (documentText !== expected && (isRead || documentText))
      wrong.push(`${kind} ${record.projectId} ${at}`);
    if (isRead) sizes.push(size);
  };
  // What a listener throws goes nowhere.
  manager.onChanged((event) => {
    for (const at of windows.keys()) deliver(event, 'event', at);
  });

  // The fixed seed makes each run take the same steps, so a failure can be repeated. The first
  // draw is about 0.6525, which random(7) turns into 4.
  let seed = 11;
  const random = (below: number) => {
    seed = (seed * 1103515245 + 12345) % 2 ** 31;
    return Math.floor((seed / 2 ** 31) * below);
  };
  // The fourth edit puts data before the card's other keys. Its values stay equal while the text
  // changes, which a comparison by value would miss. Indexes stay below 20 of the 40 first cards,
  // which leaves room for removals.
  const edits: ((step: number, first: CanvasNode) => CanonicalPatchOperation)[] = [
    (step) => ({ op: 'replace', path: `/nodes/${random(20)}/position`, value: { x: step, y: 0 } }),
    (step) => ({ op: 'add', path: `/nodes/${random(20)}`, value: textNode(`new-${step}`) }),
    () => ({ op: 'remove', path: `/nodes/${random(20)}` }),
    (_, { data, ...first }) => ({ op: 'replace', path: '/nodes/0', value: { data, ...first } }),
    (step) => ({ op: 'add', path: '/settings', value: { step } }),
  ];
  for (let step = 0; step < 90; step += 1) {
    // Draws 0 to 4 give 'film', 5 'trailer' and 6 'poster', so one project changes often while the
    // others fall behind.
    const projectId = projects[Math.max(0, random(7) - 4)]!;
    const at = random(3);
    // A reload: the new page follows the projects that this window began with, but holds no
    // document.
    if (random(12) === 0) windows[at] = openWindow(...projects.slice(at));
    if (random(12) === 0) windows[at]!.leave(projectId);
    else if (random(6) === 0) windows[at]!.follow(projectId);
    // Opens the canvas by its name or by default; both must be delivered alike.
    const opened = await manager.openProject(projectId, random(2) ? { canvasId: projectId } : {});
    deliver(opened, 'answer', at);
    const answer = await manager.canonicalPatch(projectId, {
      expectedRevision: opened.revision,
      patch: [edits[random(edits.length)]!(step, opened.document.nodes[0]!)],
    });
    assert.ok(answer.ok);
    // The same change also reaches every window as an event, so this window can meet one version
    // twice.
    deliver(answer, 'answer', at);
  }
  assert.deepEqual(wrong, []);
  const small = sizes.filter((size) => size < 2000).length;
  // Not all can be small: a new page, or one that has let a canvas go, needs the whole document.
  assert.ok(small > sizes.length * 0.6, `${small} of ${sizes.length}`);
});
