// Who has just come upon a button in a list is about to press it: for that long the list doesn't go along with its end, which
// would take the button away from under the pointer.

const AIMING_MS = 600;
const PRESSABLE = 'a, button, summary, label, input';

export interface Aim {
  isTaken(): boolean;
  dispose(): void;
}

/** Told when the list may catch up. */
export function watchAim(
  list: Pick<EventTarget, 'addEventListener' | 'removeEventListener'>,
  onEnd: () => void,
): Aim {
  let place = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = () => {
    clearTimeout(timer);
    timer = undefined;
    onEnd();
  };
  const move = (event: Event) => {
    const { clientX, clientY, target } = event as PointerEvent;
    const next = `${clientX} ${clientY}`;
    // A pointer at rest is told to move when the page moves under it.
    if (next === place) return;
    place = next;
    if ((target as Element).closest(PRESSABLE)) {
      clearTimeout(timer);
      timer = setTimeout(end, AIMING_MS);
    } else if (timer) end();
  };
  list.addEventListener('pointermove', move, { passive: true });
  return {
    isTaken: () => timer !== undefined,
    dispose() {
      clearTimeout(timer);
      list.removeEventListener('pointermove', move);
    },
  };
}
