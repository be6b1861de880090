/*
 * Starts the page, with one appearance store for the whole of it.
 */
import { createRoot } from 'react-dom/client';
import { AppearanceRoot } from '../settings/appearance-root.tsx';
import { createAppearanceStore } from '../settings/appearance-store.ts';
import { Gallery } from './gallery.tsx';

/**
 * Given to the root and to the gallery alike: two separate stores would let the toolbar change a
 * look that the root doesn't follow.
 */
const appearance = createAppearanceStore(window);
// The page must have an element with the id root; the assertion only quiets the compiler.
createRoot(document.getElementById('root')!).render(
  <AppearanceRoot store={appearance}>
    <Gallery appearance={appearance} />
  </AppearanceRoot>,
);
