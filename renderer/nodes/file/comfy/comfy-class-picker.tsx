/*
 * Lets the user find a node class by walking down the categories or by typing words, and reports
 * the entry chosen. The text decides which: while it is blank, the list shows what stands at the
 * wanted path, otherwise what the search finds in the whole catalog. Both results go through the
 * same pager. The path stays in state during a search, so emptying the text leads back to the same
 * category.
 */
import { ChevronRight } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import { useTranslate } from '../../../i18n/language.tsx';
import type { ComfyNodeCatalogEntry } from '../../../media-actions/workflows/comfy-node-catalog.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { useCatalogPage } from '../../../ui/controls/catalog-pages.ts';
import { TextField } from '../../../ui/controls/field.tsx';
import { Icon } from '../../../ui/controls/icon.tsx';
import { classLevel, searchClasses } from './class-tree.ts';
import './comfy-native-card.css';

export interface ComfyNativeClassPickerProps {
  /**
   * Level and search results are memoised on this array, so a new array in each render would
   * repeat the filtering.
   */
  catalog: readonly ComfyNodeCatalogEntry[];
  currentClass?: string;
  /**
   * Blocks the buttons that choose a class; categories, search and paging stay usable.
   */
  disabled?: boolean;
  onChoose: (entry: ComfyNodeCatalogEntry) => void;
}

/** Finds a node class of ComfyUI by its category or by words. */
export function ComfyNativeClassPicker(props: ComfyNativeClassPickerProps) {
  const { catalog, currentClass, disabled = false, onChoose } = props;
  const t = useTranslate();
  const [text, setText] = useState('');
  // The path asked for, which the catalog may not have in full. Breadcrumb and subcategories build
  // on level.path, the part that exists.
  const [wanted, setWanted] = useState<readonly string[]>([]);
  const list = useRef<HTMLUListElement>(null);
  // Blanks alone don't count as a search, as searchClasses would return the whole catalog for
  // them.
  const isSearch = text.trim() !== '';
  const level = useMemo(() => classLevel(catalog, wanted), [catalog, wanted]);
  const entries = useMemo(
    () => (isSearch ? searchClasses(catalog, text) : level.entries),
    [catalog, isSearch, text, level],
  );
  // Pages hold classes only; the subcategories are drawn in full above them. page counts from 0,
  // hence page + 1 in the footer and pageCount - 1 for the last page.
  const { items, page, pageCount, setPage } = useCatalogPage(entries, isSearch ? text : wanted);
  // The list element stays the same from page to page and could keep its scroll position, so the
  // new page is brought to its top.
  const turn = (next: number) => {
    setPage(next);
    list.current?.scrollTo({ top: 0 });
  };
  // In the breadcrumb '' stands for the root, and each button leads to slice(0, index). With
  // ['latent', 'more'], index 0 leads to [], index 1 to ['latent'], and index 2 is marked as the
  // current page. In the list, the slash in a category's key keeps it apart from a class of the
  // same name.
  return (
    <section className="comfy-picker" aria-label={t('选择 ComfyUI 节点')}>
      <TextField
        label="搜索 ComfyUI 节点"
        hideLabel
        placeholder="搜索节点或分类"
        value={text}
        onValueChange={setText}
        // The list comes after its dialog.
        autoFocus
      />
      {!isSearch && (
        <nav aria-label={t('ComfyUI 节点分类路径')}>
          {['', ...level.path].map((name, index) => (
            <button
              key={level.path.slice(0, index).join('/')}
              type="button"
              aria-current={index === level.path.length ? 'page' : undefined}
              onClick={() => setWanted(level.path.slice(0, index))}
            >
              {name || t('全部分类')}
            </button>
          ))}
        </nav>
      )}
      <ul ref={list} aria-label={t('ComfyUI 节点目录')}>
        {!isSearch &&
          level.categories.map((name) => (
            <li key={`/${name}`}>
              <button type="button" onClick={() => setWanted([...level.path, name])}>
                {name}
                <Icon icon={ChevronRight} size="menu" />
              </button>
            </li>
          ))}
        {items.map((entry) => (
          <li key={entry.className}>
            <button
              type="button"
              aria-pressed={entry.className === currentClass}
              disabled={disabled}
              title={entry.description}
              onClick={() => onChoose(entry)}
            >
              {entry.label}
              <small>{(isSearch && entry.category ? `${entry.category} · ` : '') + entry.className}</small>
            </button>
          </li>
        ))}
      </ul>
      {isSearch && entries.length === 0 && <p role="status">{t('未找到匹配的节点')}</p>}
      {pageCount > 1 && (
        <footer>
          <Button size="s" disabled={page === 0} onClick={() => turn(page - 1)}>
            {t('上一页')}
          </Button>
          <span role="status">
            {t('{page} / {pages} 页 · {count} 个节点', {
              page: page + 1,
              pages: pageCount,
              count: entries.length,
            })}
          </span>
          <Button size="s" disabled={page === pageCount - 1} onClick={() => turn(page + 1)}>
            {t('下一页')}
          </Button>
        </footer>
      )}
    </section>
  );
}
