import { Boxes, ChevronRight } from 'lucide-react';
import { useMemo, useState } from 'react';
import { collectProjectMediaReferences } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { EmptyState } from '../../ui/controls/empty-state.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Tabs } from '../../ui/controls/tabs.tsx';
import { type OutputAsset, outputAssets } from '../context/context-lists.ts';
import { OutputPreviewDialog, OutputThumbnail } from '../context/output-pieces.tsx';
import { useReadModels } from '../context/use-read-models.ts';
import { type ArchivedChats, ArchivedChatsPanel } from './archived-chats.tsx';
import './project-detail-page.css';
import { useCanvasSnapshot } from './use-canvas-snapshot.ts';

export interface ProjectDetailTarget {
  projectId: string;
  canvasId: string;
  /** The name of the canvas. */
  title: string;
}

export interface ProjectDetailPageProps {
  target: ProjectDetailTarget;
  projectTitle: string;
  /** Nothing as long as the window has no conversations. */
  chats?: ArchivedChats;
  /** To the canvas that the window works on. */
  onBack: () => void;
  /** To the canvas that this page shows. */
  onBackToProject: () => void;
}

const TABS = [
  { value: 'assets', label: '资产', actionId: 'project-detail.canvas-assets-tab' },
  { value: 'chats', label: '聊天记录', actionId: 'project-detail.canvas-chats-tab' },
];

/** One canvas away from the canvas itself: its media and its chats. */
export function ProjectDetailPage(props: ProjectDetailPageProps) {
  const { target, projectTitle, chats, onBack, onBackToProject } = props;
  const t = useTranslate();
  const [tab, setTab] = useState('assets');
  const { projectId, canvasId, title } = target;
  return (
    <main
      className="project-detail"
      data-source-route="project-detail"
      data-project-id={projectId}
      data-canvas-id={canvasId}
    >
      <nav aria-label={t('位置')}>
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
          <CanvasAssetsLibrary projectId={projectId} canvasId={canvasId} />
        ) : (
          <ArchivedChatsPanel projectId={projectId} canvasId={canvasId} chats={chats} />
        )}
      </section>
    </main>
  );
}

function CanvasAssetsLibrary({ projectId, canvasId }: { projectId: string; canvasId: string }) {
  const t = useTranslate();
  const { snapshot, hasFailed } = useCanvasSnapshot(projectId, canvasId);
  const models = useReadModels(projectId);
  const [shown, setShown] = useState<OutputAsset | null>(null);
  const assets = useMemo(
    () => (snapshot && models ? assetsOf(snapshot.document, outputAssets(models)) : null),
    [snapshot, models],
  );
  if (hasFailed) return <EmptyState tone="error" title="画布加载失败，请返回后重试" />;
  if (!assets) return <EmptyState tone="loading" title="正在读取画布资产…" />;
  if (assets.length === 0) return <EmptyState icon={Boxes} title="这张画布还没有素材" />;
  return (
    <>
      <ul className="project-detail-assets">
        {assets.map((asset) => (
          <li key={asset.assetId}>
            <OutputThumbnail asset={asset} projectId={projectId} onOpen={() => setShown(asset)} />
            <span title={asset.label}>{asset.label || t('输出')}</span>
          </li>
        ))}
      </ul>
      <OutputPreviewDialog asset={shown} projectId={projectId} onClose={() => setShown(null)} />
    </>
  );
}

function assetsOf({ nodes }: CanvasDocument, assets: readonly OutputAsset[]): OutputAsset[] {
  const used = new Set(nodes.flatMap(collectProjectMediaReferences).map(({ assetId }) => assetId));
  return assets.filter(({ assetId }) => used.has(assetId));
}
