/*
 * Draws Markdown through chatMediaBlocksPlugin to static HTML and compares it with the expected
 * markup, then checks the link identities and label rules that the plugin relies on. Line breaks
 * and link tags are removed and ampersands are put back, so that the expected strings can be
 * written with plain addresses.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import Markdown from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { chatMediaBlocksPlugin } from './media-blocks.ts';
import { isGenericMediaLabel, mediaLinkIdentity } from './media-links.ts';

const A = '/workspace/file?path=out%2Fa.png';
const WEB = 'https://pictures.example/a.png';
const FILM = '/files/id/asset%3Af?filename=f.mp4';

const drawn = (text: string): string =>
  renderToStaticMarkup(
    createElement(
      Markdown,
      {
        remarkPlugins: [remarkGfm, [chatMediaBlocksPlugin, { projectId: 'film' }]],
        // The default of react-markdown empties addresses whose protocol it doesn't know. Handing
        // them through leaves only the plugin's work to be seen.
        urlTransform: (url: string) => url,
      },
      text,
    ),
  )
    .replaceAll(/\n|<link [^>]*>/g, '')
    .replaceAll('&amp;', '&');

const block = (label: string, href = A) => `<p class="chat-media-block"><a href="${href}">${label}</a></p>`;

test('media get a place of their own, once and with their best name', () => {
  // The first cases are about finding bare paths: a path right behind a letter is left as text,
  // punctuation behind one stays outside the link, and a code span becomes a link only if it holds
  // nothing else. The later ones are about repeats, lists and the web.
  const cases: [text: string, html: string][] = [
    [`输出：${A}&filename=a.png。`, `<p>输出：</p>${block('a.png', `${A}&filename=a.png`)}<p>。</p>`],
    [`see${A}`, `<p>see${A}</p>`],
    [`(${A})`, `<p>(</p>${block('a.png')}<p>)</p>`],
    [`\`${A}\``, block('a.png')],
    [`\`${A}.\``, `<p><code>${A}.</code></p>`],
    ['`/workspace/file?path=a.md`', '<p><a href="/workspace/file?path=a.md">a.md</a></p>'],
    ['/files/id/asset:x', '<p><a href="/files/id/asset:x">文件预览</a></p>'],
    ['```\n/files/id/asset:x\n```', '<pre><code>/files/id/asset:x</code></pre>'],
    // Linked twice, the second time behind its caption.
    [`[图片](${A}) first\n\n图片预览：[Harbour](${A})`, `${block('Harbour')}<p> first</p>`],
    [`*[a](${A})* and [b](${A})`, `<p><em><a href="${A}">a</a></em> and </p>${block('b')}`],
    [
      `1. one\n2. [Film](${FILM})\n3. three`,
      `<ol><li>one</li></ol>${block('Film', FILM)}<ol start="3"><li>three</li></ol>`,
    ],
    // What is named once more within a sentence is shown no second time, and stays a word of it.
    [
      `[Harbour](${A}) first\n\nAgain [Harbour](${A}) at dawn`,
      `${block('Harbour')}<p> first</p><p>Again Harbour at dawn</p>`,
    ],
    // The web is linked to, not shown: sentences about it stay whole.
    [
      `From [a](${WEB}) and ![b](${WEB}), as in [a](${WEB}).`,
      `<p>From <a href="${WEB}">a</a> and <img src="${WEB}" alt="b"/>, as in <a href="${WEB}">a</a>.</p>`,
    ],
    [`- [a](${WEB})\n- b`, `<ul><li><a href="${WEB}">a</a></li><li>b</li></ul>`],
  ];
  for (const [text, html] of cases) assert.equal(drawn(text), html, text);
  // Two pictures and one film, each in a paragraph of its own.
  const linked = ['a.png', 'b.png', 'c.mp4'].map(
    (name) => `[${name}](/files/id/asset%3A${name}?filename=${name})`,
  );
  const columns = [...drawn(linked.join('\n\n')).matchAll(/<p[^>]*>/g)].map(
    ([tag]) => /data-columns="\d"/.exec(tag)?.[0],
  );
  // The pictures follow each other and share a row of two. A single film gets no columns.
  assert.deepEqual(columns, ['data-columns="2"', 'data-columns="2"', undefined]);
  const table = `| a |\n| --- |\n| ${A} |`;
  // In a table the path becomes a link, but it stays in its cell.
  assert.match(drawn(table), /<td><a href/);
});

test('one thing is known by every way to write its link', () => {
  const same = ['asset:x', '/files/id/asset%3Ax?filename=b.png', '/files/id/asset:x?projectId=film'];
  assert.equal(new Set(same.map((href) => mediaLinkIdentity(href, 'film'))).size, 1);
  // A link that names no project belongs to the one that is passed in.
  assert.notEqual(mediaLinkIdentity('asset:x', 'other'), mediaLinkIdentity('asset:x', 'film'));
  // This percent encoding is cut off and can't be decoded, so the address itself is the answer.
  assert.equal(mediaLinkIdentity('/files/id/%E0%A4%A'), '/files/id/%E0%A4%A');
  for (const label of ['', '图片', '图片预览：', '查看视频', 'Generated image', 'image 2', '预览'])
    assert.ok(isGenericMediaLabel(label), label);
  // The last of these begins with a general word but goes on to say something, so it counts as a
  // name.
  for (const label of ['Harbour', '黎明的港口', 'a.png', '图片里的船'])
    assert.ok(!isGenericMediaLabel(label), label);
});
