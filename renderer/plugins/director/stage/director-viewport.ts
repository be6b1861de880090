// The stage as one works on it: looked at from anywhere or through its own camera, with something to take hold of things by.
import {
  MathUtils,
  type Object3D,
  PerspectiveCamera,
  Raycaster,
  Vector2,
  Vector3,
  WebGLRenderer,
} from 'three';
import { OrbitControls } from 'three/addons/controls/OrbitControls.js';
import { TransformControls } from 'three/addons/controls/TransformControls.js';
import {
  evaluateDirectorScene,
  renderedCamera,
} from '../../../../config/contracts/plugins/director/evaluation.ts';
import {
  DirectorError,
  type DirectorScene,
  type Vector,
} from '../../../../config/contracts/plugins/director/scene.ts';
import { drawFlatPreview } from './flat-preview.ts';
import { frameDirectorView } from './framing.ts';
import type { DirectorResourceCache } from './resource-cache.ts';
import {
  type BundleOptions,
  buildDirectorSceneBundle,
  type DirectorSceneBundle,
  disposeBundle,
  ENTITY_ID,
  placeBundle,
} from './scene-bundle.ts';
import { boundsOf, rigDiagnostics, seenEntities } from './view-diagnostics.ts';

/**
 * Shows a director scene on a canvas, with WebGL where it can be had and as a flat drawing
 * otherwise, and lets one orbit, pick, move and turn things. New data builds a whole new bundle
 * and gives up the old one, while a new time only places the present bundle again. View, time,
 * selection and gizmo mode live in one shared state, from which attachControls decides which
 * controls may act. Pictures are gathered into animation frames, and diagnostics are written onto
 * the canvas once things are quiet. A second, simpler stage draws single scenes without any
 * controls.
 */
export type DirectorView = 'director' | 'camera';
export type GizmoMode = 'select' | 'translate' | 'rotate';
export type DirectorEngine = 'three-webgl' | 'canvas2d-fallback' | 'context-unavailable';

export interface ViewportState {
  view: DirectorView;
  atMs: number;
  selectedId: string | null;
  gizmo: GizmoMode;
}

interface ViewportHost {
  canvas: HTMLCanvasElement;
  resources: DirectorResourceCache;
  onSelect: (id: string | null) => void;
  onTransform: (id: string, position: Vector, rotationY: number) => void;
}

export type DirectorViewport = ReturnType<typeof createDirectorViewport>;

const MAX_PIXEL_RATIO = 2;
/** After a last change the picture is read once, not with every step of a drag. */
const QUIET_MS = 150;
/** The next picture of a film may take longer than that. */
const FILMED_MS = 2000;

/**
 * Tries on a canvas of its own, because a canvas that has given out a WebGL context gives out no
 * 2d one, and the stage may still need that. The trial context is given up at once, since browsers
 * keep only a limited number alive.
 */
function hasWebGL(): boolean {
  const canvas = document.createElement('canvas');
  const context = canvas.getContext('webgl2') ?? canvas.getContext('webgl');
  context?.getExtension('WEBGL_lose_context')?.loseContext();
  return context !== null;
}

/**
 * With isKept the picture can still be read from the canvas later. Without it, it must be read in
 * the same turn in which it was drawn, which is why describe and capture both call draw first.
 */
function createStageRenderer(canvas: HTMLCanvasElement, isKept: boolean): WebGLRenderer {
  const renderer = new WebGLRenderer({ canvas, antialias: true, preserveDrawingBuffer: isKept });
  renderer.shadowMap.enabled = true;
  return renderer;
}

