export const SHELL_VIEWS = [
  'home',
  'projects',
  'project-detail',
  'creations',
  'assets',
  'skills',
  'workflows',
  'changelog',
  'workspace',
  'chat',
  'queue',
  'outputs',
  'diagnostics',
] as const;
export type ShellView = (typeof SHELL_VIEWS)[number];

/** The views that list things, in place of the workspace. */
export const CATALOG_VIEWS: ReadonlySet<ShellView> = new Set(SHELL_VIEWS.slice(0, 8));

/** A canvas that is looked at away from itself. */
export interface ProjectDetailTarget {
  projectId: string;
  canvasId: string;
  /** The name of the canvas. */
  title: string;
}
