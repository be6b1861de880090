/*
 * Lets the user point to model files or a folder and hands what was indexed to the owner. A menu
 * choice calls index without a path; if the backend has no dialog for that kind, a form opens
 * instead, and its submit calls index again with the typed path. Both ways end in
 * indexModelCatalogRoots, and a request counter keeps an outdated run from touching the state.
 */
import { useRef, useState } from 'react';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { MenuButton } from '../../ui/surfaces/menu.tsx';
import { type IndexedKind, type IndexedRoots, indexModelCatalogRoots } from './index-model-catalog-roots.ts';
import './composer.css';

export interface ModelIndexPanelProps {
  label: string;
  disabled?: boolean;
  onIndexed?: (indexed: IndexedRoots, kind: IndexedKind) => void;
}

/**
 * Names the backend ability that each kind needs; without it the path form takes over.
 */
const PICKERS = { files: 'selectModelFiles', directory: 'selectModelDirectory' } as const;
const PATH_LABELS = { files: '文件的完整路径', directory: '文件夹的完整路径' };

/** Has models found that lie outside the known folders. Where there is no file dialog, their path is typed. */
export function ModelIndexPanel({ label, disabled, onIndexed }: ModelIndexPanelProps) {
  const t = useTranslate();
  const request = useRef(0);
  const [isBusy, setBusy] = useState(false);
  const [typed, setTyped] = useState<{ kind: IndexedKind; path: string } | null>(null);
  const [failure, setFailure] = useState<Failure | null>(null);

  const index = async (kind: IndexedKind, path = '') => {
    const backend = getLocalBackend();
    // A typed path needs no dialog, so only a blank one leads to the form. Choosing files without
    // a dialog sets typed to an empty path, and submitting the form comes back here with text and
    // passes.
    if (!path.trim() && !backend.offers(PICKERS[kind])) {
      setTyped({ kind, path: '' });
      return;
    }
    request.current += 1;
    const own = request.current;
    // Once a second run raises the counter from 1 to 2, the first, whose own number is 1, may no
    // longer report its result, its failure or its end.
    const isLatest = () => own === request.current;
    setBusy(true);
    setFailure(null);
    try {
      const indexed = await indexModelCatalogRoots(backend, kind, path);
      // A run that brings back nothing leaves the form and its path as they are; finally still
      // ends the busy state.
      if (!isLatest() || !indexed) return;
      setTyped(null);
      // Called inside the try, so an error thrown by the owner's handler is shown as a failure
      // too.
      onIndexed?.(indexed, kind);
    } catch (error) {
      if (isLatest()) setFailure(failureOf(error));
    } finally {
      if (isLatest()) setBusy(false);
    }
  };
  return (
    <>
      <MenuButton
        label={label}
        size="s"
        disabled={disabled || isBusy}
        actionId="canvas.composer.index-models"
        entries={[
          { id: 'files', label: '选择文件…', onSelect: () => void index('files') },
          { id: 'directory', label: '选择文件夹…', onSelect: () => void index('directory') },
        ]}
      />
      {typed && (
        <form
          className="composer-path"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault();
            void index(typed.kind, typed.path);
          }}
        >
          <TextField
            label={PATH_LABELS[typed.kind]}
            value={typed.path}
            disabled={isBusy}
            onValueChange={(path) => setTyped({ ...typed, path })}
          />
          <Button type="submit" busy={isBusy} disabled={!typed.path.trim()}>
            {t('查找')}
          </Button>
        </form>
      )}
      {failure && (
        <p className="composer-notice" role="alert">
          {t(failure)}
        </p>
      )}
    </>
  );
}
