// Where the bytes of a saved page and of what is taken out of it come from: an address, or a file of the project. They are
// captured in a folder outside the project until the store takes them.

import { constants, copyFileSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { requireIdentifier } from '../../../config/contracts/identifiers.ts';
import { isNonEmptyText } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { read } from '../../../config/contracts/schema.ts';
import { mimeEssence } from '../../../config/contracts/values/mime-essence.ts';
import {
  MAX_WEB_PAGE_BYTES,
  MAX_WEB_PAGE_PICTURE_BYTES,
  WEB_PAGE,
  type WebPageRecord,
  type WebPageSource,
} from '../../../config/contracts/web-page.ts';
import type { MediaProbeInfo, MediaProbeService } from '../../assets/media-probe-service.ts';
import { renameSyncWithSharingRetry } from '../../files/atomic-file.ts';
import { type FileIdentity, hashFile, validateDownloadedMedia } from '../../files/file-identity.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import {
  DEFAULT_BOUNDED_DOWNLOAD_BYTES,
  type downloadRemoteMedia,
} from '../../network/remote-media-download.ts';
import { validateRemoteUrl } from '../../network/remote-url.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { instantRefresh, readHtml, type SavedHtml } from './saved-html.ts';
import { normalizeUrl } from './web-address.ts';
import { dataMedia, type SelectedContent } from './web-page-checks.ts';

export interface WebPageContext {
  repository: ProjectStoreManager;
  storage: Pick<ProjectFileStorage, 'resolveAsset'>;
  download: typeof downloadRemoteMedia;
  mediaProbe: Pick<MediaProbeService, 'inspect'>;
}

/**
 * The path points at a copy in the work folder, so it has to be used before `inWorkFolder`
 * returns.
 */
export interface PageSource {
  html: SavedHtml;
  path: string;
  webPage: WebPageRecord;
}

export interface SourceNode {
  node: CanvasNode;
  assetId: string;
  html: SavedHtml;
  webPage: WebPageRecord;
}

/**
 * The file lies in the work folder under the extension that the probe found. `finalUrl` is set
 * just for media that was downloaded.
 */
export interface CapturedMedia {
  path: string;
  identity: MediaProbeInfo;
  finalUrl?: string;
  /** The project has the same bytes as something else. */
  forceCopy: boolean;
}

const HTML_ACCEPT = 'text/html,application/xhtml+xml;q=0.9';
/**
 * Parameters may follow the type: `text/html; charset=utf-8` matches, `text/html5` does not.
 */
const HTML_TYPE = /^(?:text\/html|application\/xhtml\+xml)(?:;|$)/i;
const UNKNOWN_TYPE = 'application/octet-stream';
const SVG_TYPE = 'image/svg+xml';
const MAX_REFRESHES = 4;

