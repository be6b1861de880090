// What it costs to read along: how long the pieces of a long answer take to be seen, to the same text in a bare element, and
// how a long conversation scrolls, to an empty virtual list.
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { type FrameTimes, measureFrames, paced, summary } from './canvas-page/frame-times.ts';
import { openCanvasPages } from './canvas-page/open-canvas-page.ts';

/**
 * A lower bound in characters: `answerOf` finishes the block it is in, so the text can be somewhat
 * longer.
 */
const LENGTH = 24_000;
const TURNS = 5000;
const ROUNDS = 5;
const pages = await openCanvasPages(join(import.meta.dirname, 'chat-page'));
const rest = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

/** Each word is known by its number. */
function answerOf(length: number): string[] {
  const pieces: string[] = [];
  // Openings of Markdown blocks, used in turn, so that headings, paragraphs, lists, bold text and
  // tables recur through the whole answer.
  const blocks = [
    '\n\n## ',
    '\n\n',
    '\n\n- ',
    '\n- ',
    '\n- **',
    '\n\n',
    '\n\n1. ',
    '\n2. ',
    '\n\n| a | b |\n| --- | --- |\n| ',
  ];
  let written = 0;
  // The length is checked between blocks, not between words, so bold text and table rows are
  // closed even in the last block.
  for (let block = 0; written < length; block += 1) {
    const mark = blocks[block % blocks.length]!;
    // The mark of exactly two line breaks is a plain paragraph and gets 40 words; the other marks
    // get 9.
    const words = mark.startsWith('\n\n') && mark.length === 2 ? 40 : 9;
    for (let word = 0; word < words; word += 1) {
      // The last word closes what the mark opened. Blocks 0 to 3 hold 9 + 40 + 9 + 9 = 67 words,
      // so the bold item runs from `word67` to `word75**`. Table rows end in ` |`.
      const end =
        word === words - 1 && mark.endsWith('**')
          ? '**'
          : word === words - 1 && mark.includes('|')
            ? ' |'
            : ' ';
      // The number is the index of the piece in the list, which is what `timesToPaint` searches
      // for. The two must stay in step.
      const piece = `${word === 0 ? mark : ''}word${pieces.length}${end}`;
      pieces.push(piece);
      written += piece.length;
    }
  }
  return pieces;
}

/** Milliseconds until each piece is on the screen. */
const timesToPaint = (page: Page, pieces: readonly string[]): Promise<number[]> =>
  page.evaluate(async (given) => {
    const shown = document.querySelector('#root')!;
    const times: number[] = [];
    let text = '';
    // An animation frame callback runs before the frame is painted. The timeout set inside it runs
    // as a later task, so the promise settles after the page had its chance to paint.
    const painted = () => new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    for (const [index, piece] of given.entries()) {
      text += piece;
      const begun = performance.now();
      // The page is given the whole text so far, not just the new piece, so the work per piece can
      // grow with the answer.
      window.say(text);
      // At least one frame is waited for, even if the text is in the element at once. A search for
      // `word1` can't be met too early by `word10`, because higher numbers come later.
      do await painted();
      while (!shown.textContent.includes(`word${index}`));
      times.push(performance.now() - begun);
      // As fast as quick models write, and at any moment of a frame.
      await new Promise((resolve) => setTimeout(resolve, 5 + Math.random() * 16));
    }
    return times;
  }, pieces);

const mean = (times: readonly number[]) => times.reduce((sum, time) => sum + time, 0) / times.length;
const pieces = answerOf(LENGTH);
const quarter = Math.floor(pieces.length / 4);
/**
 * Half the width of a window. With 1000 pieces, `around` is 100: the quarter is averaged over
 * pieces 150 to 349, the end over the last 200, so both means rest on equally many pieces.
 */
const around = Math.floor(pieces.length / 10);
const measured: Record<string, number[]> = {};
// Each side is a page query and also the key under which its times are read back below.
for (const side of ['answer&bare', 'answer']) {
  const page = await pages.open(side);
  await page.waitForSelector('.chat-messages');
  measured[side] = await timesToPaint(page, pieces);
  await page.close();
}
const [bare, own] = [measured['answer&bare']!, measured.answer!];
const atQuarter = mean(own.slice(quarter - around, quarter + around));
const atEnd = mean(own.slice(-2 * around));
console.log(
  `a piece of an answer of ${LENGTH} characters is seen after ${mean(own).toFixed(1)} ms (95 %: ${summary(own).p95.toFixed(0)} ms), ` +
    `in a bare element after ${mean(bare).toFixed(1)} ms: ${(mean(own) / mean(bare)).toFixed(2)} times (aim 3); ` +
    `at the end ${(atEnd / atQuarter).toFixed(2)} times as long as at a quarter (aim 1)`,
);

/** The least disturbed of several rounds: the machine has other things to do. */
const scrolled: Record<string, FrameTimes[]> = {};
for (let round = 0; round < ROUNDS; round += 1) {
  // The bare list comes first on purpose: the keys of `scrolled` keep this order, and `empty` and
  // `full` are taken from it by position.
  for (const side of [`turns=${TURNS}&bare`, `turns=${TURNS}`]) {
    const page = await pages.open(side);
    await page.waitForSelector('.chat-messages');
    // Gives the page a second to settle, so that the work of opening it stays out of the measured
    // frames.
    await rest(1000);
    // Wheel events go to what lies under the pointer, so it has to be moved before the scrolling
    // starts.
    await page.mouse.move(150, 300);
    // 160 events of -100 and then 80 of +100: up by 16,000 pixels at most, then half the way back,
    // over turns that have been passed before.
    const frames = await measureFrames(page, () =>
      paced(240, (index) => page.mouse.wheel({ deltaY: index < 160 ? -100 : 100 })),
    );
    // Kept sorted by the 95 % value, lowest first, so the first entry is the best round when the
    // results are read.
    scrolled[side] = [...(scrolled[side] ?? []), frames].sort((one, other) => one.p95 - other.p95);
    await page.close();
  }
}
const [empty, full] = Object.values(scrolled).map(([best]) => best!);
console.log(
  `scrolling ${TURNS} turns, 95 % of the frames take at most ${full!.p95.toFixed(1)} ms, those of an empty list ${empty!.p95.toFixed(1)} ms: ` +
    `${(full!.p95 / empty!.p95).toFixed(2)} times (aim 1.5); median ${full!.median.toFixed(1)} and ${empty!.median.toFixed(1)} ms`,
);
await pages.close();
