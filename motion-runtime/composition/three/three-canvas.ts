// A canvas with a 3D scene that is drawn once for each frame, at the time of the composition, and never by itself.
import {
  Component,
  type ComponentPropsWithoutRef,
  createElement,
  type ReactElement,
  type ReactNode,
  type Ref,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react';
import {
  type CompositionContext,
  type FrameTask,
  type FrameTools,
  SceneContext,
  useFrameTask,
  useScene,
} from '../scene/scene-context.ts';

/** What is used of the library that draws 3D scenes from elements. */
export interface ThreeBinding {
  extend(classes: object): unknown;
  createRoot(canvas: HTMLCanvasElement): ThreeRoot;
  useThree(): unknown;
  advance(time: number, runGlobalEffects: boolean, state: unknown): void;
}

interface ThreeRoot {
  configure(options: object): unknown;
  render(element: ReactNode): unknown;
  unmount(): void;
}

type Settings = {
  camera?: unknown;
  orthographic?: boolean;
  shadows?: unknown;
  linear?: boolean;
  flat?: boolean;
};

export type ThreeCanvasProps = Settings &
  Omit<ComponentPropsWithoutRef<'canvas'>, 'width' | 'height'> & {
    width?: number;
    height?: number;
    ref?: Ref<HTMLCanvasElement>;
  };

/**
 * Makes the classes known to the library, so that elements such as mesh can be created; constants
 * and plain functions are left out. Each call returns a new component type, and React mounts anew
 * when the type changes, so call it once and outside of rendering.
 */
export function bindFabrioThreeCanvas(binding: ThreeBinding, three: object) {
  const classes = Object.entries(three).filter(
    ([name, value]) => /^[A-Z]/.test(name) && typeof value === 'function',
  );
  binding.extend(Object.fromEntries(classes));
  return (props: ThreeCanvasProps): ReactElement => createElement(ThreeCanvas, { ...props, binding });
}

function ThreeCanvas(props: ThreeCanvasProps & { binding: ThreeBinding }): ReactElement {
  const { binding, children, camera, orthographic, shadows, linear, flat, ref, ...others } = props;
  const scene = useScene();
  const { width = scene.geometry.width, height = scene.geometry.height } = props;
  const canvas = useRef<HTMLCanvasElement>(null);
  // The root is made at the first draw and kept for later frames, together with the settings it
  // was last configured with.
  const mounted = useRef<{ root: ThreeRoot; applied?: readonly unknown[] }>(undefined);
  useImperativeHandle(ref, () => canvas.current!, []);
  // Runs just when the canvas goes away. Clearing the reference lets a later draw make a new root.
  useLayoutEffect(
    () => () => {
      mounted.current?.root.unmount();
      mounted.current = undefined;
    },
    [],
  );

  // The order matters: configure the root, render the elements and wait until they stand, let the
  // tasks within draw, and only then advance, so that the 3D picture shows what those tasks drew.
  useFrameTask(canvas, async (frame) => {
    if (!canvas.current) return;
    mounted.current ??= { root: binding.createRoot(canvas.current) };
    const { root, applied } = mounted.current;
    const settings = [width, height, camera, orthographic, shadows, linear, flat];
    // Compared by identity, so a camera object that is made anew configures the root again even
    // with equal values.
    if (!applied || settings.some((value, index) => value !== applied[index])) {
      // The frameloop never leaves all drawing to advance, and the preserved buffer keeps the
      // pixels readable for whoever copies the canvas afterwards.
      await root.configure({
        size: { width, height, top: 0, left: 0 },
        camera,
        orthographic,
        shadows,
        linear,
        flat,
        frameloop: 'never',
        dpr: 1,
        gl: { preserveDrawingBuffer: true },
      });
      // Noted only after configure has succeeded, so a failed attempt is repeated at the next
      // draw.
      mounted.current.applied = settings;
    }
    frame.signal.throwIfAborted();
    const { state, tasks } = await committed(binding, root, scene, children, frame.signal);
    await drawWithin(tasks, frame);
    binding.advance(scene.time, true, state);
  });
  return createElement('canvas', { ...others, width, height, ref: canvas });
}

async function drawWithin(tasks: Iterable<FrameTask>, frame: FrameTools): Promise<void> {
  // Goes through a copy, one task after the other; what joins the set during drawing is not drawn
  // in this round.
  for (const task of [...tasks]) {
    frame.signal.throwIfAborted();
    await task.draw(frame);
  }
  frame.signal.throwIfAborted();
}

/** Renders the scene, and answers the state of its root once all of it stands. */
function committed(
  binding: ThreeBinding,
  root: ThreeRoot,
  scene: CompositionContext,
  children: ReactNode,
  signal: AbortSignal,
): Promise<{ state: unknown; tasks: Set<FrameTask> }> {
  const tasks = new Set<FrameTask>();
  return new Promise((resolve, reject) => {
    // Commit, error or abort, whichever comes first, decides the promise. A signal that is already
    // aborted sends no event, which is why the caller checks it right before.
    const stop = () => reject(signal.reason);
    signal.addEventListener('abort', stop, { once: true });
    const settle = () => signal.removeEventListener('abort', stop);
    const marker = createElement(Marker, {
      useThree: binding.useThree,
      onCommit(state) {
        settle();
        resolve({ state, tasks });
      },
    });
    const onError = (error: unknown) => {
      settle();
      reject(error);
    };
    // The marker comes after the children, so its layout effect runs once theirs have run.
    const content = createElement(Boundary, { onError }, children, marker);
    // The root is a React tree of its own, which the outer context does not reach, so the scene is
    // provided again, with a new set of tasks in place of the outer one.
    root.render(createElement(SceneContext.Provider, { value: { ...scene, tasks } }, content));
  });
}

function Marker({ useThree, onCommit }: { useThree(): unknown; onCommit(state: unknown): void }): null {
  const state = useThree();
  // Without a list of dependencies it runs after each render of the marker; a further call for the
  // same promise changes nothing.
  useLayoutEffect(() => onCommit(state));
  return null;
}

/**
 * Turns an error thrown while the children render into a rejection of the promise in committed,
 * which would otherwise wait for a marker that never comes.
 */
class Boundary extends Component<
  { onError(error: unknown): void; children?: ReactNode },
  { failed: boolean }
> {
  override state = { failed: false };
  static getDerivedStateFromError = () => ({ failed: true });
  override componentDidCatch(error: unknown): void {
    this.props.onError(error);
  }
  override render(): ReactNode {
    return this.state.failed ? null : this.props.children;
  }
}
