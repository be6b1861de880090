// Edits of a canvas through the running server, as an agent makes them.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import { startTestServer } from '../server/test-server.ts';

/** Nodes of about 500 bytes, so that 2000 of them make a canvas of 1 MB. */
export function canvasOf(count: number): CanvasDocument {
  const nodes = Array.from({ length: count }, (_, index) => ({
    id: `node-${index}`,
    type: index % 3 === 0 ? 'image' : 'text',
    position: { x: index * 10, y: 0 },
    size: { width: 320, height: 240 },
    data: { title: `镜头 ${index}`, text: 'x'.repeat(320), status: 'idle', slots: [] },
  }));
  return { version: 10, title: 'bench', nodes, edges: [] };
}

/**
 * Starts a server on a temporary folder of its own and hands back what is needed to create
 * projects in it and edit them. The caller has to call close at the end, or the server and the
 * folder stay.
 */
export async function openServerForEdits() {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-bench-'));
  const projectsRoot = join(folder, 'projects');
  const server = await startTestServer({
    QUILLION_PROJECT_ROOT: folder,
    QUILLION_PROJECTS_ROOT: projectsRoot,
  });

  // Answers the raw text, so that the caller decides how much of it to parse. A status outside 200
  // to 299 throws with the start of the answer as its message.
  async function post(path: string, body: object): Promise<string> {
    const headers = { 'content-type': 'application/json', 'x-quillion-token': server.token };
    const answer = await fetch(server.origin + path, { method: 'POST', headers, body: JSON.stringify(body) });
    const text = await answer.text();
    if (!answer.ok) throw new Error(text.slice(0, 200));
    return text;
  }

  return {
    folder,
    projectsRoot,
    pid: server.pid,
    origin: server.origin,
    ask: server.ask,
    /** Answers what moves one node of it. */
    async createProject(projectId: string, initialDocument: CanvasDocument) {
      // The revision lives in this closure and moves on with each step. Steps of one project
      // therefore have to be awaited one by one: two at once would send the same expectedRevision.
      let { revision } = JSON.parse(await post('/api/projects', { projectId, initialDocument }));
      return async (step: number): Promise<void> => {
        const value = { x: step, y: revision };
        // Index 7 has to exist, so the initial document needs at least eight nodes.
        const patch = [{ op: 'replace', path: '/nodes/7/position', value }];
        const answer = await post('/api/canvas/patch', { projectId, expectedRevision: revision, patch });
        // Takes the first revision in the text without parsing the whole answer.
        revision = Number(/"revision":(\d+)/.exec(answer)?.[1]);
      };
    },
    async close() {
      await server.stop();
      server.remove();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
