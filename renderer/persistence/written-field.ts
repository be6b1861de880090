/**
 * A name or a cell counts once its field is left, which a page that closes or is loaded again gives nobody the time for.
 * What is written there then reaches those who are asked for unsaved work. Who stays after all can go on writing.
 */
export function takeInWrittenField(page: Document): void {
  const field = page.activeElement as HTMLElement | null;
  if (!field?.matches('input, textarea, [contenteditable="true"]')) return;
  field.blur();
  field.focus({ preventScroll: true });
}
