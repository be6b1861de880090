/*
 * Shows one asset in a dialog with a form for its name, tags, description and prompt. The outer
 * component owns the dialog and the question before unsaved text is lost; the inner one holds the
 * typed text and reports through a shared ref whether it differs from what is stored. Saving sends
 * the fields to onUpdate and closes the dialog if that succeeds.
 */
import { type RefObject, useEffect, useRef, useState } from 'react';
import { textOf } from '../../../config/contracts/json-values.ts';
import { useLanguage, useTranslate } from '../../i18n/language.tsx';
import { minuteText } from '../../i18n/times.ts';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea, TextField } from '../../ui/controls/field.tsx';
import { confirmDiscarding } from '../../ui/notices/alerts.ts';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { useMounted } from '../../ui/surfaces/presence.ts';
import { assetFacts } from './asset-facts.ts';
import type { StoredRow } from './asset-menu.ts';
import { AssetPreview } from './asset-preview.tsx';
import { tagsIn } from './asset-tags.ts';
import type { ProjectAssetOperations } from './project-asset-operations.ts';

export interface AssetDetailsDialogProps {
  /** None while it is closed. */
  row: StoredRow | null;
  projectId: string;
  readOnly: boolean;
  /**
   * Its answer decides whether the dialog closes after saving.
   */
  onUpdate: ProjectAssetOperations['handleUpdateAsset'];
  onRelink(row: StoredRow): void;
  onClose(): void;
}

/**
 * All four are texts as they stand in the fields; the tags become a list again when they are
 * saved.
 */
interface Details {
  label: string;
  description: string;
  prompt: string;
  tags: string;
}

/** An asset at its full size, and what is written about it. */
export function AssetDetailsDialog({ row, onClose, ...rest }: AssetDetailsDialogProps) {
  // Written by the form and read at closing. As a ref it causes no render of the dialog for each
  // key typed.
  const isUnsaved = useRef(false);
  const leave = async () => {
    // Asks just when something would be lost. Saving calls onClose directly and so passes by this
    // question.
    if (!isUnsaved.current || (await confirmDiscarding())) onClose();
  };
  return (
    <Dialog
      open={row !== null}
      size="l"
      title={row?.label ?? ''}
      onClose={() => void leave()}
      actionId="canvas.asset-details"
    >
      {row && <AssetDetails key={row.assetId} row={row} isUnsaved={isUnsaved} onClose={onClose} {...rest} />}
    </Dialog>
  );
}

type AssetDetailsProps = AssetDetailsDialogProps & { row: StoredRow; isUnsaved: RefObject<boolean> };

function AssetDetails(props: AssetDetailsProps) {
  const { row, projectId, readOnly, isUnsaved, onUpdate, onRelink, onClose } = props;
  const t = useTranslate();
  const language = useLanguage();
  const { asset, assetId } = row;
  // What the fields show until they are typed in. An empty label gives way to that of the row, and
  // the tags are joined with the comma of the language.
  const stored: Details = {
    label: textOf(asset?.label) || row.label,
    description: textOf(asset?.description),
    prompt: textOf(asset?.prompt),
    tags: row.tags.join(language === 'en' ? ', ' : '，'),
  };
  // The file may be linked anew meanwhile, or somebody else may write: what is typed here stays.
  const [typed, setTyped] = useState<Partial<Details>>({});
  // The typed values come last and win, even when the text is empty.
  const { label, description, prompt, tags } = { ...stored, ...typed };
  const write = (field: keyof Details) => (text: string) => setTyped((now) => ({ ...now, [field]: text }));
  // Text typed back to what is stored is no change: A made into AB and then A again closes without
  // a question.
  const hasChanged = (Object.keys(typed) as (keyof Details)[]).some(
    (field) => typed[field] !== stored[field],
  );
  // Has no dependency list, so it runs after each render and the ref keeps up with both the typed
  // and the stored text. The cleanup resets it when the form goes away; otherwise the next asset
  // would begin as unsaved.
  useEffect(() => {
    isUnsaved.current = hasChanged;
    return () => {
      isUnsaved.current = false;
    };
  });
  const [isBusy, setBusy] = useState(false);
  // The form has the asset id as its key, so it is unmounted when another asset is shown, while a
  // save may still be running.
  const mounted = useMounted();
  const cameIn = asset?.createdAt ? minuteText(asset.createdAt, language) : '';
  const save = async () => {
    setBusy(true);
    // All four fields are sent, not just the touched ones, so the others are written with the
    // values shown at this moment.
    const patch = { label, description, prompt, tags: tagsIn(tags, row.tags) };
    // If the answer is falsy, the dialog stays open with the typed text, and saving can be tried
    // again.
    const isDone = await onUpdate(assetId, patch);
    setBusy(false);
    // The details of another asset may be open by then.
    if (isDone && mounted.current) onClose();
  };
  return (
    <div className="asset-details">
      <AssetPreview row={row} projectId={projectId} onRelink={readOnly ? undefined : onRelink} />
      <form
        onSubmit={(event) => {
          // Otherwise the browser would submit the form itself and load a page.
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
          onValueChange={write('label')}
        />
        <TextField
          label="标签"
          hint="用逗号分开"
          value={tags}
          disabled={readOnly}
          actionId="canvas.asset-details.tags"
          onValueChange={write('tags')}
        />
        <TextArea
          label="描述"
          rows={3}
          value={description}
          maxLength={4000}
          disabled={readOnly}
          onValueChange={write('description')}
        />
        <TextArea
          label="提示词"
          rows={3}
          value={prompt}
          maxLength={8000}
          disabled={readOnly}
          onValueChange={write('prompt')}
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
