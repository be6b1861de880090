// Pages that stand in the place of the canvas, or above it: each is loaded when it is opened.
import { lazyPart } from '../ui/surfaces/lazy-part.ts';

export const HomePage = lazyPart(async () => ({
  default: (await import('./home/home-page.tsx')).HomePage,
}));

export const WorkspaceSettings = lazyPart(async () => ({
  default: (await import('./settings/workspace-settings.tsx')).WorkspaceSettings,
}));

export const SourceCatalogPages = lazyPart(async () => ({
  default: (await import('./catalog/source-catalog-pages.tsx')).SourceCatalogPages,
}));

export const ProjectDetailPage = lazyPart(async () => ({
  default: (await import('./project-detail/project-detail-page.tsx')).ProjectDetailPage,
}));
