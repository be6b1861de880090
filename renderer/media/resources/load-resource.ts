// Fetches what a preview shows: films and sounds piece by piece, everything else whole.
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { readWorkspaceFile } from '../../backend/workspace-files.ts';
import { isForeignFile, isLively, isProjectOfOthers, mayRun, standingPdf } from '../running-pages.ts';
import { textIn } from '../text-files/text-in.ts';
import { acquireProjectMediaStream } from '../use-project-media-stream.ts';
import {
  type ModelFormat,
  type ResourceKind,
  resourceContentKind,
  resourceModelFormat,
} from './preview-kind.ts';
import { readProjectAssetBlob } from './read-project-asset.ts';
import { resourceAssetReadCandidates, resourceIdentity } from './resource-address.ts';
import type { ResourceTab } from './resource-preview-tab.ts';

export interface LoadedResource {
  kind: ResourceKind;
  /** An address that the page can show. */
  source?: string;
  text?: string;
  modelFormat?: ModelFormat;
  /** A page or a PDF that an agent has written, and that would be another one if it ran. */
  standingPage?: string;
  /** Whether an agent, or somebody else, may have written the text: its links may tell what stands in this project. */
  isForeign?: boolean;
  /** The address is not used any more. */
  release?(): void;
}

const WRITTEN: readonly ResourceKind[] = ['text', 'markdown', 'html'];
const CHARSET = /<meta\s[^>]{0,200}charset\s*=\s*["']?\s*([\w-]+)/i;
const HEAD_LENGTH = 4096;
const OF_ANOTHER_PROJECT = /asset_not_found|project_not_found|project_media_scope_mismatch/i;

export async function loadResource(tab: ResourceTab): Promise<LoadedResource> {
  const { assetId, projectId, workspacePath } = resourceIdentity(tab.href);
  if (workspacePath) {
    const { text } = await readWorkspaceFile(workspacePath, 'project', projectId ?? tab.projectId);
    return { kind: WRITTEN.includes(tab.kind) ? tab.kind : 'text', text };
  }
  if (!assetId) throw failure('resource_outside');
  const found = resourceAssetReadCandidates({
    rawAssetKey: assetId,
    activeProjectId: tab.projectId,
    declaredProjectId: projectId,
  });
  for (const [index, candidate] of found.candidates.entries()) {
    try {
      return await loadAsset(tab, candidate, found.assetId);
    } catch (error) {
      const isLast = index === found.candidates.length - 1;
      if (isLast || !OF_ANOTHER_PROJECT.test(failureOf(error).code)) throw error;
    }
  }
  throw failure('file_project_required');
}

/** A page that is no UTF-8 names the letters in which it is written, but not always. */
async function pageIn(content: Blob): Promise<string> {
  const text = await content.text();
  if (!text.includes('\ufffd')) return text;
  const [, named] = CHARSET.exec(text.slice(0, HEAD_LENGTH)) ?? [];
  if (!named) return textIn(content);
  try {
    return new TextDecoder(named).decode(await content.arrayBuffer());
  } catch {
    return text;
  }
}

/** From the server the page's scripts run, as nobody; without one, and where an agent or somebody else has written it, it shows as it stands. */
async function framedPage(content: Blob, projectId: string, assetId: string): Promise<LoadedResource> {
  const text = await pageIn(content);
  const { webPagePrepareFrame, webPageReleaseFrame } = getLocalBackend();
  const isForeign =
    (await isForeignFile(content, projectId, assetId)) || (await isProjectOfOthers(projectId));
  const isStill = isForeign && !mayRun(text);
  const document = { html: text, ...(isStill && { nonce: randomUUID() }) };
  const frame = await webPagePrepareFrame(document).catch(() => undefined);
  if (!frame) return { kind: 'html', text };
  const framePath = new URL(frame.url, location.href).pathname;
  return {
    kind: 'html',
    source: frame.url,
    ...(isStill && isLively(text) && { standingPage: text }),
    release: () => void webPageReleaseFrame({ framePath }).catch(() => {}),
  };
}

async function loadAsset(tab: ResourceTab, projectId: string, assetKey: string): Promise<LoadedResource> {
  if (tab.kind === 'video' || tab.kind === 'audio') {
    const stream = await acquireProjectMediaStream(projectId, assetKey);
    if (stream) {
      const kind = resourceContentKind(tab.kind, stream.mimeType);
      return { kind, source: stream.url, release: stream.release };
    }
  }
  const content = await readProjectAssetBlob({ projectId, assetKey });
  const kind = resourceContentKind(tab.kind, content.type);
  if (kind === 'html') return framedPage(content, projectId, assetKey);
  if (WRITTEN.includes(kind)) {
    const isForeign = await isForeignFile(content, projectId, assetKey);
    return { kind, text: await textIn(content), isForeign };
  }
  // Whatever the file is: in a frame of this page nothing but a PDF may show.
  const shown = kind === 'pdf' ? new Blob([content], { type: 'application/pdf' }) : content;
  const standingPage = kind === 'pdf' ? await standingPdf(content, projectId, assetKey) : undefined;
  const source = URL.createObjectURL(shown);
  const modelFormat = kind === 'model' ? resourceModelFormat(tab.href, tab.label, content.type) : undefined;
  return {
    ...{ kind, source, modelFormat },
    ...(standingPage !== undefined && { standingPage }),
    release: () => URL.revokeObjectURL(source),
  };
}
