/*
 * Searches projects, canvases and cards from one field and opens what is chosen. A window-wide
 * shortcut sets the open state, and the inner `Search` exists only while the dialog is open. The
 * lists it searches may arrive piece by piece; each arrival computes the results again, while the
 * chosen row is remembered by its key. Arrow keys and pointer move the choice, and Enter or a
 * click both end in `go`.
 */
import { FolderOpen, LayoutDashboard, type LucideIcon, Type } from 'lucide-react';
import { type KeyboardEvent, useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { nodeTypeLabel } from '../../../config/canvas-model/kinds/node-catalog.ts';
import { shownNodeTitle } from '../../../config/canvas-model/kinds/shown-title.ts';
import { nodeDisplayTitle } from '../../canvas-engine/scene/card-entries.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { nodeKindView } from '../../nodes/node-kinds.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { focusQuietly } from '../../ui/surfaces/focus.ts';
import { isComposing } from '../../ui/surfaces/surface-stack.ts';
import { goToNode } from '../projects/go-to-node.ts';
import { shownCanvasName } from '../projects/project-names.ts';
import type { SidebarOperations } from '../sidebar/sidebar-operations.ts';
import { useProjectCatalog } from '../use-workspace.ts';
import type { Workspace } from '../workspace.ts';
import { type SearchResult, searchWorkspace } from './search-results.ts';
import { useSearchedCards } from './use-searched-cards.ts';
import './global-search-dialog.css';

export interface GlobalSearchDialogProps {
  open: boolean;
  onClose: () => void;
  workspace: Workspace;
  operations: SidebarOperations;
}

/** Whether the search is open. Ctrl+K opens it from everywhere. */
export function useGlobalSearch(): [boolean, (isOpen: boolean) => void] {
  const [isOpen, setOpen] = useState(false);
  useEffect(() => {
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      // Either Ctrl or the Command key will do, but with Alt or Shift held the combination is left
      // to others.
      const withCommandKey = (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey;
      if (!withCommandKey || event.key.toLowerCase() !== 'k' || isComposing(event)) return;
      // Keeps the browser from using the shortcut for itself.
      event.preventDefault();
      setOpen(true);
    };
    // Listening in the capture phase gets the key before handlers within the page can stop it. The
    // removal needs the same `true`, or the listener would stay.
    window.addEventListener('keydown', onKeyDown, true);
    return () => window.removeEventListener('keydown', onKeyDown, true);
  }, []);
  return [isOpen, setOpen];
}

function iconOf(result: SearchResult): LucideIcon {
  // A card type without a view of its own gets the text icon.
  if (result.kind === 'node') return nodeKindView(result.nodeType)?.icon ?? Type;
  return result.kind === 'canvas' ? LayoutDashboard : FolderOpen;
}

/** Finds projects, canvases and the cards on them, and goes there. */
export function GlobalSearchDialog({ open, onClose, workspace, operations }: GlobalSearchDialogProps) {
  // Since `Search` is mounted anew at every opening, the field starts empty and nothing is chosen.
  return (
    <Dialog open={open} title="搜索" onClose={onClose} actionId="shell.search">
      {open && <Search onClose={onClose} workspace={workspace} operations={operations} />}
    </Dialog>
  );
}

function Search({ onClose, workspace, operations }: Omit<GlobalSearchDialogProps, 'open'>) {
  const t = useTranslate();
  const { directory } = workspace;
  const { projects } = useProjectCatalog(workspace);
  const canvases = useStore(directory.state, ({ lists }) => lists);
  const [query, setQuery] = useState('');
  // Cards are asked for only once the query holds more than blanks.
  const cards = useSearchedCards(workspace, query.trim() !== '');
  // Holds the result, not its position. If its key is no longer among the results, `findIndex`
  // gives −1 and `at` becomes 0, so the first row is marked.
  const [chosen, choose] = useState<SearchResult | null>(null);
  useEffect(() => {
    // Asks for the canvases of every project, again whenever the catalogue changes. A failure is
    // swallowed, so that one project's list can't disturb the search through the rest.
    for (const project of projects) void directory.request(project.projectId).catch(() => {});
  }, [directory, projects]);
  // The translator is among the dependencies because canvas names and card titles are put into the
  // user's language before the search sees them.
  const results = useMemo(
    () =>
      searchWorkspace(query, {
        projects,
        canvases,
        cards,
        canvasName: (name) => shownCanvasName(name, t),
        titleOf: (node) => shownNodeTitle(nodeDisplayTitle(node, nodeTypeLabel(node.type)), node.type, t),
      }),
    [query, projects, canvases, cards, t],
  );
  // What is found late may stand above what was chosen.
  const at = Math.max(
    0,
    results.findIndex(({ key }) => key === chosen?.key),
  );

  const go = (result: SearchResult) => {
    // The dialog is told to close first, and the canvas gets the focus only in the next animation
    // frame, so the closing dialog has a chance to go before then.
    onClose();
    if (result.kind === 'node') void goToNode(workspace, operations, result);
    else if (result.kind === 'project') workspace.selectProject(result.projectId);
    else void operations.handleOpenCanvas({ projectId: result.projectId }, result.canvasId);
    // What was found is worked on next, also by keyboard.
    requestAnimationFrame(() => focusQuietly(document.querySelector('.native-canvas')));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // An Enter that confirms text in an input method must not open a result. Without results the
    // remainder below would be NaN and `go` would get nothing.
    if (isComposing(event.nativeEvent) || results.length === 0) return;
    const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };
    const step = steps[event.key];
    if (step !== undefined) {
      event.preventDefault();
      // Goes around the ends: with three results, up from 0 gives (0 − 1 + 3) % 3 = 2, and down
      // from 2 gives 0.
      choose(results[(at + step + results.length) % results.length]!);
    } else if (event.key === 'Enter') {
      event.preventDefault();
      go(results[at]!);
    }
  };
  return (
    <div className="global-search">
      <input
        className="ui-input"
        type="search"
        role="combobox"
        aria-expanded={results.length > 0}
        aria-controls="global-search-results"
        aria-activedescendant={results[at] && `global-search-${at}`}
        aria-label={t('搜索')}
        placeholder={t('项目、创作页或节点内容')}
        data-initial-focus=""
        value={query}
        onChange={(event) => {
          setQuery(event.target.value);
          // A new query drops the old choice, so its best-placed result, the first row, is marked.
          choose(null);
        }}
        onKeyDown={onKeyDown}
      />
      <div id="global-search-results" role="listbox" aria-label={t('搜索结果')}>
        {results.map((result, index) => (
          // biome-ignore lint/a11y/useKeyWithClickEvents: the field above holds the keyboard
          <div
            key={result.key}
            ref={(row) => {
              // This function is new at each render, so React calls it again each time and the
              // marked row is kept in view. With `nearest`, a row already visible doesn't move; on
              // removal `row` is null.
              if (index === at) row?.scrollIntoView({ block: 'nearest' });
            }}
            id={`global-search-${index}`}
            className="global-search-row"
            role="option"
            tabIndex={-1}
            aria-selected={index === at}
            onPointerMove={() => choose(result)}
            onClick={() => go(result)}
          >
            <Icon icon={iconOf(result)} size="menu" />
            <span>{result.title}</span>
            <small>{result.detail}</small>
          </div>
        ))}
      </div>
      {query.trim() !== '' && results.length === 0 && <p role="status">{t('没有找到相符的内容')}</p>}
    </div>
  );
}
