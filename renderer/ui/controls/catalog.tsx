/*
 * Draws the parts around a paged catalogue: a heading with room for messages and actions, a search
 * input and page controls. None of them keeps state: the caller's values come in as props and
 * edits go back through `onChange` and `setPage`, so nothing moves until the caller renders again.
 * The pager takes `page`, `pageCount` and `setPage` in the shape that `useCatalogPage` returns.
 * Strings are translated here, while nodes such as `messages` are drawn as given.
 */
import { Search } from 'lucide-react';
import type { ReactNode } from 'react';
import { useListName, useTranslate } from '../../i18n/language.tsx';
import { Button } from './button.tsx';
import './catalog.css';
import './field.css';
import { Icon } from './icon.tsx';

export type CatalogHeroProps = {
  title: string;
  description?: string;
  /** What became of the last action. It comes and goes beside the title, so that nothing moves below. */
  messages?: ReactNode;
  primaryAction?: ReactNode;
};

/** The head of a catalogue window. */
export function CatalogHero(props: CatalogHeroProps) {
  const { title, description, messages, primaryAction } = props;
  const t = useTranslate();
  const listName = useListName();
  return (
    <header className="ui-catalog-hero">
      <div>
        <h1>{listName(title)}</h1>
        {description && <p>{t(description)}</p>}
      </div>
      {messages && <div className="ui-catalog-messages">{messages}</div>}
      <div className="ui-catalog-actions">{primaryAction}</div>
    </header>
  );
}

export type CatalogSearchFieldProps = {
  value: string;
  onChange: (value: string) => void;
  placeholder: string;
  /**
   * The spoken name; the placeholder serves when it is left out, so the input has a name either
   * way.
   */
  label?: string;
  title?: string;
  actionUiId?: string;
};

export function CatalogSearchField({
  value,
  onChange,
  placeholder,
  label = placeholder,
  title,
  actionUiId,
}: CatalogSearchFieldProps) {
  const t = useTranslate();
  return (
    <div className="ui-search" title={title && t(title)}>
      <Icon icon={Search} size="menu" />
      <input
        type="search"
        className="ui-input"
        value={value}
        placeholder={t(placeholder)}
        aria-label={t(label)}
        data-action-ui-id={actionUiId}
        onChange={(event) => onChange(event.target.value)}
      />
    </div>
  );
}

export type CatalogPagerProps = {
  /**
   * Counts from 0. The reader sees one more: page 2 of 5 is shown as 3 / 5, and its numbered
   * button calls `setPage(2)`.
   */
  page: number;
  pageCount: number;
  setPage: (page: number) => void;
  label: string;
  /**
   * Gives one button for each page instead of a previous and next pair, so it suits short page
   * counts.
   */
  numbered?: boolean;
};

export function CatalogPager({ page, pageCount, setPage, label, numbered = false }: CatalogPagerProps) {
  const t = useTranslate();
  // A single page needs no controls. Past this check there are at least two pages, so the previous
  // and next buttons are not both disabled for a page within range.
  if (pageCount <= 1) return null;
  // Built once for both layouts. The status role lets a screen reader announce the new page while
  // the focus stays on the button.
  const status = (
    <span className="ui-pager-status" role="status">
      {t('第')} {page + 1} / {pageCount} {t('页')}
    </span>
  );
  return (
    <nav className="ui-pager" aria-label={`${t(label)}${t('分页')}`}>
      {numbered ? (
        <>
          {Array.from({ length: pageCount }, (_, index) => (
            <Button
              // biome-ignore lint/suspicious/noArrayIndexKey: a page is its number
              key={index}
              size="s"
              look="quiet"
              aria-label={`${t('第')} ${index + 1} ${t('页')}`}
              aria-current={index === page ? 'page' : undefined}
              onClick={() => setPage(index)}
            >
              {index + 1}
            </Button>
          ))}
          {status}
        </>
      ) : (
        <>
          <Button size="s" disabled={page === 0} onClick={() => setPage(page - 1)}>
            {t('上一页')}
          </Button>
          {status}
          <Button size="s" disabled={page === pageCount - 1} onClick={() => setPage(page + 1)}>
            {t('下一页')}
          </Button>
        </>
      )}
    </nav>
  );
}
