// Whoever opens the chat goes on writing there. Its field may stand a moment later: until then the place of the chat has the focus,
// so that no letter is a command of the canvas.

let isAwaited = false;

export function awaitChatField(): void {
  isAwaited = true;
  // Whoever presses something else meanwhile means to be there.
  window.addEventListener('pointerdown', endWaiting, { capture: true, once: true });
}

function endWaiting(): void {
  isAwaited = false;
}

export function holdFocusForChatField(place: HTMLElement | null): void {
  if (!place || !isAwaited) return;
  place.tabIndex = -1;
  place.focus({ preventScroll: true });
  // A press beside its words leaves the keys to the canvas.
  place.addEventListener('blur', () => place.removeAttribute('tabindex'), { once: true });
}

/** Whether the field that has just come is the one that is waited for. */
export function takesAwaitedFocus(): boolean {
  const isWanted = isAwaited;
  isAwaited = false;
  return isWanted;
}
