// A project to look around in. Its canvas, films, pictures and pages are shipped with the page.
import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { createDefaultCanvasDocument } from '../../../config/canvas-model/document/default-canvas-document.ts';
import type { AssetImportItem, ImportKind } from '../../../config/contracts/asset-operations.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { thrown } from '../../../config/contracts/failure.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { SAMPLE_PROJECT_PREFIX } from '../../../config/contracts/sample-project.ts';
import type { WorkerProjectStoreManager } from '../../repositories/manager/worker-manager.ts';

type SampleRepository = Pick<
  WorkerProjectStoreManager,
  'listProjects' | 'createProject' | 'importAssets' | 'deleteProject'
>;

const FOLDER = 'nimbra-playground-2';

export function createSampleProjectService(repository: SampleRepository, pageRoot: string) {
  let opening: Promise<{ projectId: string }> | undefined;

  async function find(): Promise<{ projectId: string }> {
    const projects = await repository.listProjects();
    const found = projects.find(({ projectId }) => projectId.startsWith(SAMPLE_PROJECT_PREFIX));
    return found ? { projectId: found.projectId } : create();
  }

  async function create(): Promise<{ projectId: string }> {
    const folder = join(pageRoot, FOLDER);
    const { title, nodes }: CanvasDocument = JSON.parse(readFileSync(join(folder, 'canvas.json'), 'utf8'));
    // The id of a project that was deleted stays its own.
    const projectId = `${SAMPLE_PROJECT_PREFIX}${Date.now().toString(36)}`;
    const written = nodes.filter(({ data }) => !data.path);
    const document = {
      ...createDefaultCanvasDocument(title),
      nodes: written,
      viewport: { x: 40, y: 40, zoom: 1 },
    };
    const { revision } = await repository.createProject(projectId, document);
    const items = nodes.filter(({ data }) => data.path).map((node) => itemOf(node, folder));
    try {
      const answer = await repository.importAssets(projectId, { expectedRevision: revision, items });
      if (!answer.ok) throw thrown(answer);
      return { projectId };
    } catch (error) {
      // Left without its media, it would be taken for the sample from then on.
      await repository.deleteProject(projectId).catch(() => {});
      throw error;
    }
  }

  return Object.freeze({
    /** Twice at once makes one. */
    open(): Promise<{ projectId: string }> {
      opening ??= find().finally(() => {
        opening = undefined;
      });
      return opening;
    },
  });
}

function itemOf({ id, type, position, size, data }: CanvasNode, folder: string): AssetImportItem {
  const name = basename(textOf(data.path));
  const item = { nodeId: id, assetId: `asset:${id}`, sourcePath: join(folder, name), position, size };
  if (!name.endsWith('.html')) return { ...item, kind: type as ImportKind, label: name };
  const mimeType = 'text/html';
  return {
    ...item,
    kind: 'file',
    label: `${textOf(data.title)}.html`,
    mimeType,
    metadata: { mimeType, webPage: {} },
  };
}
