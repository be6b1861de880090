/*
 * Renders a page about one canvas, with a breadcrumb on top and a tab panel below that shows
 * either the canvas's assets or its archived chats. The target fixes which project and canvas the
 * page describes, while the selected tab is the page's own state. That state feeds the tab strip,
 * the panel's key and the choice of the child component, so they change together in one render.
 * The ways out are callbacks of the parent; the page itself does not navigate.
 */
import { ChevronRight, PanelsTopLeft } from 'lucide-react';
import { useState } from 'react';
import { archivedChats } from '../../agent/conversations/archived-chats.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Tabs } from '../../ui/controls/tabs.tsx';
import { CanvasCover } from '../catalog/projects/canvas-cover.tsx';
import '../catalog/catalog-page.css';
import type { ProjectDetailTarget } from '../layout/views.ts';
import { ArchivedChatsPanel } from './archived-chats.tsx';
import { CanvasAssetsLibrary } from './canvas-assets-library.tsx';
import './project-detail-page.css';

export interface ProjectDetailPageProps {
  target: ProjectDetailTarget;
  projectTitle: string;
  /** To the canvas that the window works on. */
  onBack: () => void;
  /** To the canvas that this page shows. */
  onBackToProject: () => void;
}

/**
 * The page compares these values: `assets` chooses the assets library and every other value falls
 * to the chats, so a third tab needs a branch of its own. They also end up in the panel's
 * `data-action-ui-id`, for example `project-detail.canvas-chats`.
 */
const TABS = [
  { value: 'assets', label: '资产', actionId: 'project-detail.canvas-assets-tab' },
  { value: 'chats', label: '聊天记录', actionId: 'project-detail.canvas-chats-tab' },
];

/** One canvas away from the canvas itself: its media and its chats. */
export function ProjectDetailPage(props: ProjectDetailPageProps) {
  const { target, projectTitle, onBack, onBackToProject } = props;
  const t = useTranslate();
  // A new target doesn't reset this while the page stays mounted. The content below is mounted
  // anew all the same, because the panel's key holds project, canvas and tab.
  const [tab, setTab] = useState('assets');
  const { projectId, canvasId, title } = target;
  return (
    <main
      className="project-detail"
      data-source-route="project-detail"
      data-project-id={projectId}
      data-canvas-id={canvasId}
    >
      <nav aria-label={t('当前位置')}>
        <CanvasCover
          projectId={projectId}
          canvasId={canvasId}
          isDefault={canvasId === projectId}
          placeholder={<Icon icon={PanelsTopLeft} size="menu" />}
        />
        <Button look="quiet" size="s" actionId="project-detail.breadcrumb-root" onClick={onBack}>
          {t('项目库')}
        </Button>
        <Icon icon={ChevronRight} size="menu" />
        <Button look="quiet" size="s" actionId="project-detail.breadcrumb-project" onClick={onBackToProject}>
          {projectTitle}
        </Button>
        <Icon icon={ChevronRight} size="menu" />
        <strong aria-current="page">{title}</strong>
        <Button size="s" onClick={onBackToProject}>
          {t('返回画布总览')}
        </Button>
      </nav>
      <Tabs label="画布资产页面" items={TABS} value={tab} panelId="project-detail-panel" onChange={setTab} />
      <section
        id="project-detail-panel"
        role="tabpanel"
        data-action-ui-id={`project-detail.canvas-${tab}`}
        key={`${projectId} ${canvasId} ${tab}`}
      >
        {tab === 'assets' ? (
          <CanvasAssetsLibrary projectId={projectId} projectTitle={projectTitle} canvasId={canvasId} />
        ) : (
          <ArchivedChatsPanel projectId={projectId} canvasId={canvasId} chats={archivedChats} />
        )}
      </section>
    </main>
  );
}
