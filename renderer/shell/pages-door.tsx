// Pages that stand in the place of the canvas, or above it: each is loaded when it is opened.
import { lazy } from 'react';

export const HomePage = lazy(async () => ({
  default: (await import('./home/home-page.tsx')).HomePage,
}));

export const WorkspaceSettings = lazy(async () => ({
  default: (await import('./settings/workspace-settings.tsx')).WorkspaceSettings,
}));

export const SourceCatalogPages = lazy(async () => ({
  default: (await import('./catalog/source-catalog-pages.tsx')).SourceCatalogPages,
}));

export const ProjectDetailPage = lazy(async () => ({
  default: (await import('./project-detail/project-detail-page.tsx')).ProjectDetailPage,
}));
