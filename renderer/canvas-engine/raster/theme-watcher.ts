// The colours and letters of drawn previews. All previews of one kind under one theme share a watcher.
import { observeElementStyle, type StyleSnapshot } from './element-style.ts';

export interface ThemeWatch {
  snapshot(): StyleSnapshot;
  /** Grows when letters may look different. */
  fontRevision(): number;
  disconnect(): void;
}

interface Shared {
  listeners: Set<() => void>;
  snapshot(): StyleSnapshot;
  fontRevision(): number;
  stop(): void;
}

export const OVERVIEW_COLOURS = {
  background: ['--canvas-node-bg', '#fff'],
  foreground: ['--fg-default', '#26272c'],
  heading: ['--canvas-controls-hover', '#f4f4f5'],
  border: ['--canvas-node-border', '#dddfe5'],
} as const;

const watchers = new WeakMap<Element, Map<string, Shared>>();

/**
 * The root is looked up once, so an element that moves under another theme must be watched anew.
 */
export function watchThemeFor(element: Element, nodeType: string, onChange: () => void): ThemeWatch {
  const root = element.closest('[data-theme], .shell-root') ?? element.ownerDocument.documentElement;
  const ofRoot = watchers.get(root) ?? new Map<string, Shared>();
  watchers.set(root, ofRoot);
  const shared = ofRoot.get(nodeType) ?? createShared(root);
  ofRoot.set(nodeType, shared);
  // A function of its own for each call: a Set would merge the same `onChange` given twice, and
  // one disconnect would silence both.
  const own = () => onChange();
  shared.listeners.add(own);
  return {
    snapshot: shared.snapshot,
    fontRevision: shared.fontRevision,
    disconnect() {
      // A second disconnect finds nothing to delete and ends here; the last listener to leave
      // stops the shared watcher.
      if (!shared.listeners.delete(own) || shared.listeners.size > 0) return;
      shared.stop();
      if (ofRoot.get(nodeType) === shared) ofRoot.delete(nodeType);
    },
  };
}

function createShared(root: Element): Shared {
  const listeners = new Set<() => void>();
  const tell = () => {
    // Runs over a copy, since a listener may disconnect or add another while it is being told.
    for (const listener of [...listeners]) listener();
  };
  let revision = 0;
  const onFonts = () => {
    // Raised before the listeners are told, so that they read the new number. A resize tells them
    // without raising it.
    revision += 1;
    tell();
  };
  const names = Object.values(OVERVIEW_COLOURS).map(([name]) => name);
  const style = observeElementStyle(root, names, tell, false);
  const { fonts, defaultView } = root.ownerDocument;
  fonts.addEventListener('loadingdone', onFonts);
  defaultView?.addEventListener('resize', tell);
  return {
    listeners,
    snapshot: style.snapshot,
    fontRevision: () => revision,
    stop() {
      style.disconnect();
      fonts.removeEventListener('loadingdone', onFonts);
      defaultView?.removeEventListener('resize', tell);
    },
  };
}
