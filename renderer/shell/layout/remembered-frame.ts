// The outlines of the window as it was left. `startup-appearance.js` paints them at the next start, before anything of the
// application has come: what then appears stands in its place already.
import { onPageLeaving } from '../../backend/page-leaving.ts';
import { remember } from '../../backend/stored-text.ts';
import { onApplicationReady } from '../application-readiness.ts';

const FRAME_KEY = 'fabrio:frame:v1';

/** Answers how to stop. */
export function keepFrame(): () => void {
  const keep = () => {
    const outlines = frameStyle(document);
    if (outlines) remember(FRAME_KEY, outlines);
  };
  const stops = [onApplicationReady(keep), onPageLeaving(keep)];
  return () => {
    for (const stop of stops) stop();
  };
}

/** Nothing while another page stands in the place of the canvas. */
function frameStyle({ documentElement: page }: Document): string | undefined {
  const stage = page.querySelector('.workspace-stage:not([hidden])');
  const header = stage?.querySelector('.stage-header');
  const shell = stage?.closest('.app-shell');
  if (!stage || !header || !shell) return undefined;
  const { innerWidth: width, innerHeight: height } = window;
  const { left, top, right, bottom } = stage.getBoundingClientRect();
  const line = header.getBoundingClientRect().bottom;
  const chat = stage.querySelector('.shell-chat');
  const border = `1px solid ${getComputedStyle(header).borderBottomColor}`;
  const radius = getComputedStyle(stage, '::after').borderRadius || '0';
  const colourOf = (element: Element) => getComputedStyle(element).backgroundColor;
  const place = (selector: string, rules: string) =>
    `html${page.classList.contains('dark') ? '.dark' : ':not(.dark)'} #root:empty${selector}{${rules}}`;
  return [
    place('', `background:${colourOf(shell)}`),
    place(
      '::before',
      `content:"";position:fixed;box-sizing:border-box;inset:${top}px ${width - right}px ${height - bottom}px ${left}px;` +
        `border:${border};border-radius:${radius};` +
        `background:linear-gradient(${colourOf(header)} 0 0) 0 0/100% ${line - top - 1}px no-repeat ${colourOf(stage)}`,
    ),
    chat &&
      place(
        '::after',
        `content:"";position:fixed;box-sizing:border-box;inset:${line}px ${width - right + 1}px ${height - bottom + 1}px auto;` +
          `width:${chat.getBoundingClientRect().width - 1}px;border-left:${border};background:${colourOf(chat)}`,
      ),
  ]
    .filter(Boolean)
    .join('');
}
