import { useState } from 'react';
import { textOf } from '../../../config/contracts/json-values.ts';
import { useLanguage, useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea, TextField } from '../../ui/controls/field.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { assetFacts } from './asset-facts.ts';
import type { StoredRow } from './asset-menu.ts';
import { AssetPreview } from './asset-preview.tsx';
import type { ProjectAssetOperations } from './project-asset-operations.ts';

export interface AssetDetailsDialogProps {
  /** None while it is closed. */
  row: StoredRow | null;
  projectId: string;
  readOnly: boolean;
  onUpdate: ProjectAssetOperations['handleUpdateAsset'];
  onRelink(row: StoredRow): void;
  onClose(): void;
}

const BETWEEN_TAGS = /[,，、;；\n]/;

/** An asset at its full size, and what is written about it. */
export function AssetDetailsDialog({ row, onClose, ...rest }: AssetDetailsDialogProps) {
  return (
    <Dialog
      open={row !== null}
      size="l"
      title={row?.label ?? ''}
      onClose={onClose}
      actionId="canvas.asset-details"
    >
      {row && (
        <AssetDetails key={`${row.assetId} ${row.contentVersion}`} row={row} onClose={onClose} {...rest} />
      )}
    </Dialog>
  );
}

function AssetDetails(props: AssetDetailsDialogProps & { row: StoredRow }) {
  const { row, projectId, readOnly, onUpdate, onRelink, onClose } = props;
  const t = useTranslate();
  const language = useLanguage();
  const { asset, assetId } = row;
  const [label, setLabel] = useState(textOf(asset?.label) || row.label);
  const [description, setDescription] = useState(textOf(asset?.description));
  const [prompt, setPrompt] = useState(textOf(asset?.prompt));
  const [tags, setTags] = useState(row.tags.join(language === 'en' ? ', ' : '，'));
  const [isBusy, setBusy] = useState(false);
  const cameIn = asset?.createdAt
    ? new Intl.DateTimeFormat(language, { dateStyle: 'medium', timeStyle: 'short' }).format(asset.createdAt)
    : '';
  const save = async () => {
    setBusy(true);
    const patch = { label, description, prompt, tags: tags.split(BETWEEN_TAGS) };
    const isDone = await onUpdate(assetId, patch);
    setBusy(false);
    if (isDone) onClose();
  };
  return (
    <div className="asset-details">
      <AssetPreview row={row} projectId={projectId} onRelink={readOnly ? undefined : onRelink} />
      <form
        onSubmit={(event) => {
          event.preventDefault();
          void save();
        }}
      >
        <p className="asset-details-facts">
          {[...(asset ? assetFacts(asset) : []), cameIn].filter(Boolean).join(' · ')}
        </p>
        <TextField
          label="名称"
          value={label}
          maxLength={160}
          disabled={readOnly}
          actionId="canvas.asset-details.label"
          onValueChange={setLabel}
        />
        <TextField
          label="标签"
          hint="用逗号分开"
          value={tags}
          disabled={readOnly}
          actionId="canvas.asset-details.tags"
          onValueChange={setTags}
        />
        <TextArea
          label="描述"
          rows={3}
          value={description}
          maxLength={4000}
          disabled={readOnly}
          onValueChange={setDescription}
        />
        <TextArea
          label="提示词"
          rows={3}
          value={prompt}
          maxLength={8000}
          disabled={readOnly}
          onValueChange={setPrompt}
        />
        <Button
          type="submit"
          look="primary"
          busy={isBusy}
          disabled={readOnly || !label.trim()}
          actionId="canvas.asset-details.save"
        >
          {t('保存')}
        </Button>
      </form>
    </div>
  );
}
