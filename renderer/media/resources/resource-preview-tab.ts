// What a preview is called and how it shows, told by its address.
import { type ResourceKind, resourcePreviewKind } from './preview-kind.ts';
import { resourceIdentity } from './resource-address.ts';
import type { ResourcePreviewRequest } from './resource-preview-request.ts';

export interface ResourceTab extends Omit<ResourcePreviewRequest, 'projectId' | 'label'> {
  /** The address without brackets: one tab for each resource. */
  id: string;
  projectId: string;
  label: string;
  kind: ResourceKind;
}

const MAX_LABEL = 160;
const UNNAMED = '预览';

export function resourcePreviewTab(request: ResourcePreviewRequest): ResourceTab {
  const href = cleanedHref(request.href);
  const label = filenameOf(href) || request.label || lastSegment(href);
  return {
    ...request,
    id: href,
    href,
    projectId: request.projectId ?? '',
    label: label.trim().slice(0, MAX_LABEL) || UNNAMED,
    kind: resourcePreviewKind(href, request.label),
  };
}

export function isPreviewableResource(href: string, label = ''): boolean {
  try {
    const cleaned = cleanedHref(href);
    const isKnown = resourcePreviewKind(cleaned, label) !== 'unknown';
    return isKnown || resourceIdentity(cleaned).assetId !== undefined;
  } catch {
    return false;
  }
}

/** Links in texts may stand in angle brackets. */
const cleanedHref = (href: string): string => String(href).trim().replace(/^</, '').replace(/>$/, '');

/** Only files of the project say it. */
function filenameOf(href: string): string {
  const isOwn = /^(?:\/files\/id\/|asset:)/.test(href) || /^\/workspace\/file\?(?:.*&)?path=/.test(href);
  return (isOwn && URL.parse(href, 'http://resource.invalid')?.searchParams.get('filename')) || '';
}

function lastSegment(href: string): string {
  const segment = href
    .replace(/[?#].*$/s, '')
    .replaceAll('\\', '/')
    .split('/')
    .findLast((part) => part !== '');
  try {
    return decodeURIComponent(segment ?? '');
  } catch {
    return segment ?? '';
  }
}
