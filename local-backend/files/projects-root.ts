// The one folder that holds the project folders; databases and media files must agree on it.
import { isAbsolute, join, parse, resolve } from 'node:path';

const PROJECTS_ROOT_SEGMENTS = ['.quillion', 'projects'] as const;

export function resolveProjectsRoot(projectRoot?: string, projectsRoot?: string): string {
  if (projectsRoot) return normalizeExplicitProjectsRoot(projectsRoot);
  if (!isNamed(projectRoot)) throw new Error('project_root_invalid');
  return join(resolve(projectRoot), ...PROJECTS_ROOT_SEGMENTS);
}

/** A relative root fails: resolved against the working folder, it would be another one for each process. */
export function normalizeExplicitProjectsRoot(value: unknown): string {
  if (!isNamed(value)) throw new Error('projects_root_invalid');
  if (!isAbsolute(value)) throw new Error('projects_root_must_be_absolute');
  const root = resolve(value);
  if (root === parse(root).root) throw new Error('projects_root_invalid');
  return root;
}

const isNamed = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';
