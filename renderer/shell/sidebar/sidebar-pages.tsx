/*
 * Draws the buttons that lead to the pages beside the canvas, as icons on the folded rail and as
 * labelled buttons otherwise. One index in state says which button the Tab key reaches; arrow keys
 * move the focus, and the focus in turn moves that index. Clicking hands the page's view to
 * openShellView, and the view passed back in marks the current page.
 */
import { Clapperboard, Images, type LucideIcon, Sparkles, Workflow } from 'lucide-react';
import { type KeyboardEvent, useState } from 'react';
import { useListName, useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { rovingTarget } from '../../ui/surfaces/roving.ts';
import { openShellView } from '../layout/use-shell-view.ts';
import type { ShellView } from '../layout/views.ts';

/**
 * The order here is also the order of the arrow keys, since positions in this list are matched to
 * buttons in the page.
 */
const PAGES: readonly { view: ShellView; label: string; icon: LucideIcon }[] = [
  { view: 'projects', label: '项目库', icon: Clapperboard },
  { view: 'assets', label: '资产中心', icon: Images },
  { view: 'skills', label: 'Skill', icon: Sparkles },
  { view: 'workflows', label: 'ComfyUI 工作流', icon: Workflow },
];

/** The ways to what lies outside the canvas: for the Tab key one stop, in which the arrow keys go on. */
export function SidebarPages({ view, isRail = false }: { view: ShellView; isRail?: boolean }) {
  const t = useTranslate();
  const listName = useListName();
  const [stop, setStop] = useState(0);
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const target = rovingTarget(event.key, stop, PAGES.length);
    // Other keys keep their normal effect; only a handled key has its default prevented.
    if (target === undefined) return;
    event.preventDefault();
    // Finds the button by position, so each entry has to render exactly one button element. The
    // state is not set here: focusing triggers onFocus, which does it.
    event.currentTarget.querySelectorAll('button')[target]?.focus();
  };
  return (
    <nav
      className="sidebar-pages"
      aria-label={t('其他页面')}
      data-rail={isRail || undefined}
      onKeyDown={onKeyDown}
    >
      {PAGES.map(({ view: target, label, icon }, index) => {
        const shared = {
          icon,
          actionId: `shell.sidebar.${target}`,
          tabIndex: index === stop ? 0 : -1,
          'aria-current': target === view ? ('page' as const) : undefined,
          // Covers clicks and Tab as well as arrows, so the stop stays on the button used last.
          onFocus: () => setStop(index),
          onClick: () => openShellView(target),
        };
        return isRail ? (
          <IconButton key={target} label={listName(label)} tooltipSide="right" {...shared} />
        ) : (
          <Button key={target} size="s" look="quiet" {...shared}>
            {listName(label)}
          </Button>
        );
      })}
    </nav>
  );
}
