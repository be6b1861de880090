/** Where a surface is drawn: above the screen its anchor is on, with that screen's theme. */
export function surfaceRoot(anchor?: unknown): Element {
  const from = anchor instanceof Element ? anchor : null;
  return (
    from?.closest('[popover][data-presentation="fullscreen"]') ??
    // Nothing else is seen while a canvas fills the screen.
    document.querySelector('[data-canvas-mode]:fullscreen') ??
    from?.closest('.settings-overlay, .shell-root') ??
    document.querySelector('.shell-root') ??
    document.body
  );
}

export function surfaceTheme(anchor: unknown): string {
  const themed = anchor instanceof Element ? anchor.closest('.settings-overlay, .shell-root') : null;
  return themed?.getAttribute('data-theme') ?? 'light';
}
