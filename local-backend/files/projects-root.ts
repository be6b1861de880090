// The one folder that holds the project folders; databases and media files must agree on it.
import { isAbsolute, join, parse, resolve } from 'node:path';

export function resolveProjectsRoot(dataRoot: string, explicit?: string): string {
  if (!explicit) return join(resolve(dataRoot), '.quillion', 'projects');
  if (!isAbsolute(explicit)) throw new Error('projects_root_must_be_absolute');
  const root = resolve(explicit);
  if (root === parse(root).root) throw new Error('projects_root_invalid');
  return root;
}