export function createDirectorViewport({ canvas, resources, onSelect, onTransform }: ViewportHost) {
  let renderer: WebGLRenderer | undefined;
  if (hasWebGL()) {
    try {
      renderer = createStageRenderer(canvas, false);
      renderer.setPixelRatio(Math.min(MAX_PIXEL_RATIO, window.devicePixelRatio || 1));
    } catch {
      // The flat preview takes its place.
    }
  }
  // If the renderer failed after taking a WebGL context from this canvas, null comes back here as
  // well, and draw then paints nothing.
  const flat = renderer ? null : canvas.getContext('2d');
  const engine: DirectorEngine = renderer
    ? 'three-webgl'
    : flat
      ? 'canvas2d-fallback'
      : 'context-unavailable';
  const orbitCamera = new PerspectiveCamera(50, 16 / 9, 0.02, 200);
  orbitCamera.position.set(4, 3, 7);
  const orbit = new OrbitControls(orbitCamera, canvas);
  const gizmo = new TransformControls(orbitCamera, canvas);
  let bundle: DirectorSceneBundle | undefined;
  let data: DirectorScene | undefined;
  const state: ViewportState = { view: 'director', atMs: 0, selectedId: null, gizmo: 'select' };
  // Only the first bundle that has something in it places the free camera. Later rebuilds leave
  // the viewpoint where the user has put it.
  let hasFramed = false;
  let isDisposed = false;
  let frame = 0;
  let quiet: ReturnType<typeof setTimeout> | undefined;
  let lastRebuildMs = 0;

  const shownCamera = () => (state.view === 'camera' && bundle ? bundle.camera : orbitCamera);
  // At least one pixel each way, so that a hidden canvas doesn't lead to a division by zero in the
  // aspect.
  const sizeOfCanvas = () => ({
    width: Math.max(1, Math.round(canvas.clientWidth)),
    height: Math.max(1, Math.round(canvas.clientHeight)),
  });

  function draw(): void {
    if (!bundle || isDisposed) return;
    const camera = shownCamera();
    gizmo.getHelper().visible = gizmo.enabled;
    if (renderer) renderer.render(bundle.scene, camera);
    else if (flat) {
      bundle.scene.updateMatrixWorld();
      drawFlatPreview(flat, bundle.selectables, camera, state.selectedId);
    }
  }

  function describe(): void {
    if (!bundle || isDisposed) return;
    // Counted in pixels of the drawing buffer, not of the layout: 800 wide at a pixel ratio of 2
    // makes 1600.
    const size = renderer ? renderer.getDrawingBufferSize(new Vector2()) : canvas;
    const { width, height } = size;
    // What is read must have been drawn just now.
    draw();
    const entities = seenEntities(bundle.selectables, shownCamera(), { width, height }, renderer);
    canvas.dataset.directorVisibilityDiagnostics = JSON.stringify({
      view: state.view,
      canvas: { width, height },
      entities,
    });
  }

  /** At most once for each picture that the screen shows. */
  function render(): void {
    if (isDisposed) return;
    // A frame that is already asked for has an id other than 0 and is kept. The callback sets it
    // back before drawing, so that a change during the drawing gets a frame of its own.
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      draw();
    });
    describeAfter(QUIET_MS);
  }

  function describeAfter(delayMs: number): void {
    // Each call starts the wait anew, so a row of quick changes ends in a single description.
    clearTimeout(quiet);
    quiet = setTimeout(describe, delayMs);
  }

  const rendererInfo = () => ({
    engine,
    calls: renderer?.info.render.calls ?? 0,
    geometries: renderer?.info.memory.geometries ?? bundle?.selectables.length ?? 0,
    textures: renderer?.info.memory.textures ?? 0,
  });

  // Has to run after every change of view, selection, gizmo mode or bundle. It lets go first, so
  // that an early return leaves nothing held: in the camera's view, in select mode, or when the
  // selected id isn't on the stage.
  function attachControls(): void {
    gizmo.detach();
    const isFree = state.view === 'director';
    orbit.enabled = isFree;
    gizmo.enabled = isFree && state.gizmo !== 'select';
    const selected = bundle?.selectables.find((root) => root.userData[ENTITY_ID] === state.selectedId);
    if (!gizmo.enabled || !selected) return;
    gizmo.setMode(state.gizmo === 'rotate' ? 'rotate' : 'translate');
    // Things stand upright: they turn about their own axis only.
    gizmo.showX = gizmo.showZ = state.gizmo !== 'rotate';
    gizmo.attach(selected);
  }

  function resize(): void {
    const { width, height } = sizeOfCanvas();
    // The false keeps three from writing a layout size onto the canvas, as that size is what was
    // measured. Without a renderer only a real change is assigned, because setting width or height
    // wipes a canvas.
    if (renderer) renderer.setSize(width, height, false);
    else if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    for (const camera of [orbitCamera, bundle?.camera]) {
      if (!camera) continue;
      camera.aspect = width / height;
      camera.updateProjectionMatrix();
    }
    render();
  }

  function rebuild(): void {
    if (!data) return;
    const started = performance.now();
    const { width, height } = sizeOfCanvas();
    // Built before the old bundle is given up: if this throws, the former one is still there to be
    // drawn.
    const next = buildDirectorSceneBundle(data, resources, { aspect: width / height, atMs: state.atMs });
    gizmo.detach();
    // Adding the helper here also takes it out of the old scene, so it is no longer part of that
    // bundle when it is disposed of.
    next.scene.add(gizmo.getHelper());
    if (bundle) disposeBundle(bundle);
    bundle = next;
    if (!hasFramed && next.selectables.length > 0) {
      hasFramed = true;
      orbit.target.copy(frameDirectorView(orbitCamera, boundsOf(next.selectables)));
      orbit.update();
    }
    attachControls();
    lastRebuildMs = performance.now() - started;
    // Gives the new bundle's camera the aspect of the canvas and asks for a picture, so it has to
    // come after bundle was replaced.
    resize();
    canvas.dataset.directorRigDiagnostics = JSON.stringify({
      engine,
      ...rigDiagnostics(next.selectables),
      lastRebuildMs: Math.round(lastRebuildMs * 1000) / 1000,
      renderer: rendererInfo(),
    });
  }

  // Before there is a scene the time just stays in state, and the first rebuild starts from it.
  function applyTimeline(): void {
    if (!bundle || !data) return;
    const evaluation = evaluateDirectorScene(data, state.atMs);
    placeBundle(bundle, data, evaluation, renderedCamera(data, evaluation));
    render();
  }

  const caster = new Raycaster();
  function pick({ clientX, clientY, button }: PointerEvent): void {
    // While something is selected and a handle is in use, a press belongs to the gizmo. Picking
    // through it would change the selection at the start of a drag.
    const isPicking = state.gizmo === 'select' || state.selectedId === null;
    if (!bundle || button !== 0 || state.view !== 'director' || !isPicking) return;
    const { left, top, width, height } = canvas.getBoundingClientRect();
    // From page pixels to the range -1 to 1, with y upwards: on a canvas of 800 by 600, a press
    // 200 from the left and 150 from the top gives (-0.5, 0.5).
    const pointer = new Vector2(((clientX - left) / width) * 2 - 1, 1 - ((clientY - top) / height) * 2);
    caster.setFromCamera(pointer, orbitCamera);
    // Hits come nearest first. The id is looked for on the hit object itself and not on its
    // parents, so a mesh without one is looked through. A press that finds none clears the
    // selection.
    const hit = caster
      .intersectObjects([...bundle.selectables], true)
      .find(({ object }) => object.userData[ENTITY_ID] !== undefined);
    state.selectedId = hit ? String(hit.object.userData[ENTITY_ID]) : null;
    onSelect(state.selectedId);
    attachControls();
    render();
  }

  orbit.addEventListener('change', render);
  gizmo.addEventListener('objectChange', render);
  gizmo.addEventListener('change', render);
  // Orbiting rests during a drag, or one movement would turn the camera too. onTransform is told
  // once, at the end of the drag; until then only the object on the stage has moved.
  gizmo.addEventListener('dragging-changed', ({ value }) => {
    orbit.enabled = value !== true && state.view === 'director';
    const moved: Object3D | undefined = gizmo.object;
    const id = moved?.userData[ENTITY_ID];
    if (value === true || !moved || id === undefined) return;
    // Turned upside down it would read as another angle about the vertical axis.
    const ahead = new Vector3(0, 0, 1).applyQuaternion(moved.quaternion);
    const { x, y, z } = moved.position;
    // The angle is that of the z axis seen from above: pointing along x, atan2(1, 0) gives 90
    // degrees.
    onTransform(String(id), [x, y, z], MathUtils.radToDeg(Math.atan2(ahead.x, ahead.z)));
  });
  canvas.addEventListener('pointerdown', pick);

  return Object.freeze({
    canvas,
    engine,
    rendererInfo,
    /** From where one looks at the stage now. */
    viewpoint(): { position: Vector; lookAt: Vector } {
      const rounded = ({ x, y, z }: Vector3) =>
        [x, y, z].map((value) => Math.round(value * 1000) / 1000) as unknown as Vector;
      return { position: rounded(orbitCamera.position), lookAt: rounded(orbit.target) };
    },
    /** What could not be drawn. */
    missing: () => bundle?.missing ?? [],
    // Fields that options leaves out keep their values, so a new scene can replace the old one
    // under the same view, time and selection.
    setData(scene: DirectorScene, options: Partial<ViewportState> = {}): void {
      data = scene;
      Object.assign(state, options);
      rebuild();
    },
    setView(view: DirectorView): void {
      state.view = view;
      attachControls();
      render();
    },
    setSelection(selectedId: string | null): void {
      state.selectedId = selectedId;
      attachControls();
      render();
    },
    setGizmo(mode: GizmoMode): void {
      state.gizmo = mode;
      attachControls();
      render();
    },
    setTime(atMs: number): void {
      state.atMs = Math.max(0, atMs);
      applyTimeline();
    },
    resize,
    /** What one sees now, no longer than that on its longer side. */
    capture(longestSide = Number.POSITIVE_INFINITY): HTMLCanvasElement {
      // What is drawn now needn't be drawn again for the screen.
      cancelAnimationFrame(frame);
      // A cancelled id left here would count as a pending frame, and render would never ask for
      // another.
      frame = 0;
      describeAfter(FILMED_MS);
      draw();
      const { width, height } = canvas;
      // Only ever shrinks: 1920 by 1080 with a longest side of 960 becomes 960 by 540, while a
      // smaller canvas keeps its size.
      const scale = Math.min(1, longestSide / Math.max(width, height));
      const size = {
        width: Math.max(1, Math.round(width * scale)),
        height: Math.max(1, Math.round(height * scale)),
      };
      const copy = Object.assign(document.createElement('canvas'), size);
      // Has to follow draw without a pause, as this drawing buffer isn't kept.
      copy.getContext('2d')?.drawImage(canvas, 0, 0, size.width, size.height);
      return copy;
    },
    dispose(): void {
      if (isDisposed) return;
      isDisposed = true;
      cancelAnimationFrame(frame);
      clearTimeout(quiet);
      canvas.removeEventListener('pointerdown', pick);
      gizmo.detach();
      gizmo.dispose();
      orbit.dispose();
      if (bundle) disposeBundle(bundle);
      resources.releaseGraphics();
      renderer?.dispose();
      // Hands the context back now instead of at some later garbage collection.
      renderer?.forceContextLoss();
    },
  });
}

