// Links to pictures, films and sounds of the project, as answers hold them.
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { resourcePreviewKind } from '../../media/resources/preview-kind.ts';
import { resourceIdentity } from '../../media/resources/resource-address.ts';

export type MediaKind = 'image' | 'video' | 'audio';

const ASSET_ID = /^asset:[^\s<>]+$/;
const OWN = /^(?:\/files\/id\/|\/workspace\/file\?)/;
const MEDIA: readonly string[] = ['image', 'video', 'audio'];

/** Something that the preview beside the canvas can show, not a place on the web or on the disk. */
export const isProjectResource = (href: string): boolean => ASSET_ID.test(href) || OWN.test(href);

/** Nothing for a link to anything else. */
export function mediaKindOf(href: string, label = ''): MediaKind | undefined {
  const kind = resourcePreviewKind(href, label);
  return MEDIA.includes(kind) ? (kind as MediaKind) : undefined;
}

/** Two links with the same answer show the same thing, however they are written. */
export function mediaLinkIdentity(href: string, projectId = ''): string {
  if (!isProjectResource(href)) return href;
  try {
    const { assetId, workspacePath, projectId: own = projectId } = resourceIdentity(href);
    if (assetId) return JSON.stringify([own, 'asset', assetId]);
    if (workspacePath) return JSON.stringify([own, 'workspace', workspacePath.replaceAll('\\', '/')]);
  } catch {
    // What can't be read is the same as itself only.
  }
  return href;
}

/** Something in the text concerns all of it: media, which show once, and notes at its end. */
export const needsWholeText = (text: string): boolean =>
  /\/files\/id\/|\/workspace\/file\?|asset:|!\[|^ {0,3}\[[^\]]+\]:|\[\^/im.test(text);

const GENERIC =
  /^(?:(?:生成|导出)?(?:的)?(?:图片|图像|视频|影片|音频|文件|素材|媒体)?(?:预览|结果|链接|文件)?|(?:查看|打开|点击查看|下载)(?:图片|视频|音频|文件|结果)?|(?:the |an? )?(?:generated |exported )?(?:image|picture|photo|video|audio|sound|file|media|result|preview|link|here)(?: preview| link| file| result)?|asset:\S*)[\s\d:：]*$/i;

/** A label that says no more than what kind of thing it is. */
export const isGenericMediaLabel = (label: string): boolean => GENERIC.test(label.trim());

const KIND_LABELS = { image: '图片', video: '视频', audio: '音频' } as const;

/** As its user reads it: the workspace names what nobody else has. */
export const shownMediaLabel = (
  label: string,
  kind: MediaKind,
  translate: (text: string) => string,
): string =>
  isGenericMediaLabel(label) ? translate(label || KIND_LABELS[kind]) : shownNodeTitle(label, kind, translate);
