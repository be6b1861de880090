type TextClipboard = Pick<Clipboard, 'writeText'>;

/** Whether the text is on the clipboard now. Never throws. */
export async function copyTextToClipboard(
  text: string,
  clipboard: TextClipboard | undefined = globalThis.navigator?.clipboard,
  page: Document | undefined = globalThis.document,
): Promise<boolean> {
  try {
    if (clipboard) {
      await clipboard.writeText(text);
      return true;
    }
  } catch {
    // Refused, or the page is not in front: the older way may still do.
  }
  try {
    return page ? copyBySelection(text, page) : false;
  } catch {
    return false;
  }
}

function copyBySelection(text: string, page: Document): boolean {
  if (typeof page.execCommand !== 'function') return false;
  const area = page.createElement('textarea');
  area.value = text;
  area.readOnly = true;
  area.setAttribute('aria-hidden', 'true');
  Object.assign(area.style, { position: 'fixed', top: '0', left: '0', opacity: '0', pointerEvents: 'none' });
  const focused = page.activeElement;
  // Inside an open dialog, whose focus rules would take the selection from a text area elsewhere.
  (focused?.closest('[role="dialog"], [role="alertdialog"]') ?? page.body).append(area);
  try {
    area.select();
    return page.execCommand('copy');
  } finally {
    area.remove();
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  }
}
