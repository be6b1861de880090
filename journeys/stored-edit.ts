// How journeys edit a project while its page is open: the page stores too, at least the first sizes of its cards.
import assert from 'node:assert/strict';
import type { Page } from 'puppeteer-core';
import type { CanvasDocument, CanvasNode } from '../config/contracts/canvas-document.ts';
import { onNewest } from '../config/contracts/on-newest.ts';

export interface EditAnswer {
  readonly ok: boolean;
  readonly error?: unknown;
}

const projectId = 'default';

export const openedProject = (page: Page) =>
  page.evaluate((id) => window.localBackend!.projectOpen!({ projectId: id }), projectId);

export const nodesOf = async (page: Page): Promise<CanvasNode[]> =>
  (await openedProject(page)).document.nodes;

/** Through the backend of the page itself. */
export async function changeCanvas(
  page: Page,
  change: (document: CanvasDocument) => Partial<CanvasDocument>,
): Promise<void> {
  const edit = { projectId, action: 'test.cards', summary: 'cards' };
  const answer = await onNewest(
    () => openedProject(page),
    ({ revision: expectedRevision, document }) =>
      page.evaluate((request) => window.localBackend!.projectTransact!(request), {
        ...edit,
        expectedRevision,
        document: { ...document, ...change(document) },
      }),
  );
  assert.equal(answer.ok, true);
}
