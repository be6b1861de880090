// The outermost box of a composition is as high as the frame, unless it says otherwise: so its background is that of the film.
export const FRAME = 'data-composition-frame';

const RULES = `
  :where([${FRAME}]) { display: flow-root }
  :where([${FRAME}]) > :where(div, section, main, figure):only-child { height: stretch }
`;

export function styleFrame(root: HTMLElement): void {
  root.setAttribute(FRAME, '');
  const style = document.createElement('style');
  style.textContent = RULES;
  document.head.append(style);
}