/** The folder goes with all that is in it, however the work ends. */
export async function inWorkFolder<Result>(work: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), 'fbo-web-page-'));
  try {
    // The await is needed: returning the bare promise would run the cleanup while the work still
    // uses the folder.
    return await work(folder);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

export async function pageSource(
  context: WebPageContext,
  projectId: string,
  { kind, url, assetId }: WebPageSource,
  folder: string,
): Promise<PageSource> {
  // The kind must come with its own field and without the other, so a source that names both an
  // address and an asset is refused.
  if (kind === 'url' && assetId === undefined) return pageFromAddress(context, url, folder);
  if (kind === 'asset' && url === undefined) return pageFromAsset(context, projectId, assetId, folder);
  throw new Error('web_page_source_invalid');
}

async function pageFromAddress(
  { download }: WebPageContext,
  given: unknown,
  folder: string,
): Promise<PageSource> {
  // Kept as the address that was asked for; `wanted` moves on with each refresh while this one
  // goes into the record.
  const sourceUrl = validateRemoteUrl(normalizeUrl(given).href).href;
  const path = join(folder, 'page.html');
  let wanted = sourceUrl;
  // There is no condition because the loop ends from within: it returns the first page that does
  // not forward at once, or throws. Four refreshes are followed, which makes five downloads at
  // most; a fifth refresh fails.
  for (let refreshes = 0; ; refreshes += 1) {
    const found = await download({
      url: wanted,
      targetPath: path,
      maxBytes: MAX_WEB_PAGE_BYTES,
      accept: HTML_ACCEPT,
    });
    // A missing or generic type is let through, as servers often leave it out; a type that clearly
    // names something else is refused.
    if (found.mimeType && found.mimeType !== UNKNOWN_TYPE && !HTML_TYPE.test(found.mimeType)) {
      throw new Error('web_page_html_type_invalid');
    }
    const html = readHtml(path);
    // The address reached after redirects is validated as well, and then serves both for reading
    // the refresh and as the base URL in the record.
    const address = validateRemoteUrl(found.finalUrl || wanted).href;
    const target = instantRefresh(html.text, address);
    if (target === undefined) {
      return { html, path, webPage: { version: 1, sourceUrl, finalUrl: address, baseUrl: address } };
    }
    if (refreshes === MAX_REFRESHES) throw new Error('BROWSER_IMPORT_TOO_MANY_REDIRECTS');
    // Each round downloads to the same path, so the page that merely forwards is removed first.
    rmSync(path);
    wanted = target;
  }
}

async function pageFromAsset(
  context: WebPageContext,
  projectId: string,
  assetId: unknown,
  folder: string,
): Promise<PageSource> {
  const { asset, path: owned } = await ownedAsset(context, projectId, assetId, 'web_page_asset');
  if (!HTML_TYPE.test(asset.mimeType ?? '')) throw new Error('web_page_html_type_invalid');
  const html = readHtml(owned);
  // The hash of the bytes just read must equal the one in the catalog, so a file altered on disk
  // is not taken as the saved page.
  if (asset.sha256 !== html.sha256) throw new Error('web_page_source_changed');
  const path = join(folder, 'page.html');
  // Writes the bytes that were hashed instead of copying the file again, so a later change to the
  // original cannot slip in. The `wx` flag fails if the file exists already.
  writeFileSync(path, html.bytes, { flag: 'wx' });
  // The earlier record is spread first, so its addresses survive while the version and the source
  // asset are set anew.
  return { html, path, webPage: { ...recordOf(asset), version: 1, sourceAssetId: asset.assetId } };
}

async function ownedAsset(
  { repository, storage }: WebPageContext,
  projectId: string,
  assetId: unknown,
  name: string,
): Promise<{ asset: ProjectAsset; path: string }> {
  const asset = await repository.getAsset(projectId, requireIdentifier(assetId, name));
  // Availability counts against an asset when it is explicitly false; one without the field
  // passes.
  if (!asset || asset.tombstoned || asset.available === false) {
    throw new Error('web_page_asset_unavailable');
  }
  return { asset, path: storage.resolveAsset(projectId, String(asset.artifactPath ?? '')) };
}

const recordOf = ({ webPage }: Readonly<Record<string, unknown>>): WebPageRecord | undefined =>
  read(WEB_PAGE, webPage);

/** The node of a saved page, as long as its file is the one that was shown. */
export async function sourceNode(
  context: WebPageContext,
  { projectId, document }: ProjectSnapshot,
  nodeId: string,
  shownSha256: unknown,
): Promise<SourceNode> {
  const node = document.nodes.find(({ id }) => id === nodeId);
  if (node?.type !== 'file') throw new Error('web_page_source_node_invalid');
  // The asset may be named in three places, and the first non-empty one wins. If none is,
  // `requireIdentifier` receives undefined.
  const named = [node.assetId, node.data.assetId, node.meta?.webAssetKey].find(isNonEmptyText);
  const { asset, path } = await ownedAsset(context, projectId, named, 'web_page_asset');
  if (!HTML_TYPE.test(asset.mimeType ?? '')) throw new Error('web_page_source_node_invalid');
  const html = readHtml(path);
  // Three hashes have to agree: what the caller was shown, what the catalog records and what is on
  // disk now. Otherwise a selection could refer to content that is no longer in the page.
  if (shownSha256 !== html.sha256 || asset.sha256 !== html.sha256) throw new Error('web_page_source_changed');
  // The node's own record goes before that of the asset, and an empty one stands in when neither
  // exists.
  return { node, assetId: asset.assetId, html, webPage: dataOf(node).webPage ?? recordOf(asset) ?? {} };
}

export async function selectionMedia(
  context: WebPageContext,
  projectId: string,
  selection: SelectedContent,
  folder: string,
): Promise<CapturedMedia> {
  // The cast checks nothing: callers must have ruled out text selections before.
  const kind = selection.kind as 'image' | 'audio' | 'video';
  // A neutral name for now, because the extension is known only after the probe has looked at the
  // bytes.
  const part = join(folder, 'media.part');
  const finalUrl = await captured(context, projectId, selection, part);
  validateDownloadedMedia(part, kind);
  const identity = await context.mediaProbe.inspect(part, kind).catch((cause) => {
    throw new Error('web_page_media_bytes_invalid', { cause });
  });
  const path = join(dirname(part), `media${identity.extension}`);
  renameSyncWithSharingRetry(part, path);
  const same = await sameContent(context, projectId, hashFile(path));
  // For example, bytes picked as audio that the project already holds as a video give true, as
  // does the same kind under another MIME type. With no match, or a full match, it is false.
  const forceCopy =
    same !== undefined && (same.kind !== kind || mimeEssence(same.mimeType) !== identity.mimeType);
  return { path, identity, finalUrl, forceCopy };
}

export async function pictureData(
  { download }: Pick<WebPageContext, 'download'>,
  url: string,
  folder: string,
): Promise<string> {
  const targetPath = join(folder, 'picture');
  const found = await download({
    url: validateRemoteUrl(url).href,
    targetPath,
    maxBytes: MAX_WEB_PAGE_PICTURE_BYTES,
    accept: 'image/*',
  });
  // Drawn as a picture, an SVG runs no scripts.
  const mimeType =
    found.mimeType === SVG_TYPE ? SVG_TYPE : validateDownloadedMedia(targetPath, 'image').mimeType;
  return `data:${mimeType};base64,${readFileSync(targetPath, 'base64')}`;
}

/** Writes the bytes, and answers the address that they came from in the end. */
async function captured(
  context: WebPageContext,
  projectId: string,
  { kind, dataUrl, mediaAssetId, mediaUrl }: SelectedContent,
  targetPath: string,
): Promise<string | undefined> {
  // The sources are tried in a fixed order: embedded data, then a project file, then an address.
  // The first one that is defined decides, even if others are set.
  if (dataUrl !== undefined) {
    writeFileSync(targetPath, dataMedia(dataUrl, kind).bytes, { flag: 'wx' });
    return undefined;
  }
  if (mediaAssetId !== undefined) {
    const { asset, path } = await ownedAsset(context, projectId, mediaAssetId, 'web_page_media_asset');
    // Checked before copying, so an oversized file never reaches the work folder.
    if (statSync(path).size > DEFAULT_BOUNDED_DOWNLOAD_BYTES) throw new Error('web_page_media_size_invalid');
    copyFileSync(path, targetPath, constants.COPYFILE_EXCL);
    // It is the copy that gets hashed, so a change to the original during copying is noticed too.
    if (hashFile(targetPath).sha256 !== asset.sha256) throw new Error('web_page_media_asset_changed');
    return undefined;
  }
  // With the other two absent, the selection must carry an address; the cast relies on that.
  const url = mediaUrl as string;
  const found = await context.download({ url, targetPath, maxBytes: DEFAULT_BOUNDED_DOWNLOAD_BYTES });
  // For an image the declared type must begin with `image/`. A missing or generic type passes
  // here, as `selectionMedia` validates the bytes afterwards.
  if (found.mimeType && found.mimeType !== UNKNOWN_TYPE && !found.mimeType.startsWith(`${kind}/`)) {
    throw new Error('web_page_media_type_invalid');
  }
  return validateRemoteUrl(found.finalUrl || url).href;
}

async function sameContent(
  { repository }: WebPageContext,
  projectId: string,
  { sha256, size }: FileIdentity,
): Promise<ProjectAsset | undefined> {
  const assets = (await repository.listAssets(projectId)) as unknown as ProjectAsset[];
  // Tombstoned assets and those with a lifecycle other than `independent` do not count as the same
  // content.
  return assets.find(
    (asset) =>
      asset.lifecycle === 'independent' &&
      !asset.tombstoned &&
      asset.sha256 === sha256 &&
      asset.size === size,
  );
}
