// The canvas view on a document in memory, for tests and benchmarks. The address says what it shows:
// ?nodes=150&groups=4 or ?pictures=4, with&locked&offline&direct&far&backend=webgl2
import { createRoot } from 'react-dom/client';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import type { RasterBackend } from '../../renderer/canvas-engine/raster/gpu-backend.ts';
import { CanvasView } from '../../renderer/canvas-view/canvas-view.tsx';
import { publishMediaOperation } from '../../renderer/media-generation/operations/media-operations.ts';
import { createCanvasViewportControls } from '../../renderer/model/viewport/canvas-viewport-controls.ts';
import { setCanvasViewport } from '../../renderer/model/viewport/viewport-registry.ts';
import { renderNodeCard } from '../../renderer/nodes/node-card.tsx';
import { nodeKindView } from '../../renderer/nodes/node-kinds.ts';
import { AppearanceRoot } from '../../renderer/settings/appearance-root.tsx';
import { createAppearanceStore } from '../../renderer/settings/appearance-store.ts';
import { createViewportNavigation } from '../../renderer/shell/stage/viewport-navigation.ts';
import { emptyDocument, gridDocument, pictureDocument } from './documents.ts';
import { createMemoryEditing, type MemoryEditing } from './memory-editing.ts';
import { createMemoryPictures } from './memory-pictures.ts';
import { createMemoryTextDocuments } from './memory-text-documents.ts';

/**
 * Handles for the script that drives the page from outside, since it can reach `window` but not
 * the variables of this module.
 */
declare global {
  interface Window {
    editing: MemoryEditing;
    showView(x: number, y: number, zoom: number): void;
    /** As a generation says how far it is. */
    showProgress(nodeId: string, progress: number): void;
  }
}

/**
 * The switches are read with `has`, so their mere presence counts: `locked=0` still locks.
 */
const wanted = new URLSearchParams(location.search);
const count = Number(wanted.get('nodes') ?? 0);
const pictures = Number(wanted.get('pictures') ?? 0);
/**
 * Pictures win if both figures are given, and groups count only along with `nodes`. With neither,
 * the canvas is empty.
 */
const document_ =
  pictures > 0
    ? pictureDocument(pictures)
    : count > 0
      ? gridDocument(count, Number(wanted.get('groups') ?? 0))
      : emptyDocument();
const editing = createMemoryEditing({ ...document_, canvasLocked: wanted.has('locked') });
// With `direct` the view gets an editing without `setViewport`. The copy shares its state with the
// original, since the methods close over the same variables, so both see the same document.
window.editing = wanted.has('direct') ? { ...editing, setViewport: undefined } : editing;
// `bench` is also the project id that `createMemoryEditing` takes by default, and none is passed
// above. A change to one has to be made to the other.
window.showView = (x, y, zoom) => void setCanvasViewport('bench', { x, y, zoom });
window.showProgress = (nodeId, progress) =>
  publishMediaOperation(nodeId, editing.projectId, {
    operationId: 'bench',
    status: 'running',
    stage: 'processing',
    canvasId: editing.canvasId,
    progress,
    cancelable: true,
  });
// Set before the first render, so that components find it when they mount. With `offline` it is
// left unset.
if (!wanted.has('offline')) {
  window.localBackend = {
    ...createMemoryTextDocuments(),
    ...createMemoryPictures(),
  } as unknown as LocalBackend;
}
/**
 * Undefined leaves the limits to those who receive them. The same lower limit goes to the controls
 * and the view, so that both agree on how far one can zoom out.
 */
const zoomLimits = wanted.has('far') ? { minZoom: 0.01, maxZoom: 4 } : undefined;
const controls = createCanvasViewportControls(window.editing, undefined, zoomLimits?.minZoom);
const navigation = createViewportNavigation({
  ...controls,
  // Takes the first id of the list and ignores the rest; an empty list does nothing. It stands
  // after the spread, so it wins over a method of that name in `controls`.
  focusCanvasNodes: ([id]) => id && controls.focusNodeById(id, innerWidth, innerHeight),
});
// The view is given `window.editing` and not `editing`, or `direct` would have no effect. Without
// a `backend` in the address it gets `auto`.
createRoot(document.getElementById('root')!).render(
  <AppearanceRoot store={createAppearanceStore(window)}>
    <CanvasView
      editing={window.editing}
      navigation={navigation}
      nodeKindView={nodeKindView}
      renderCard={renderNodeCard}
      rasterBackend={(wanted.get('backend') ?? 'auto') as RasterBackend}
      zoomLimits={zoomLimits}
    />
  </AppearanceRoot>,
);
