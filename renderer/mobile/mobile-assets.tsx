/*
 * Shows the assets of a project on a phone, as cards to tap and as a sheet that loads the chosen
 * original. An asset record is first reduced to the few fields both components need, with defaults
 * for what is absent. Images, films and sounds can be shown in the sheet; any other kind counts as
 * a file and gets a notice instead.
 */
import { contentVersionOf, type ProjectAsset } from '../../config/contracts/project-asset.ts';
import { AssetRowThumbnail } from '../canvas-view/assets/asset-row-thumbnail.tsx';
import type { AssetRowKind } from '../canvas-view/assets/asset-rows.ts';
import { useLanguage, useTranslate } from '../i18n/language.tsx';
import { dayText } from '../i18n/times.ts';
import { useProjectAssetObjectUrl } from '../media/use-project-asset-url.ts';
import { MobileSheetDialog } from './mobile-sheet-dialog.tsx';

export interface MobileAsset {
  id: string;
  name: string;
  /**
   * Any text, not just the kinds that can be shown; each component sorts that out for itself.
   */
  kind: string;
  createdAt?: number;
  contentVersion: number;
}

const KINDS: readonly AssetRowKind[] = ['image', 'video', 'audio'];
/**
 * Has no word for files, so the card falls back to one when the lookup finds nothing.
 */
const WORDS: Readonly<Record<string, string>> = { image: '图片', video: '视频', audio: '音频' };

/**
 * An empty name gives way to the label: name '' with label 'Sea' shows 'Sea'. The time of the last
 * update stands in only when no creation time is set.
 */
export const mobileAsset = (asset: ProjectAsset): MobileAsset => ({
  id: asset.assetId,
  name: asset.name || asset.label || '未命名资产',
  kind: asset.kind || 'file',
  createdAt: asset.createdAt ?? asset.updatedAt,
  contentVersion: contentVersionOf(asset),
});

export function MobileAssetCard({
  asset,
  projectId,
  onOpen,
}: {
  asset: MobileAsset;
  projectId: string;
  onOpen: () => void;
}) {
  const t = useTranslate();
  const language = useLanguage();
  const { id: assetId, name, createdAt, contentVersion } = asset;
  // Narrows the free text to a kind that the thumbnail knows: 'video' stays, while 'font' becomes
  // 'file'.
  const kind = KINDS.find((each) => each === asset.kind) ?? 'file';
  // Without a creation time this is falsy, and the filter below drops it, so the line holds the
  // kind alone with no stray space.
  const date = createdAt && dayText(createdAt, language);
  return (
    <button type="button" className="mobile-asset" onClick={onOpen}>
      <AssetRowThumbnail row={{ assetId, kind, contentVersion }} projectId={projectId} />
      <strong>{t(name)}</strong>
      <small>{[t(WORDS[kind] ?? '文件'), date].filter(Boolean).join(' ')}</small>
    </button>
  );
}

export function MobileAssetPreviewSheet({
  asset,
  projectId,
  onClose,
}: {
  asset: MobileAsset;
  projectId: string;
  onClose: () => void;
}) {
  const t = useTranslate();
  const { id: assetId, kind, name, contentVersion } = asset;
  const isShowable = KINDS.some((each) => each === kind);
  // A hook has to run on every render, so it is called for files too, but then with empty data
  // that names no asset. The content version goes along so that a changed file is loaded anew.
  const { url, state } = useProjectAssetObjectUrl(projectId, {
    id: assetId,
    type: isShowable ? kind : 'file',
    data: isShowable ? { assetId, contentVersion } : {},
  });
  return (
    <MobileSheetDialog
      title={name}
      closeLabel="关闭预览"
      compact
      className="mobile-preview"
      onClose={onClose}
    >
      {!isShowable && <p>{t('暂不支持直接预览此文件类型')}</p>}
      {state === 'loading' && <p role="status">{t('正在从电脑端加载原文件...')}</p>}
      {state === 'failed' && <p role="alert">{t('该素材暂时无法读取')}</p>}
      {url && kind === 'image' && <img src={url} alt={name} />}
      {/* biome-ignore lint/a11y/useMediaCaption: the films are the user's own */}
      {url && kind === 'video' && <video src={url} controls playsInline />}
      {/* biome-ignore lint/a11y/useMediaCaption: so are the sounds */}
      {url && kind === 'audio' && <audio src={url} controls />}
    </MobileSheetDialog>
  );
}
