// Once its user has pressed it, a page of somebody else's can take the keyboard for some seconds, and with each letter for some more:
// what he goes on writing elsewhere, a key or a password, would be told to it.
const WRITABLE = 'input, textarea, [contenteditable]:not([contenteditable="false"])';

/** Tells once the frame has the keyboard while its user writes elsewhere. Answers what ends the watch. */
export function watchKeyboard(frame: HTMLIFrameElement, onTaken: () => void): () => void {
  const page = frame.ownerDocument;
  const watch = new AbortController();
  const options = { capture: true, signal: watch.signal };
  let writing: HTMLElement | undefined;
  /** One gets into a page by the keyboard, too, and by a finger, which hovers over nothing. */
  let isTabbing = false;
  let isTouching = false;
  const follow = () => {
    const { activeElement } = page;
    writing = activeElement?.matches(WRITABLE) ? (activeElement as HTMLElement) : undefined;
  };
  follow();
  page.addEventListener('focusin', follow, options);
  const press = ({ pointerType }: PointerEvent) => {
    isTouching = pointerType === 'touch';
    isTabbing = false;
  };
  const type = ({ key }: KeyboardEvent) => {
    isTabbing = key === 'Tab';
  };
  page.addEventListener('pointerdown', press, options);
  page.addEventListener('keydown', type, options);
  page.defaultView?.addEventListener(
    'blur',
    () => {
      if (page.activeElement !== frame) return;
      const field = writing;
      writing = undefined;
      if (!field || isTabbing || isTouching || frame.matches(':hover')) return;
      onTaken();
      field.focus();
    },
    { signal: watch.signal },
  );
  return () => watch.abort();
}
