/*
 * Shows one asset in full: its preview, then the description and prompt where they hold text, then
 * the files attached to it. The asset names its attachments by id, and they are looked up in the
 * given list on each render.
 */
import { listOf, textOf } from '../../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { AssetPreview } from './asset-preview.tsx';
import { AttachedFiles } from './attached-files.tsx';

/** All there is to see and read of an asset. */
export function AssetDetails({
  asset,
  assets,
  projectId,
}: {
  asset: ProjectAsset;
  assets: readonly ProjectAsset[];
  projectId: string;
}) {
  const t = useTranslate();
  // Keeps the order of the ids; one that is not in the list or is tombstoned drops out.
  const attached = listOf(asset.attachments).flatMap(
    (id) => assets.find(({ assetId, tombstoned }) => assetId === id && !tombstoned) ?? [],
  );
  return (
    <>
      <AssetPreview asset={asset} projectId={projectId} />
      {[asset.description, asset.prompt]
        .map(textOf)
        .filter(Boolean)
        .map((text) => (
          <p key={text} className="asset-center-text">
            {text}
          </p>
        ))}
      {attached.length > 0 && (
        <>
          <h3>{t('附件')}</h3>
          <AttachedFiles files={attached} projectId={projectId} />
        </>
      )}
    </>
  );
}
