// All that the pieces of this page share.
import { createContext, useContext } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { JsonObject } from '../../config/contracts/json-values.ts';
import { type Commands, createCommands } from './commands.ts';
import type { EditorView } from './editor.ts';
import { withMedium } from './film/media-items.ts';
import { connectToHost } from './host-link.ts';
import { placeUnder } from './timeline/place-under.ts';

export type Studio = ReturnType<typeof createStudio>;

/** In pixels for each second. */
export const SCALE = { least: 0.5, usual: 80, most: 1200 };

export function createStudio(host: Window) {
  const link = connectToHost(host);
  const notice = createStore<{ text: string }>(() => ({ text: '' }));
  // `true` replaces the whole state instead of merging into it.
  const commands: Commands = createCommands(link, (text) => notice.setState({ text }, true));
  const scale = createStore<{ value: number; isChosen: boolean }>(() => ({
    value: SCALE.usual,
    isChosen: false,
  }));
  link.wished.subscribe((wish) => {
    if (!wish) return;
    const { medium, point, replaces } = wish;
    // A wish that names a clip to replace ends here, so its medium is not inserted as well.
    if (replaces !== undefined) {
      const { editor } = link;
      const listed = (project: JsonObject) => withMedium(project, medium, editor.frameRate());
      commands.replace(replaces, medium.id, listed);
      return;
    }
    // The studio does not exist yet at this point, so its parts are put together by hand. Without
    // a point `place` is empty and `insert` gets no position.
    const place = point && placeUnder({ ...link, scale }, point);
    commands.insert(medium, place);
  });
  return Object.freeze({ ...link, commands, notice, scale });
}

export const StudioContext = createContext<Studio | null>(null);

/**
 * The `!` only quiets the type check: outside a provider this is null, and `useView` would fail on
 * reading `editor`.
 */
export const useStudio = (): Studio => useContext(StudioContext)!;

/**
 * Draws again when `part` returns something else by identity, so select values that already exist
 * in the view rather than building a new object at each call.
 */
export const useView = <Part>(part: (view: EditorView) => Part): Part =>
  useStore(useStudio().editor.view, part);
