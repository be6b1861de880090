/*
 * Runs withAdjustments on one tag at a time, set in a page with awkward surroundings, and compares
 * the whole text. Each case gives the tag before and after, and a style where it differs from the
 * usual move. Comparing whole pages also proves that line ends, entities and the odd closing tag
 * stay as written.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withAdjustments } from './page-adjustments.ts';

test('an adjustment changes one tag, and no other letter of the page', () => {
  const moved = { translate: '9px 0px' };
  const cases: [tag: string, written: string, style?: Record<string, string>][] = [
    ['<h1>', '<h1 data-fbo-element-id="e" style="translate: 9px 0px !important;">'],
    [
      "<h1 title='a > b'  >",
      `<h1 data-fbo-element-id="e" style="translate: 9px 0px !important;" title='a > b'  >`,
    ],
    ['<h1 data-fbo-element-id="e"/>', '<h1 style="translate: 9px 0px !important;" data-fbo-element-id="e"/>'],
    ['<h1 data-fbo-element-id="e">', '<h1 data-fbo-element-id="e">', {}],
    [
      `<h1 data-fbo-element-id=e STYLE = 'color:red'>`,
      `<h1 data-fbo-element-id=e STYLE = 'color:red; translate: 9px 0px !important;'>`,
    ],
    [
      '<h1 data-fbo-element-id=e style=color:red>',
      '<h1 data-fbo-element-id=e style="color:red; translate: 9px 0px !important;">',
    ],
    ['<h1 data-fbo-element-id=e style>', '<h1 data-fbo-element-id=e style="translate: 9px 0px !important;">'],
    [
      '<h1 data-fbo-element-id=e style="translate: 1px 2px !important; opacity: 1">',
      '<h1 data-fbo-element-id=e style="opacity: 1; translate: 9px 0px !important;">',
    ],
  ];
  for (const [tag, written, style = moved] of cases) {
    const around = (shown: string) =>
      `<!DOCTYPE html>\r\n<p a=b>&nbsp;<script>'<h1>'</script>${shown}B</h1\n>`;
    const html = around(tag);
    // The script's '<h1>' starts at 39, so searching from 40 finds the real tag at 53. The
    // adjustment goes by this position, not by the element's id.
    const adjusted = withAdjustments(html, [{ at: html.indexOf(tag, 40), elementId: 'e', style }]);
    assert.equal(adjusted, around(written));
  }
  assert.equal(withAdjustments('<h1>', []), '<h1>');
});
