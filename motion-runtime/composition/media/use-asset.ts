import { useScene } from '../scene/scene-context.ts';
import { assetAddress, type SceneAsset } from './scene-assets.ts';

/** The address of a packaged file, nothing when none is named. */
export function useAsset(asset: SceneAsset | null | undefined): string | undefined {
  const scene = useScene();
  return asset === undefined || asset === null || asset === '' ? undefined : assetAddress(asset, scene.asset);
}
