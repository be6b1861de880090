import type { Failure } from '../../../config/contracts/failure.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import './catalog-problem.css';

/** Says why the assets and tasks of a project can't be read. */
export function CatalogProblem({ error, onRetry }: { error: Failure | null; onRetry(): void }) {
  const t = useTranslate();
  if (!error) return null;
  return (
    <div className="catalog-problem" role="alert">
      <p>{t(error)}</p>
      <Button size="s" onClick={onRetry}>
        {t('重试')}
      </Button>
    </div>
  );
}
