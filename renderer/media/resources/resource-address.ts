// The addresses of project assets and workspace files, written and read back.
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { PLACEHOLDER_BASE } from './preview-kind.ts';

/** Each member is there only when the address holds it. */
export interface ResourceIdentity {
  /**
   * Already decoded: '/files/id/asset%3A7' gives 'asset:7'.
   */
  assetId?: string;
  projectId?: string;
  /**
   * May be an empty string, when a workspace address has no `path`.
   */
  workspacePath?: string;
  workspaceDirectory?: boolean;
}

/**
 * '/workspace/file' must end there or go on with ? or #, so '/workspace/files' doesn't match.
 */
const LOCAL = /^\/(?:files\/id\/|workspace\/file(?:[?#]|$))/;

export function resourceIdentity(href: string): ResourceIdentity {
  // An asset key may stand in place of an address, and then names no project in the query.
  if (href.startsWith('asset:')) return { assetId: href };
  const page = globalThis.location?.href ?? PLACEHOLDER_BASE;
  const isLocal = LOCAL.test(href);
  // Local addresses are read on the placeholder, whatever the page's own address is. An `href`
  // that is no address at all makes `new URL` throw.
  const url = new URL(href, isLocal ? PLACEHOLDER_BASE : page);
  // The same path on another server is none of ours: it gives an identity without members.
  if (!isLocal && url.origin !== new URL(page).origin) return {};
  const query = url.searchParams;
  const assetId = /^\/files\/id\/([^/]+)$/.exec(url.pathname)?.[1];
  const projectId = query.get('projectId');
  const isWorkspace = url.pathname === '/workspace/file';
  return {
    ...(assetId && { assetId: decodeURIComponent(assetId) }),
    ...(projectId && { projectId }),
    ...(isWorkspace && {
      workspacePath: query.get('path') ?? '',
      workspaceDirectory: query.get('directory') === '1',
    }),
  };
}

export function resourceAssetHref(assetId: string, projectId?: string, filename = ''): string {
  // Empty values are left out: 'asset:7' with project 'p' gives '/files/id/asset%3A7?projectId=p',
  // and without either value no question mark follows.
  const query = new URLSearchParams({ ...(projectId && { projectId }), ...(filename && { filename }) });
  return `/files/id/${encodeURIComponent(assetId)}${query.size > 0 ? `?${query}` : ''}`;
}

export function workspaceResourceHref(
  path: string,
  filename: string,
  projectId?: string,
  directory = false,
): string {
  const query = new URLSearchParams({
    path,
    filename,
    ...(projectId && { projectId }),
    ...(directory && { kind: 'text', directory: '1' }),
  });
  // `URLSearchParams` writes a space as + and a real plus as %2B, so this replaces nothing but
  // spaces.
  return `/workspace/file?${query.toString().replaceAll('+', '%20')}`;
}

/** An asset of another project is named with that project in front: "film:asset:…". */
export function resourceAssetIdParts(assetKey: string): { owner: string; assetId: string } {
  // The search starts at 1, so an owner has at least one character. In 'film:asset:7' it finds 4,
  // which gives 'film' and 'asset:7'.
  const split = assetKey.indexOf(':asset:', 1);
  return split < 0
    ? { owner: '', assetId: assetKey }
    : { owner: assetKey.slice(0, split), assetId: assetKey.slice(split + 1) };
}

/** In which projects to look for the asset, one after the other. */
export function resourceAssetReadCandidates(request: {
  rawAssetKey: string;
  activeProjectId: string;
  declaredProjectId?: string;
}): { assetId: string; candidates: string[] } {
  const { rawAssetKey, activeProjectId, declaredProjectId = '' } = request;
  const { owner, assetId } = resourceAssetIdParts(rawAssetKey);
  // The active project comes first, and a set drops the second if it is the same. An owner in the
  // key goes before the declared project.
  const projects = new Set([activeProjectId, owner || declaredProjectId]);
  // Ids of the wrong form drop out, so the list may be empty; `loadResource` then fails with
  // 'file_project_required'.
  return { assetId, candidates: [...projects].filter((id) => PROJECT_ID.test(id)) };
}
