// The figure and the things of the stage are made once, and every scene draws with the same ones.
import type { Object3D } from 'three';
import { GLTFLoader } from 'three/addons/loaders/GLTFLoader.js';
import { resolveApplicationAssetUrl } from '../../../settings/application-assets.ts';
import { cloneHumanBody, type HumanBody, prepareHumanBody } from './human-rig.ts';
import { createPropTemplate } from './prop-catalogue.ts';
import { disposeShared, markShared } from './shared-resources.ts';

/** Whoever puts another figure there sees it on every stage. */
export const FIGURE_PATH = '/assets/director/figure.glb';

export type DirectorResourceCache = ReturnType<typeof createDirectorResourceCache>;

async function loadFigure(): Promise<Object3D> {
  const loader = new GLTFLoader();
  if (location.protocol !== 'file:') {
    return (await loader.loadAsync(resolveApplicationAssetUrl(FIGURE_PATH))).scene;
  }
  // The page of the desktop can't fetch what lies beside it.
  const { default: address } = await import('../../../public/assets/director/figure.glb?url&inline');
  const bytes = Uint8Array.from(atob(address.slice(address.indexOf(',') + 1)), (unit) => unit.charCodeAt(0));
  return (await loader.parseAsync(bytes.buffer, '')).scene;
}

export function createDirectorResourceCache(load: () => Promise<Object3D> = loadFigure) {
  const catalog = new Map<string, Object3D>();
  let body: HumanBody | undefined;
  let loading: Promise<HumanBody> | undefined;

  /** Gives back what graphics cards hold of them. Whoever draws on uploads them once more. */
  function releaseGraphics(): void {
    for (const template of catalog.values()) disposeShared(template);
    if (!body) return;
    disposeShared(body.scene);
    for (const material of body.materials.values()) material.dispose();
  }

  return Object.freeze({
    /** A drawing surface that is given up would be held by all that it has drawn. */
    releaseGraphics,
    get size() {
      return catalog.size;
    },
    get humanBody() {
      return body;
    },
    acquireCatalog(type: string): Object3D | undefined {
      let template = catalog.get(type);
      if (!template) {
        template = createPropTemplate(type);
        if (!template) return undefined;
        catalog.set(type, template);
      }
      return markShared(template.clone(true));
    },
    /** Who asks while it is loading waits for the same one; after a failure the next one tries again. */
    preloadHumanBasemesh(): Promise<HumanBody> {
      if (body) return Promise.resolve(body);
      loading ??= load()
        .then((scene) => {
          body = prepareHumanBody(scene);
          return body;
        })
        .finally(() => {
          loading = undefined;
        });
      return loading;
    },
    acquireHumanBasemesh: (): Object3D | undefined => body && cloneHumanBody(body),
    clear(): void {
      releaseGraphics();
      catalog.clear();
      body = undefined;
    },
  });
}

/** Of the page. */
export const directorResources = createDirectorResourceCache();
