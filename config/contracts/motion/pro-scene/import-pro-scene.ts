// Turns the composition of a Pro project into the layers of a drawing. Its scripts are read, never run: what can't be told from
// their text alone is refused by name.

import type { DrawingScene } from '../../drawing/drawing-scene.ts';
import { normalizeDrawingScene } from '../../drawing/normalize-scene.ts';
import type { MotionFiles } from '../motion-archive.ts';
import { indexProControlState, readProControlState } from '../pro-controls.ts';
import { readProDocument } from '../pro-document.ts';
import { createComponentViews } from './component-views.ts';
import { constantProperty } from './constant-value.ts';
import {
  beyondLayers,
  beyondLayersAs,
  declaredObject,
  openProjectModules,
  propertyOf,
} from './project-modules.ts';
import { sceneLayers } from './scene-layers.ts';

/**
 * Both the call that the default export must be and the name reported when it is not.
 */
const COMPOSITION = 'defineComposition';

export function importMotionProScene(files: MotionFiles, entry: string): DrawingScene {
  const controls = indexProControlState(readProControlState(files));
  const document = readProDocument(files);
  const modules = openProjectModules(files);
  const module = modules.read(entry);
  const exported = module.exports.get('default');
  if (!exported) throw beyondLayers(COMPOSITION);
  // The export may be a name, even one imported from another module. From here on `place.module`
  // counts, not `module`, because names in the composition hold where it was written.
  const place = modules.resolve({ module, node: exported });
  const composition = declaredObject(place, COMPOSITION);
  const reference = propertyOf(composition, 'component');
  if (reference?.type !== 'ObjectProperty') throw beyondLayersAs('motion_part_view');

  // A stored document replaces all four settings together, and those in the script are then not
  // even read.
  const settings = document?.settings ?? {
    width: constantProperty(composition, 'width'),
    height: constantProperty(composition, 'height'),
    fps: constantProperty(composition, 'fps'),
    duration: constantProperty(composition, 'duration'),
  };
  const { width, height, fps, duration } = settings;
  const root = createComponentViews(modules, { controls, document })({
    reference: { module: place.module, node: reference.value },
    props: {},
    path: 'root',
    storedId: document?.rootInstanceId,
  });
  // Only the layout needs real numbers here; the settings themselves go on unconverted to
  // `normalizeDrawingScene`.
  const layers = sceneLayers(root, { width: Number(width), height: Number(height) });
  // A root that has nothing but a fill ends here, since `sceneLayers` makes no layer of it.
  if (layers.length === 0) throw beyondLayersAs('motion_part_nothing');
  // The fill of the root is used here because it becomes no layer; without one the scene is white.
  const background = root.style.backgroundColor ?? root.style.background ?? '#ffffff';
  return normalizeDrawingScene({ version: 1, width, height, fps, duration, background, layers });
}