/** Draws scenes on a canvas that nobody looks at. The pictures are taken from it before it is given up. */
export function createOffscreenStage(canvas: HTMLCanvasElement, resources: DirectorResourceCache) {
  let renderer: WebGLRenderer;
  try {
    renderer = createStageRenderer(canvas, true);
  } catch (error) {
    const reason = (error as Error).message;
    throw new DirectorError('ENGINE_NOT_READY', `Director WebGL renderer unavailable: ${reason}`);
  }
  const width = Math.max(1, canvas.width);
  const height = Math.max(1, canvas.height);
  renderer.setPixelRatio(1);
  renderer.setSize(width, height, false);
  return {
    canvas,
    render(scene: DirectorScene, options: BundleOptions) {
      // The aspect stands last, so that of the canvas wins over one in options.
      const bundle = buildDirectorSceneBundle(scene, resources, { ...options, aspect: width / height });
      renderer.render(bundle.scene, bundle.camera);
      // Nothing is carried from one picture to the next. The pixels outlast the bundle because
      // this renderer keeps its buffer.
      disposeBundle(bundle);
      return { engine: 'three-webgl' as const, width, height };
    },
    dispose(): void {
      resources.releaseGraphics();
      renderer.dispose();
      renderer.forceContextLoss();
    },
  };
}
