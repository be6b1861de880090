// Puts the script that serves the card into a saved page, without changing how the page looks or works.
import { utf8Length } from '../../../config/contracts/values/utf8-length.ts';
import { MAX_WEB_PAGE_FRAME_BYTES } from '../../../config/contracts/web-page.ts';
import { attributesOf, edited, type Tag, type TextEdit, tagsOf } from './markup-tags.ts';

export interface WebPageBridgeConfig {
  /** Each frame has one of its own. */
  channel: string;
  /** Where the page was saved from; may be empty. */
  sourceUrl: string;
  selection: string;
  handle: string;
  handleBorder: string;
}

const ORDERS = /^\s*(?:refresh|content-security-policy)\b/i;
/** Nobody can pick these. */
const UNSEEN = /^(?:[!/]|(?:html|head|body|base|link|meta|param|script|source|style|template|title|track)$)/;

/** `bridge` is the script, which leaves its functions in `script`. Of a page that stands still it is the only one that runs. */
export function buildWebPageFrameDocument(
  html: string,
  config: WebPageBridgeConfig,
  bridge: string,
  isStill = false,
): string {
  const tags = [...tagsOf(html)];
  const bodyEnd = tags.findLast(({ name }) => name === '/body')?.start ?? html.length;
  const head = tags.find(({ name }) => name === 'head') ?? tags.find(({ name }) => name === '!doctype');
  const headStart = head && head.end <= bodyEnd ? head.end : 0;
  const settings = JSON.stringify(config).replaceAll('<', '\\u003c');
  const code = `(()=>{${bridge};script.startWebPageBridge(${settings},script.renderElementImage)})()`;
  const { channel } = config;
  const ownParts = [
    insertion(headStart, baseElement(config.sourceUrl, html, tags)),
    insertion(
      bodyEnd,
      `<script data-fbo-web-ui="bridge"${isStill ? ` nonce="${channel}"` : ''}>${code}</script>`,
    ),
  ];
  // Its own policy would keep the script from running, and a refresh would leave an empty frame.
  const orders = tags.filter(
    (tag) =>
      (tag.name === 'meta' && ORDERS.test(attributeOf(html, tag, 'http-equiv'))) ||
      // It connects ahead, whatever the policy says.
      (isStill && tag.name === 'link'),
  );
  const removals = orders.map(({ start, end }) => ({ start, end, text: '' }));
  const room =
    MAX_WEB_PAGE_FRAME_BYTES -
    utf8Length(html) -
    ownParts.reduce((sum, { text }) => sum + utf8Length(text), 0);
  const edits = [...ownParts, ...removals, ...marks(tags, room)];
  return edited(
    html,
    edits.toSorted((a, b) => a.start - b.start),
  );
}

/**
 * Each element knows its place in the page's text, so that a change can be written there: by the time that it is made, the
 * page's scripts may have built half of the page anew. What finds no room can't be changed.
 */
function marks(tags: readonly Tag[], room: number): TextEdit[] {
  const found: TextEdit[] = [];
  let left = room;
  for (const { name, start } of tags) {
    if (UNSEEN.test(name)) continue;
    const text = ` data-fbo-at="${start}"`;
    left -= text.length;
    if (left < 0) break;
    found.push(insertion(start + 1 + name.length, text));
  }
  return found;
}

const insertion = (at: number, text: string): TextEdit => ({ start: at, end: at, text });

function attributeOf(html: string, tag: Tag, wanted: string): string {
  return attributesOf(html, tag).find(({ name }) => name === wanted)?.value ?? '';
}

/** Relative addresses go by where the page was saved from, and by what the page itself says about them. */
function baseElement(sourceUrl: string, html: string, tags: readonly Tag[]): string {
  if (!/^https?:/i.test(sourceUrl)) return '';
  const own = tags.find(({ name }) => name === 'base');
  const written = own && attributeOf(html, own, 'href').trim();
  const base = written
    ? (URL.parse(written.replaceAll('&amp;', '&'), sourceUrl)?.href ?? sourceUrl)
    : sourceUrl;
  const address = base.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;');
  return `<base data-fbo-web-ui="base" href="${address}">`;
}
