/*
 * Searches for models through the local backend and downloads the one somebody chooses. A search
 * fills the list, and each row works out what it would fetch and whether it may. After a download
 * the catalog goes to onDownloaded, so the owner of the catalog can show the new file. The search
 * and all rows share one page action, so while it is busy their buttons are disabled, and its
 * messages appear in one place above the list.
 */
import { Download, Search } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { isNonEmptyText, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { ModelCatalogView } from '../../../config/contracts/models/catalog-view.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { PageMessages } from '../catalog/catalog-page.tsx';
import { type PageAction, usePageAction } from '../catalog/page-action.ts';

/**
 * What a search result is taken to look like. The answer is only cast to it, so a row has to
 * manage without the optional fields.
 */
interface FoundModel {
  readonly repoId: string;
  readonly revision: string;
  readonly label?: string;
  readonly license?: string;
  readonly gated?: boolean;
  readonly files?: readonly string[];
  /** All that a reviewed model needs comes at once. */
  readonly installRecipeId?: string;
}

/**
 * Only files with these endings are offered, in upper or lower case: 'model.GGUF' is,
 * 'config.json' isn't.
 */
const WEIGHTS = /\.(?:safetensors|gguf|ckpt|pth|onnx)$/i;
/**
 * Counted without the spaces around the query, so ' a ' has a length of 1 and starts no search.
 */
const SHORTEST = 2;

/** Looks for models that aren't here yet, and fetches what somebody chooses. */
export function ModelSearch({ onDownloaded }: { onDownloaded(catalog: ModelCatalogView): void }) {
  const t = useTranslate();
  const action = usePageAction();
  const [query, setQuery] = useState('');
  const [found, setFound] = useState<readonly FoundModel[]>([]);
  // A backend has to offer both calls, since a search without a download would lead nowhere. The
  // return stays below the hooks, which must run at each render.
  if (!getLocalBackend().offers('modelSourceSearch', 'modelSourceDownload')) return null;
  const search = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    if (query.trim().length < SHORTEST) return;
    void action.run('search', async () => {
      const { results } = objectOf(await getLocalBackend().modelSourceSearch({ query }));
      const models = listOf(results) as FoundModel[];
      // An empty result clears the list too. A search that fails doesn't get here, so the earlier
      // results stay.
      setFound(models);
      return models.length === 0 ? t('没有找到模型，请换一个名称或粘贴模型页面的链接。') : undefined;
    });
  };
  return (
    <section aria-label={t('查找模型')}>
      <form className="model-files-search" onSubmit={search}>
        <TextField
          label="查找模型"
          hideLabel
          placeholder={t('按名称或链接查找更多模型')}
          value={query}
          actionId="model-files.search"
          onValueChange={setQuery}
        />
        <Button type="submit" icon={Search} busy={action.busy === 'search'} disabled={action.busy !== ''}>
          {t('查找')}
        </Button>
      </form>
      <PageMessages action={action} />
      <ul className="model-files-list">
        {found.map((model) => (
          <FoundRow
            key={`${model.repoId}@${model.revision}`}
            model={model}
            action={action}
            onDownloaded={onDownloaded}
          />
        ))}
      </ul>
    </section>
  );
}

interface FoundRowProps {
  model: FoundModel;
  action: PageAction;
  onDownloaded(catalog: ModelCatalogView): void;
}

function FoundRow({ model, action, onDownloaded }: FoundRowProps) {
  const t = useTranslate();
  const { repoId, revision, label, license, gated, files = [], installRecipeId } = model;
  const weights = files.filter((file) => WEIGHTS.test(file));
  // The first weights file is chosen beforehand, and this initial value counts only when the row
  // is mounted. The list's key holds the repoId and revision, so another model gets a new row and
  // its own first choice.
  const [filename, setFilename] = useState(weights[0] ?? '');
  // A gated model can't be fetched from here at all. Others need a recipe or a file: with only
  // 'config.json' in files, filename stays empty and the button is disabled.
  const canFetch = !gated && (installRecipeId !== undefined || filename !== '');
  const fetchModel = () =>
    action.run(repoId, async () => {
      const backend = getLocalBackend();
      // A recipe stands for the whole model, so the repository, revision and file are left out.
      const wanted = installRecipeId ? { installRecipeId } : { repoId, revision, filename };
      // The button's label agrees to the license, so a press on it is the consent that is passed
      // on.
      const answer = await backend.modelSourceDownload({ ...wanted, licenseAccepted: true });
      // The catalog is asked for separately only when the answer doesn't carry one.
      const catalog = objectOf(answer).catalog ?? (await backend.modelCatalog());
      onDownloaded(catalog as ModelCatalogView);
      return t('模型已下载，可以在节点的模型菜单中选择。');
    });
  return (
    <li className="model-file">
      <div>
        <strong>{label ?? repoId}</strong>
        <small>
          {isNonEmptyText(license) ? `${t('许可：')}${license}` : t('许可未注明，请先在模型页面查看。')}
        </small>
        {gated && <small>{t('需要先在模型页面登录并同意条款，不能直接下载。')}</small>}
      </div>
      {!installRecipeId && weights.length > 1 && (
        <SettingsSelect
          label="文件"
          value={filename}
          options={weights.map((file) => ({ value: file, label: file }))}
          actionUiId="model-files.file"
          onChange={setFilename}
        />
      )}
      <Button
        size="s"
        icon={Download}
        busy={action.busy === repoId}
        disabled={!canFetch || action.busy !== ''}
        actionId="model-files.download"
        onClick={() => void fetchModel()}
      >
        {t('同意许可并下载')}
      </Button>
    </li>
  );
}
