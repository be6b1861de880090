// The keys of cutting programs. In a field they belong to its text.
import { useEffect } from 'react';
import type { Translate } from '../i18n/translate.ts';
import type { Studio } from './studio.ts';

/**
 * By modifiers in the order Ctrl, Alt, Shift, then the key, with letters in lower case. A name in
 * another order would never be found.
 */
type Keys = Readonly<Record<string, () => void>>;

/**
 * Sliders, radio buttons and checkboxes take no text, so keys go on working there. Everything
 * inside a dialog counts as a field.
 */
const IN_FIELD =
  'input:not([type="range"]):not([type="radio"]):not([type="checkbox"]), textarea, select, [role="dialog"] *';
/**
 * Space already operates these by itself; playback must not start along with it.
 */
const PRESSED_BY_SPACE = 'button, summary, input';

function keysOf({ editor, player, commands, save }: Studio, t: Translate): Keys {
  // For keys that move the playhead: playback is paused first, so that it doesn't run on from the
  // new place.
  const still = (run: () => void) => () => {
    if (player.rate.getState() !== 0) player.pause();
    run();
  };
  return {
    ' ': player.toggle,
    j: () => player.shuttle(-1),
    k: player.pause,
    l: () => player.shuttle(1),
    ArrowLeft: still(() => commands.step(-1)),
    ArrowRight: still(() => commands.step(1)),
    'Shift+ArrowLeft': still(() => commands.step(-10)),
    'Shift+ArrowRight': still(() => commands.step(10)),
    'Alt+ArrowLeft': () => commands.nudge(-1, 0),
    'Alt+ArrowRight': () => commands.nudge(1, 0),
    'Alt+ArrowUp': () => commands.nudge(0, -1),
    'Alt+ArrowDown': () => commands.nudge(0, 1),
    Home: still(() => editor.seek(0)),
    End: still(() => editor.seek(Number.POSITIVE_INFINITY)),
    PageUp: still(() => commands.jump(-1)),
    PageDown: still(() => commands.jump(1)),
    i: () => commands.trimToPlayhead('start'),
    o: () => commands.trimToPlayhead('end'),
    s: commands.split,
    m: commands.mark,
    t: () => commands.title(t('标题')),
    Delete: commands.remove,
    Backspace: commands.remove,
    Escape: () => editor.choose([]),
    'Ctrl+a': commands.chooseAll,
    'Ctrl+c': commands.copy,
    'Ctrl+x': () => {
      commands.copy();
      commands.remove();
    },
    'Ctrl+v': commands.paste,
    'Ctrl+z': editor.undo,
    'Ctrl+Shift+z': editor.redo,
    'Ctrl+y': editor.redo,
    'Ctrl+s': save,
  };
}

export function useKeyboard(studio: Studio, t: Translate): void {
  // The keys hold on to the studio and the translation, so they are built anew when either
  // changes, and the old listener is removed.
  useEffect(() => {
    const keys = keysOf(studio, t);
    const press = (event: KeyboardEvent) => {
      const target = event.target as Element;
      if (event.defaultPrevented || target.matches(IN_FIELD)) return;
      // Shift and Caps Lock give capitals: Ctrl+Shift+Z arrives as "Z" and has to become
      // "Ctrl+Shift+z" to be found.
      const key = event.key.length === 1 ? event.key.toLowerCase() : event.key;
      if (key === ' ' && target.matches(PRESSED_BY_SPACE)) return;
      const isAlong = !event.shiftKey && (key === 'ArrowUp' || key === 'ArrowDown') && !event.altKey;
      // Up and down walk through the clips only while one has the focus. The default is prevented
      // even at the last one, so the page doesn't scroll.
      if (isAlong && target.matches('[role="option"]')) {
        event.preventDefault();
        goAlong(studio, target, key === 'ArrowDown' ? 1 : -1);
        return;
      }
      // The Command key counts as Ctrl.
      const marks = [
        (event.ctrlKey || event.metaKey) && 'Ctrl+',
        event.altKey && 'Alt+',
        event.shiftKey && 'Shift+',
      ];
      const run = keys[marks.filter(Boolean).join('') + key];
      // Arrows on a slider change its value, with modifiers too.
      if (!run || (target.matches('input[type="range"]') && key.startsWith('Arrow'))) return;
      // Only for keys that are found; all others keep what the browser does with them.
      event.preventDefault();
      run();
    };
    addEventListener('keydown', press);
    return () => removeEventListener('keydown', press);
  }, [studio, t]);
}

/** To the next clip of its track. */
function goAlong({ editor }: Studio, from: Element, direction: 1 | -1): void {
  const clips = [...from.parentElement!.querySelectorAll<HTMLElement>('[role="option"]')];
  // Before the first and after the last the index finds nothing, and the choice stays as it is.
  const next = clips[clips.indexOf(from as HTMLElement) + direction];
  if (!next) return;
  editor.choose([next.dataset.clip!]);
  next.focus();
}
