/*
 * Gathers the models on offer and the routes last used into one value for React components. The
 * options are built from the catalog together with the cloud model that the settings select, and
 * are memoized on both. A counter kept in state goes up when either the catalog or the routes
 * change, so that a caller can watch one number.
 */
import { useMemo, useState } from 'react';
import type { CanvasSettings } from '../../config/contracts/canvas-document.ts';
import { textOf } from '../../config/contracts/json-values.ts';
import type { MediaRouteMap } from '../../config/contracts/models/media-routes.ts';
import type { GenerationModelOption } from '../media-actions/generation-model-option.ts';
import {
  useGenerationModelCatalog,
  useLastUsedMediaRoutes,
  useNativeImageCatalog,
} from './catalog/use-model-catalog.ts';
import { catalogModelOptions } from './generation-model-options.ts';

export interface GenerationModelOptions {
  generationModelOptions: readonly GenerationModelOption[];
  lastUsedMediaRoutes: MediaRouteMap;
  /** Some have not been read yet, those of ComfyUI perhaps. */
  mediaModelCatalogPending: boolean;
  /** Another one whenever the models or the last used routes changed. */
  version: number;
}

/** The choices that the menus of models offer. */
export function useGenerationModelOptions(settings: CanvasSettings): GenerationModelOptions {
  const catalog = useGenerationModelCatalog();
  useNativeImageCatalog(true);
  const lastUsedMediaRoutes = useLastUsedMediaRoutes();
  const [seen, setSeen] = useState({ catalog: catalog.version, lastUsedMediaRoutes, version: 0 });
  // Setting state while rendering makes React render again at once. The condition ends this, since
  // the second pass finds the values it has just stored.
  if (seen.catalog !== catalog.version || seen.lastUsedMediaRoutes !== lastUsedMediaRoutes) {
    setSeen({ catalog: catalog.version, lastUsedMediaRoutes, version: seen.version + 1 });
  }
  const cloudModel = selectedCloudModel(settings);
  return {
    generationModelOptions: useMemo(() => catalogModelOptions(catalog, cloudModel), [catalog, cloudModel]),
    lastUsedMediaRoutes,
    mediaModelCatalogPending: !catalog.sourcesReady,
    version: seen.version,
  };
}

/**
 * Empty unless the mode is cloud and a base URL is set. The video model then comes first, and the
 * general choice only fills in for it.
 */
export function selectedCloudModel({
  mode,
  cloudBaseUrl,
  cloudVideoModel,
  selectedCloudModel: selected,
}: CanvasSettings): string {
  return mode === 'cloud' && cloudBaseUrl ? textOf(cloudVideoModel) || textOf(selected) : '';
}
