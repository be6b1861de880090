import type { ShellView } from '../layout/views.ts';
import type { Workspace } from '../workspace.ts';
import { AssetCenter } from './assets/asset-center.tsx';
import { ProjectLibrary } from './projects/project-library.tsx';

export interface SourceCatalogPagesProps {
  view: ShellView;
  workspace: Workspace;
  onOpenProject(projectId: string): void;
}

/** The pages of what lies outside the canvas. */
export function SourceCatalogPages({ view, workspace, onOpenProject }: SourceCatalogPagesProps) {
  if (view === 'projects') return <ProjectLibrary workspace={workspace} onOpenProject={onOpenProject} />;
  if (view === 'assets') return <AssetCenter workspace={workspace} />;
  return null;
}
