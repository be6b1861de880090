/** A surface above the page: a dialog, a menu, a popover, a list. */
export type Surface = {
  /** Absent: Escape goes to the surface below. `null`: it stops here and does nothing. */
  onEscape?: (() => void) | null;
  /** Absent: Tab is the browser's. */
  onTab?: (event: KeyboardEvent) => void;
};

export type SurfaceStack = {
  /** Puts a surface on top; the answer takes it away again. */
  open: (surface: () => Surface) => () => void;
  /** Whether the key was taken. */
  escape: () => boolean;
  tab: (event: KeyboardEvent) => void;
  isEmpty: () => boolean;
};

/** Which surface a key belongs to: the one opened last. */
export function createSurfaceStack(): SurfaceStack {
  const surfaces: (() => Surface)[] = [];
  const topWith = (role: keyof Surface) =>
    surfaces.findLast((read) => read()[role] !== undefined)?.() ?? ({} as Surface);
  return Object.freeze({
    open(surface) {
      surfaces.push(surface);
      return () => {
        const at = surfaces.indexOf(surface);
        if (at >= 0) surfaces.splice(at, 1);
      };
    },
    escape() {
      const { onEscape } = topWith('onEscape');
      onEscape?.();
      return onEscape !== undefined;
    },
    tab: (event) => topWith('onTab').onTab?.(event),
    isEmpty: () => surfaces.length === 0,
  });
}

/** Marks fields in which Escape takes back what was typed, or ends the writing: it closes nothing else. */
const OWN_ESCAPE = '[data-own-escape]';

const hasOwnEscape = (target: EventTarget | null): boolean =>
  Boolean((target as Partial<Element> | null)?.closest?.(OWN_ESCAPE));

/** The page's one stack, fed by its keyboard while anything is open. */
export function createPageSurfaces(page: () => Window): Pick<SurfaceStack, 'open'> {
  const stack = createSurfaceStack();
  const onKey = (event: KeyboardEvent) => {
    // Escape and Tab also serve the candidate list of an input method.
    if (isComposing(event)) return;
    if (event.key === 'Escape' && !hasOwnEscape(event.target) && stack.escape()) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    if (event.key === 'Tab') stack.tab(event);
  };
  return Object.freeze({
    open(surface) {
      if (stack.isEmpty()) page().addEventListener('keydown', onKey, true);
      const close = stack.open(surface);
      return () => {
        close();
        if (stack.isEmpty()) page().removeEventListener('keydown', onKey, true);
      };
    },
  });
}

/** True while the user chooses a candidate; Enter then belongs to the input method. */
export function isComposing(event: { isComposing?: boolean; keyCode?: number }): boolean {
  return event.isComposing === true || event.keyCode === 229;
}

/** Whether a field is told to take what stands in it. */
export const entersText = ({ key, nativeEvent }: { key: string; nativeEvent: KeyboardEvent }): boolean =>
  key === 'Enter' && !isComposing(nativeEvent);
