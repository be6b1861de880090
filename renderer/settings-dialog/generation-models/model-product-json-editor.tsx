/*
 * Lets a person edit the records of one model product as JSON and save only the fields that
 * differ. Opening takes a snapshot of the current configuration and turns the product's records
 * into text; saving checks the text against those records, sends patches with the snapshot's
 * revision and digest, and starts a new draft from the answer. While a draft is open the catalog
 * may change underneath it: an untouched draft follows by itself, an edited one is kept and can't
 * be saved until the current state is read.
 */
import { useEffect, useId, useRef, useState } from 'react';
import { failure, failureOf, messageOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import type { ModelCatalogView } from '../../../config/contracts/models/catalog-view.ts';
import type { ModelProductRegistrySnapshot } from '../../../config/contracts/models/registry/registry-snapshot.ts';
import { configurationValueEqual } from '../../../config/contracts/values/configuration-fields.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { acceptGenerationModelCatalog } from '../../model-routes/catalog/model-catalog.ts';
import { useGenerationModelCatalog } from '../../model-routes/catalog/use-model-catalog.ts';
import { tellModelCatalogChanged } from '../../settings/model-catalog-event.ts';
import { Button } from '../../ui/controls/button.tsx';
import { SaidText } from '../../ui/text/said-text.tsx';
import {
  extractModelProductRecords,
  type ModelProductRecords,
  pickSavedRecords,
  validateEditedModelProduct,
} from './model-product-records.ts';

/**
 * The kind of snapshot that carries a configuration, as records can only be taken from such a one.
 */
type Readable = Extract<ModelProductRegistrySnapshot, { configuration: object }>;

/**
 * The three belong together: records and text both come from snapshot, and a save measures the
 * text against records and sends the revision of snapshot. Only text may be replaced alone, as
 * typing does.
 */
interface Draft {
  readonly snapshot: Readable;
  readonly records: ModelProductRecords;
  readonly text: string;
}

/**
 * Used both to fill the field and to tell whether it was touched, so both must format alike. Even
 * a changed space counts as an edit.
 */
const textFor = (records: ModelProductRecords): string => JSON.stringify(records, null, 2);

function draftOf(snapshot: Readable, productId: string): Draft {
  const records = extractModelProductRecords(snapshot.configuration, productId);
  return { snapshot, records, text: textFor(records) };
}

/** The JSON of one model. What was typed stays until its user lets it go, whoever else saves something. */
export function ModelProductJsonEditor({ productId, disabled }: { productId: string; disabled: boolean }) {
  const t = useTranslate();
  const hint = useId();
  const { modelConfiguration } = useGenerationModelCatalog(false);
  // Undefined unless the configuration is valid and still contains the product. That disables
  // opening and reading, and keeps draftOf from throwing for a product that is gone.
  const current =
    modelConfiguration?.status === 'valid' &&
    modelConfiguration.configuration.products.some(({ id }) => id === productId)
      ? modelConfiguration
      : undefined;
  const [draft, setDraft] = useState<Draft>();
  const [message, setMessage] = useState<Said>('');
  const [isSaving, setSaving] = useState(false);
  const isLeft = useRef(false);
  useEffect(() => {
    // React's strict mode runs an effect, its cleanup and the effect again on mounting in
    // development. Without this reset the editor would take itself for left, and a save would
    // never end its busy state.
    isLeft.current = false;
    return () => {
      isLeft.current = true;
    };
  }, []);

  // Also true when there is no configuration at the moment, since the digest is then undefined.
  const isStale = draft !== undefined && draft.snapshot.sourceDigest !== modelConfiguration?.sourceDigest;
  const isUntouched = draft !== undefined && draft.text === textFor(draft.records);
  useEffect(() => {
    // Only a draft equal to its own records is replaced, so no typing is lost. During a save it
    // waits, because save sets the next draft itself.
    if (isStale && isUntouched && current && !isSaving) setDraft(draftOf(current, productId));
  }, [isStale, isUntouched, current, productId, isSaving]);

  // Serves both the first opening and the button that reads the current state, where it replaces
  // the text that was typed.
  const open = () => {
    setMessage('');
    if (current) setDraft(draftOf(current, productId));
  };

  // Returns the text for a success and throws for all else; onSave turns what is thrown into a
  // message. On a failure the draft isn't touched, so the text can be corrected and saved again.
  async function save({ snapshot, records, text }: Draft): Promise<Said> {
    const backend = getLocalBackend();
    if (!backend.offers('modelProductConfigure')) throw failure('model_json_no_service');
    const edited: unknown = JSON.parse(text);
    const recordPatches = validateEditedModelProduct(records, edited);
    if (recordPatches.length === 0) return '配置没有变动。';
    // Taken from the snapshot that the text was made from, not from the newest one, so that the
    // backend can notice a change made in between.
    const { revision: expectedRevision, sourceDigest: expectedDigest } = snapshot;
    const saved = await backend.modelProductConfigure({ recordPatches, expectedRevision, expectedDigest });
    if (!saved.ok || !saved.configuration) {
      // So that there is a newer state to read.
      tellModelCatalogChanged();
      throw failure('model_json_outdated');
    }
    const kept = pickSavedRecords(saved.configuration, records);
    // The saved records are compared with the typed ones, so a value that the backend altered or
    // dropped is reported instead of passing as saved.
    if (!configurationValueEqual(kept, edited)) throw failure('model_json_not_kept');
    const catalog =
      (saved as { modelCatalog?: ModelCatalogView }).modelCatalog ?? (await backend.modelCatalog());
    // The catalog may have been built from another configuration than the one just saved. It is
    // accepted only if the digests match; otherwise the event alone makes the others read again,
    // and the message says that syncing goes on.
    const isCurrent = catalog?.productRegistry?.configurationDigest === saved.configurationDigest;
    if (catalog && isCurrent) acceptGenerationModelCatalog(backend, catalog, saved);
    tellModelCatalogChanged();
    // The saved state becomes the new base, so that the next save sends only later edits, with the
    // new revision.
    if (!isLeft.current) setDraft({ snapshot: saved as Readable, records: kept, text: textFor(kept) });
    return isCurrent ? '模型配置已保存并同步。' : '模型配置已保存，正在同步当前版本。';
  }

  async function onSave(given: Draft): Promise<void> {
    setSaving(true);
    setMessage('');
    const told = await save(given).catch((error: unknown): Said => {
      // Where the text is no JSON, the browser says where.
      if (error instanceof SyntaxError) return messageOf(error);
      return failureOf(error);
    });
    // After leaving there is nobody to show the result to. The save itself was not stopped.
    if (isLeft.current) return;
    setSaving(false);
    setMessage(told);
  }

  if (!draft) {
    return (
      <Button size="s" disabled={disabled || !current} actionId="model-product.edit-settings" onClick={open}>
        {t('编辑模型配置')}
      </Button>
    );
  }
  return (
    <div className="model-json" data-action-ui-id="model-product.json-editor">
      <textarea
        rows={12}
        aria-label={t('当前模型 JSON 配置')}
        aria-describedby={hint}
        spellCheck={false}
        disabled={disabled || isSaving}
        value={draft.text}
        onChange={({ target }) => setDraft({ ...draft, text: target.value })}
      />
      {isStale && <p role="status">{t('配置已更新。草稿可复制，读取当前配置后可以继续编辑。')}</p>}
      <div className="settings-actions">
        <Button
          look="primary"
          busy={isSaving}
          disabled={disabled || isSaving || isStale}
          actionId="model-product.save-settings"
          onClick={() => void onSave(draft)}
        >
          {t('保存模型配置')}
        </Button>
        {isStale && (
          <Button disabled={isSaving || !current} actionId="model-product.read-settings" onClick={open}>
            {t('读取当前配置')}
          </Button>
        )}
        <Button
          disabled={isSaving}
          onClick={() => {
            // Closing drops the draft without asking, along with any unsaved text.
            setDraft(undefined);
            setMessage('');
          }}
        >
          {t('关闭编辑')}
        </Button>
      </div>
      <p id={hint} role="status">
        {message && <SaidText said={message} />}
      </p>
    </div>
  );
}
