// How journeys edit a project while its page is open: the page stores too, at least the first sizes of its cards.
import type { Page } from 'puppeteer-core';
import type { CanvasDocument, CanvasNode } from '../config/contracts/canvas-document.ts';
import { thrown } from '../config/contracts/failure.ts';
import { onNewest } from '../config/contracts/on-newest.ts';

export interface EditAnswer {
  readonly ok: boolean;
  readonly error?: unknown;
}

/** Makes an edit of what the project holds now, and fails with the reason where it isn't taken. */
export async function storeEdit<Newest, Answer extends EditAnswer>(
  read: () => Newest | Promise<Newest>,
  write: (newest: Newest) => Promise<Answer>,
): Promise<Answer & { ok: true }> {
  const answer = await onNewest(read, write);
  if (!answer.ok) throw thrown(answer);
  return answer as Answer & { ok: true };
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
  await storeEdit(
    () => openedProject(page),
    ({ revision: expectedRevision, document }) =>
      page.evaluate((request) => window.localBackend!.projectTransact!(request), {
        ...edit,
        expectedRevision,
        document: { ...document, ...change(document) },
      }),
  );
}
