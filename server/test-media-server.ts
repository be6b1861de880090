// The real server with a project and media files, for tests of what happens to media.
import assert from 'node:assert/strict';
import type { ImportKind } from '../config/contracts/asset-operations.ts';
import { createTestMedia, type TestMedia } from '../local-backend/media/test-media.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

/**
 * Starts a server whose TMPDIR is the folder of the test media, puts one empty project into it,
 * and gives helpers that work on that project. An import asks for the project first, sends the
 * revision found there as the expected one, and turns the answer into the ids that a media action
 * is asked with. The caller has to call `remove`, which ends the server and clears the media.
 */
export interface TestMediaServer {
  readonly projectId: string;
  readonly server: TestServer;
  readonly media: TestMedia;
  open(): Promise<Answer>;
  /** A file of the project with the node that shows it. */
  imported(kind: ImportKind, sourcePath: string, metadata?: object): Promise<ImportedMedia>;
  remove(): void;
}

export interface ImportedMedia {
  /** What a media action is asked with. */
  readonly source: { readonly projectId: string; readonly assetId: string; readonly sourceNodeId: string };
  readonly assetId: string;
  readonly path: string;
  readonly answer: Answer;
}

export async function startTestMediaServer(env: NodeJS.ProcessEnv = {}): Promise<TestMediaServer> {
  const cleanups: (() => void)[] = [];
  // The cleanups that a test context would run at its end are kept here until `remove` runs them.
  const media = createTestMedia({ after: (work) => void cleanups.push(work) });
  // `env` comes last, so a caller can replace TMPDIR too.
  const server = await startTestServer({ TMPDIR: media.folder, ...env });
  const projectId = 'film';
  await server.ask('/api/projects', { projectId, initialDocument: { nodes: [], edges: [] } });
  const open = () => server.ask(`/api/projects/${projectId}`);
  return {
    projectId,
    server,
    media,
    open,
    async imported(kind, sourcePath, metadata) {
      const { revision } = await open();
      // At revision 3 the node is `source-3`. Imports have to be awaited one by one, since two at
      // once could read the same revision and choose the same id.
      const nodeId = `source-${revision}`;
      const item = { projectId, expectedRevision: revision, kind, nodeId, sourcePath, metadata };
      const answer = await server.ask('/api/assets/import', item);
      assert.ok(answer.ok, JSON.stringify(answer));
      const { assetId, artifactPath: path } = answer;
      return { source: { projectId, assetId, sourceNodeId: nodeId }, assetId, path, answer };
    },
    remove() {
      server.remove();
      for (const work of cleanups) work();
    },
  };
}
