// A project to look around in. Its canvas, films, pictures and pages are shipped with the page.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { createDefaultCanvasDocument } from '../../../config/canvas-model/document/default-canvas-document.ts';
import type { AssetImportItem, ImportKind } from '../../../config/contracts/asset-operations.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { thrown } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { Language } from '../../../config/contracts/messages/message-table.ts';
import { SAMPLE_PROJECT_PREFIX } from '../../../config/contracts/sample-project.ts';
import type { WorkerProjectStoreManager } from '../../repositories/manager/worker-manager.ts';

type SampleRepository = Pick<
  WorkerProjectStoreManager,
  'listProjects' | 'createProject' | 'importAssets' | 'deleteProject'
>;

interface SampleCanvas extends CanvasDocument {
  /**
   * The title for English readers. An absent or empty one falls back to the ordinary title.
   */
  english?: string;
}

const FOLDER = 'nimbra-playground-2';
/** Where its pages look for their host, which tells them the language. */
const HOST_SCRIPT = '<script src="/__kiosa-sdk__.js"></script>';
/**
 * Takes the place of the host script in English pages, so that a page finds its host ready with
 * the locale "en" without loading anything.
 */
const ENGLISH_HOST = "<script>window.kiosa = { ready: true, app: { locale: 'en' } }</script>";

export function createSampleProjectService(repository: SampleRepository, pageRoot: string) {
  // The attempt under way, shared by callers that arrive while it runs, and undefined between
  // attempts.
  let opening: Promise<{ projectId: string }> | undefined;

  // A project counts as the sample by the start of its id alone, so a renamed one is still found.
  // The language matters just when nothing is found: an existing sample keeps the language it was
  // made in.
  async function find(language: Language): Promise<{ projectId: string }> {
    const projects = await repository.listProjects();
    const found = projects.find(({ projectId }) => projectId.startsWith(SAMPLE_PROJECT_PREFIX));
    return found ? { projectId: found.projectId } : create(language);
  }

  // Works in two steps: the project is created with the nodes that have no file, then the nodes
  // with a file come in through the asset import. A failure in the second step takes the first one
  // back.
  async function create(language: Language): Promise<{ projectId: string }> {
    const folder = join(pageRoot, FOLDER);
    const sample: SampleCanvas = JSON.parse(readFileSync(join(folder, 'canvas.json'), 'utf8'));
    const title = (language === 'en' && sample.english) || sample.title;
    const nodes = sample.nodes.map((node) => inLanguage(node, language));
    /** For pages that are written anew. */
    const desk = mkdtempSync(join(tmpdir(), 'fabrio-sample-'));
    // The id of a project that was deleted stays its own.
    const projectId = `${SAMPLE_PROJECT_PREFIX}${Date.now().toString(36)}`;
    // Nodes with a path are left out here, because the import below places them under the same
    // ids.
    const written = nodes.filter(({ data }) => !data.path);
    const document = {
      ...createDefaultCanvasDocument(title),
      nodes: written,
      viewport: { x: 40, y: 40, zoom: 1 },
    };
    // The import must name the revision that this creation answered.
    const { revision } = await repository.createProject(projectId, document);
    try {
      const items = nodes
        .filter(({ data }) => data.path)
        .map((node) => itemOf(node, folder))
        .map((item, index) => (language === 'en' ? inEnglish(item, join(desk, `${index}.html`)) : item));
      // The rewritten pages lie in the temporary folder, so the import has to be awaited before
      // the cleanup below removes them.
      const answer = await repository.importAssets(projectId, { expectedRevision: revision, items });
      // A refusal comes as an answer and not as an exception. Thrown here, it reaches the same
      // cleanup as any other failure.
      if (!answer.ok) throw thrown(answer);
      return { projectId };
    } catch (error) {
      // Left without its media, it would be taken for the sample from then on.
      await repository.deleteProject(projectId).catch(() => {});
      // The first error is the one passed on. A failed deletion is swallowed above so that it
      // can't hide it.
      throw error;
    } finally {
      rmSync(desk, { recursive: true, force: true });
    }
  }

  return Object.freeze({
    /** Twice at once makes one. */
    open({ language = 'zh' }: { language?: Language } = {}): Promise<{ projectId: string }> {
      // A second caller gets the first one's promise, and with it the first one's language.
      opening ??= find(language).finally(() => {
        // Cleared after failure too, so that the next call tries again instead of receiving the
        // old error.
        opening = undefined;
      });
      return opening;
    },
  });
}

function inLanguage(node: CanvasNode, language: Language): CanvasNode {
  // The English values are taken out in both languages, so they never reach the stored node. With
  // { title: "X", english: { title: "Y" } }, English gives { title: "Y" } and Chinese { title: "X"
  // }.
  const { english, ...data }: JsonObject = node.data;
  return { ...node, data: language === 'en' ? { ...data, ...objectOf(english) } : data };
}

/** Its pages know both languages. */
function inEnglish(item: AssetImportItem, page: string): AssetImportItem {
  // Pictures and films carry no mimeType at this point, so they pass through unchanged.
  if (item.mimeType !== 'text/html') return item;
  // The shipped page stays as it is. The changed copy goes to the temporary folder, and the item
  // is pointed there.
  writeFileSync(page, readFileSync(textOf(item.sourcePath), 'utf8').replace(HOST_SCRIPT, ENGLISH_HOST));
  return { ...item, sourcePath: page };
}

function itemOf({ id, type, position, size, data }: CanvasNode, folder: string): AssetImportItem {
  // Just the last part of the path counts: "media/a.png" is read as "a.png" directly in the
  // sample's folder.
  const name = basename(textOf(data.path));
  const item = { nodeId: id, assetId: `asset:${id}`, sourcePath: join(folder, name), position, size };
  // Without a page, the node's own type serves as the kind of import, so canvas.json has to use
  // types that the import knows.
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
