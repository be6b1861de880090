import { Clapperboard, type LucideIcon } from 'lucide-react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { openShellView } from '../layout/use-shell-view.ts';
import type { ShellView } from '../layout/views.ts';

const PAGES: readonly { view: ShellView; label: string; icon: LucideIcon }[] = [
  { view: 'projects', label: '项目库', icon: Clapperboard },
];

/** The ways to what lies outside the canvas. */
export function SidebarPages({ view, isRail = false }: { view: ShellView; isRail?: boolean }) {
  const t = useTranslate();
  const buttons = PAGES.map(({ view: target, label, icon }) => {
    const shared = {
      icon,
      actionId: `shell.sidebar.${target}`,
      'aria-current': target === view ? ('page' as const) : undefined,
      onClick: () => openShellView(target),
    };
    return isRail ? (
      <IconButton key={target} label={label} tooltipSide="right" {...shared} />
    ) : (
      <Button key={target} size="s" look="quiet" {...shared}>
        {t(label)}
      </Button>
    );
  });
  return isRail ? buttons : <nav className="sidebar-pages">{buttons}</nav>;
}
