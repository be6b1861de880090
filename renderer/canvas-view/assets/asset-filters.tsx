/*
 * Draws the controls that narrow, order and lay out the assets panel. It holds no state of its
 * own: the current filter, order and look come in as props, and a choice goes out through the
 * matching callback, to be seen here once the parent passes the new value back. The kind, search,
 * place, time and tag all belong to one filter object, while order and look travel separately.
 * Filtering and sorting themselves are done by the functions next to the row types.
 */
import { ArrowDownUp, LayoutGrid, List } from 'lucide-react';
import { TextField } from '../../ui/controls/field.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { Tabs } from '../../ui/controls/tabs.tsx';
import { MenuButton } from '../../ui/surfaces/menu.tsx';
import {
  ASSET_ROW_KINDS,
  type AssetFilter,
  type AssetOrder,
  type AssetTimeFilter,
  type AssetUse,
} from './asset-rows.ts';

/**
 * The button for this shows the icon and label of the look it switches to, not of the present one.
 */
export type AssetLook = 'list' | 'grid';

export interface AssetFiltersProps {
  filter: AssetFilter;
  /**
   * Gets a whole filter each time, never only the part that changed.
   */
  onFilter(filter: AssetFilter): void;
  order: AssetOrder;
  onOrder(order: AssetOrder): void;
  look: AssetLook;
  onLook(look: AssetLook): void;
  /** Those that any asset carries. */
  tags: readonly string[];
}

/**
 * The labels only name the spans; how many days each one reaches back is set in
 * withinAssetTimeFilter.
 */
const TIMES: readonly { value: AssetTimeFilter; label: string }[] = [
  { value: 'all', label: '全部时间' },
  { value: 'today', label: '今天' },
  { value: 'week', label: '近 7 天' },
  { value: 'month', label: '近 30 天' },
];
/**
 * The first choice still leaves out hidden assets, since filteredRows shows those under the last
 * choice alone.
 */
const USES: readonly { value: AssetUse; label: string }[] = [
  { value: 'any', label: '全部位置' },
  { value: 'used', label: '在此画布上' },
  { value: 'unused', label: '不在此画布上' },
  { value: 'hidden', label: '已隐藏' },
];
/**
 * The first one does no sorting of its own in sortedRows; it keeps the order in which assetRows
 * built the list.
 */
const ORDERS: readonly { value: AssetOrder; label: string }[] = [
  { value: 'newest', label: '最新在前' },
  { value: 'name', label: '按名称' },
  { value: 'size', label: '按大小' },
];

/** How the assets of a project are found again. */
export function AssetFilters(props: AssetFiltersProps) {
  const { filter, onFilter, order, onOrder, look, onLook, tags } = props;
  // Lays one changed field over the filter of this render, so choosing a tag keeps the search text
  // and the kind. The controls hand back plain strings, which are cast at the call; that holds
  // because their options are built from the typed lists above.
  const change = (part: Partial<AssetFilter>) => onFilter({ ...filter, ...part });
  return (
    <>
      <Tabs
        label="资产类型"
        look="segments"
        value={filter.kind}
        items={[
          { value: 'all', label: '全部' },
          ...ASSET_ROW_KINDS.map((each) => ({ ...each, value: each.kind })),
        ]}
        onChange={(kind) => change({ kind: kind as AssetFilter['kind'] })}
      />
      <div className="assets-panel-finding">
        <div className="assets-panel-search">
          <TextField
            label="搜索资产"
            hideLabel
            type="search"
            placeholder="搜索名称或标签"
            value={filter.search}
            actionId="canvas.assets-search"
            onValueChange={(search) => change({ search })}
          />
          <MenuButton
            icon={ArrowDownUp}
            iconOnly
            size="s"
            align="end"
            label="排序"
            actionId="canvas.assets-order"
            entries={ORDERS.map(({ value, label }) => ({
              id: value,
              label,
              checked: value === order,
              // Choosing the order that is already checked calls this as well, with the same
              // value.
              onSelect: () => onOrder(value),
            }))}
          />
          <IconButton
            icon={look === 'list' ? LayoutGrid : List}
            label={look === 'list' ? '网格视图' : '列表视图'}
            actionId="canvas.assets-look"
            onClick={() => onLook(look === 'list' ? 'grid' : 'list')}
          />
        </div>
        <div className="assets-panel-filters">
          <SettingsSelect
            label="位置"
            value={filter.use}
            options={USES}
            actionUiId="canvas.assets-use"
            onChange={(use) => change({ use: use as AssetUse })}
          />
          <SettingsSelect
            label="时间"
            value={filter.time}
            options={TIMES}
            actionUiId="canvas.assets-time"
            onChange={(time) => change({ time: time as AssetTimeFilter })}
          />
          {tags.length > 0 && (
            <SettingsSelect
              label="标签"
              value={filter.tag}
              options={[{ value: '', label: '全部标签' }, ...tags.map((tag) => ({ value: tag, label: tag }))]}
              actionUiId="canvas.assets-tag"
              onChange={(tag) => change({ tag })}
            />
          )}
        </div>
      </div>
    </>
  );
}
