/*
 * Maps the current shell view to its catalog page. Each page except the changelog gets the
 * workspace, and the ways out of a page are passed down as callbacks: opening a project goes to
 * the project library, opening a draft to the capability market.
 */
import type { ShellView } from '../layout/views.ts';
import type { Workspace } from '../workspace.ts';
import { AssetCenter } from './assets/asset-center.tsx';
import { ChangelogPage } from './changelog/changelog-page.tsx';
import { CapabilityMarket } from './market/capability-market.tsx';
import { ProjectLibrary } from './projects/project-library.tsx';
import { WorkflowLibrary } from './workflows/workflow-library.tsx';

export interface SourceCatalogPagesProps {
  view: ShellView;
  workspace: Workspace;
  onOpenProject(projectId: string): void;
  /** To the canvas, beside which the composer shows what a page wrote into it. */
  onOpenDraft(): void;
}

/** The pages of what lies outside the canvas. */
export function SourceCatalogPages({ view, workspace, onOpenProject, onOpenDraft }: SourceCatalogPagesProps) {
  if (view === 'projects') return <ProjectLibrary workspace={workspace} onOpenProject={onOpenProject} />;
  if (view === 'assets') return <AssetCenter workspace={workspace} />;
  if (view === 'workflows') return <WorkflowLibrary workspace={workspace} />;
  if (view === 'skills') {
    return <CapabilityMarket workspace={workspace} onOpenDraft={onOpenDraft} />;
  }
  if (view === 'changelog') return <ChangelogPage />;
  // Any other view draws nothing here, so a new one needs its own branch above.
  return null;
}
