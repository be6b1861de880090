/**
 * Finds the pixel position of a text area's caret, which the DOM does not report, by laying out
 * the same text in a hidden div and measuring a span at the caret. The listed styles affect where
 * lines break and letters fall, so the copy can wrap like the original.
 */
const COPIED = [
  'boxSizing',
  'paddingTop',
  'paddingRight',
  'paddingBottom',
  'paddingLeft',
  'borderTopWidth',
  'borderRightWidth',
  'borderBottomWidth',
  'borderLeftWidth',
  'borderStyle',
  'font',
  'letterSpacing',
  'lineHeight',
  'wordBreak',
] as const;

/** Where the caret stands, from the corner of the visible part of the text area. */
export function textareaCaretPosition(
  area: HTMLTextAreaElement,
  caret: number,
): { left: number; top: number; height: number } {
  const style = getComputedStyle(area);
  const mirror = document.createElement('div');
  for (const property of COPIED) mirror.style[property] = style[property];
  Object.assign(mirror.style, {
    position: 'absolute',
    left: '-10000px',
    top: '0',
    visibility: 'hidden',
    width: `${area.clientWidth}px`,
    minHeight: `${area.clientHeight}px`,
    whiteSpace: 'pre-wrap',
    overflowWrap: 'break-word',
  });
  const marker = document.createElement('span');
  // At the end of the text there is no character to measure, so a zero-width space gives the span
  // its height.
  marker.textContent = area.value.slice(caret, caret + 1) || '\u200b';
  mirror.append(area.value.slice(0, caret), marker);
  document.body.append(mirror);
  // Offsets count from the start of the whole text: a marker at 500 with a scrollTop of 420 gives
  // a top of 80.
  const position = {
    left: marker.offsetLeft - area.scrollLeft,
    top: marker.offsetTop - area.scrollTop,
    height: marker.offsetHeight || 20,
  };
  mirror.remove();
  return position;
}
