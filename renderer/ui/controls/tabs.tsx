/*
 * Draws a tab list with a button for each item and leaves the choice to the caller, who passes
 * `value` and hears of changes through `onChange`. Clicks are handled on the buttons, while key
 * events bubble to the list and go to `handleCatalogTabKeys` along with the values of the items.
 */
import type { LucideIcon } from 'lucide-react';
import { useListName, useTranslate } from '../../i18n/language.tsx';
import { handleCatalogTabKeys } from './catalog-pages.ts';
import { Icon } from './icon.tsx';
import './tabs.css';

/**
 * The `value` serves as the React key, so it must be unique in a list. A `count` of 0 is shown;
 * only undefined leaves it out.
 */
export type TabItem = { value: string; label: string; icon?: LucideIcon; count?: number; actionId?: string };

export type TabsProps = {
  label: string;
  items: readonly TabItem[];
  value: string;
  onChange: (value: string) => void;
  /** Lines under the labels, or a small switch of its own for two to four choices. */
  look?: 'line' | 'segments';
  /** The id of the panel that the tabs change. */
  panelId?: string;
  actionId?: string;
};

export function Tabs({ label, items, value, onChange, look = 'line', panelId, actionId }: TabsProps) {
  const t = useTranslate();
  const listName = useListName();
  const values = items.map((item) => item.value);
  // An unknown value makes the first tab current. Otherwise every tab would have a `tabIndex` of
  // -1, and Tab could not reach the list.
  const current = values.includes(value) ? value : values[0];
  return (
    <div
      className="ui-tabs"
      role="tablist"
      aria-label={t(label)}
      data-look={look}
      data-action-ui-id={actionId}
      onKeyDown={(event) => handleCatalogTabKeys(event, values, value, onChange)}
    >
      {items.map((item) => (
        <button
          key={item.value}
          type="button"
          className="ui-tab"
          role="tab"
          aria-selected={item.value === current}
          aria-controls={panelId}
          tabIndex={item.value === current ? 0 : -1}
          data-action-ui-id={item.actionId}
          onClick={() => onChange(item.value)}
        >
          {item.icon && <Icon icon={item.icon} size="menu" />}
          {listName(item.label)}
          {item.count !== undefined && <span className="ui-tab-count">{item.count}</span>}
        </button>
      ))}
    </div>
  );
}
