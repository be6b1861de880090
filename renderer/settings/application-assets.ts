const SHIPPED = [
  '/favicon.png',
  '/skill-previews/',
  '/connector-previews/',
  '/nimbra-playground-2/',
  '/fonts/',
  '/assets/',
];

/** Files shipped with the page stand beside it, whether it came from disk or from the server. */
export function toRelativeAssetPath(path: string): string {
  return SHIPPED.some((start) => path.startsWith(start)) ? `.${path}` : path;
}

export function resolveApplicationAssetUrl(path: string): string {
  const relative = toRelativeAssetPath(path);
  try {
    return new URL(relative, document.baseURI).href;
  } catch {
    return relative;
  }
}
