/** The page takes a backend for the desktop host only when `desktopAuthority` is true. */
export const DESKTOP_AUTHORITY_DESCRIPTOR = Object.freeze({
  kind: 'desktop-local-backend',
  version: 1,
  desktopAuthority: true,
  durability: 'sqlite-atomic',
  writeScope: 'canonical',
  execution: 'desktop-adapters',
} as const);
