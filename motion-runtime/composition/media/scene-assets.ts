// What projects name a packaged file by: its path, a reference to it, or what importing it gives.

export interface AssetReference {
  $asset: string;
  kind?: string;
  name?: string;
}

export type SceneAsset = string | AssetReference;

/** Nothing that could lead out of the package is taken for an address. */
const ADDRESS = /^(?:blob|data):/i;

export function assetAddress(asset: unknown, resolve: (path: string) => string): string {
  const named = typeof asset === 'object' && asset !== null ? (asset as AssetReference).$asset : asset;
  if (typeof named !== 'string' || named === '') throw new Error('动效素材引用无效。');
  return ADDRESS.test(named) ? named : resolve(named);
}
