// Names and package-relative paths in the application's catalogues (skills, workflows, models).

export const CATALOG_NAME_PATTERN = /^[a-zA-Z0-9][a-zA-Z0-9._-]{0,63}$/;

export function catalogName(value: unknown): string {
  const name = String(value ?? '').trim();
  if (!CATALOG_NAME_PATTERN.test(name)) throw new Error('invalid_catalog_name');
  return name;
}

/** The path with "/" between its segments; hidden names and ways out of the folder are refused. */
export function catalogRelativePath(value: unknown): string {
  const path = String(value ?? '').replaceAll('\\', '/');
  const segments = path.split('/');
  if (path.includes('\0') || segments.some((segment) => segment === '' || segment.startsWith('.'))) {
    throw new Error('invalid_relative_path');
  }
  return path;
}
