/** The page's colours for what is drawn over a saved page, which knows nothing of the theme. */
export function readWebPageOverlayColours() {
  const theme = getComputedStyle(document.documentElement);
  const colour = (name: string, otherwise: string) => theme.getPropertyValue(name).trim() || otherwise;
  return {
    selection: colour('--canvas-selection-border', 'rgba(109,104,232,.8)'),
    handle: colour('--canvas-controls-text', '#25262b'),
    handleBorder: colour('--card', '#fff'),
  };
}
