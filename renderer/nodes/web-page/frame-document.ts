// Puts the script that serves the card into a saved page, without changing how the page looks or works.

export interface WebPageBridgeConfig {
  /** Each frame has one of its own. */
  channel: string;
  /** Where the page was saved from; may be empty. */
  sourceUrl: string;
  selection: string;
  handle: string;
  handleBorder: string;
}

interface Tag {
  name: string;
  start: number;
  end: number;
}

/** What stands in these is text, whatever it looks like. */
const RAW_TEXT = new Set(['script', 'style', 'textarea', 'title', 'noscript', 'template', 'xmp', 'iframe']);

const ORDERS = /\shttp-equiv\s*=\s*["']?\s*(?:refresh|content-security-policy)\b/i;

/** `bridge` is the script, which leaves its functions in `script`. */
export function buildWebPageFrameDocument(
  given: string,
  config: WebPageBridgeConfig,
  bridge: string,
): string {
  const written = [...tagsOf(given)];
  // Its own policy would keep the script from running, and a refresh would leave an empty frame.
  const unwanted = written.filter(
    ({ name, start, end }) => name === 'meta' && ORDERS.test(given.slice(start, end)),
  );
  const html = without(given, unwanted);
  const tags = unwanted.length === 0 ? written : [...tagsOf(html)];
  const bodyEnd = tags.findLast(({ name }) => name === '/body')?.start ?? html.length;
  const head = tags.find(({ name }) => name === 'head') ?? tags.find(({ name }) => name === '!doctype');
  const headStart = head && head.end <= bodyEnd ? head.end : 0;
  const settings = JSON.stringify(config).replaceAll('<', '\\u003c');
  const code = `(()=>{${bridge};script.startWebPageBridge(${settings},script.renderElementImage)})()`;
  return [
    html.slice(0, headStart),
    baseElement(config.sourceUrl, html, tags),
    html.slice(headStart, bodyEnd),
    `<script data-fbo-web-ui="bridge">${code}</script>`,
    html.slice(bodyEnd),
  ].join('');
}

function without(html: string, tags: readonly Tag[]): string {
  const kept = tags.map(({ start }, index) => html.slice(tags[index - 1]?.end ?? 0, start));
  return kept.join('') + html.slice(tags.at(-1)?.end ?? 0);
}

/** Relative addresses go by where the page was saved from, and by what the page itself says about them. */
function baseElement(sourceUrl: string, html: string, tags: readonly Tag[]): string {
  if (!/^https?:/i.test(sourceUrl)) return '';
  const own = tags.find(({ name }) => name === 'base');
  const written = own && /\shref\s*=\s*["']?([^"'\s>]+)/i.exec(html.slice(own.start, own.end))?.[1];
  const base = written
    ? (URL.parse(written.replaceAll('&amp;', '&'), sourceUrl)?.href ?? sourceUrl)
    : sourceUrl;
  const address = base.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;');
  return `<base data-fbo-web-ui="base" href="${address}">`;
}

/** The tags outside comments and raw text. Takes time in proportion to the length, whatever the page holds. */
function* tagsOf(html: string): Generator<Tag> {
  const named = /<([!/]?[a-z][^\s/<>]{0,40})/iy;
  let at = html.indexOf('<');
  while (at >= 0) {
    named.lastIndex = at;
    const name = named.exec(html)?.[1]?.toLowerCase();
    if (html.startsWith('<!--', at)) {
      const end = html.indexOf('-->', at + 4);
      if (end < 0) return;
      at = html.indexOf('<', end);
    } else if (name === undefined) {
      at = html.indexOf('<', at + 1);
    } else {
      const end = html.indexOf('>', at) + 1;
      if (end === 0) return;
      yield { name, start: at, end };
      at = RAW_TEXT.has(name) ? endOfRawText(html, name, end) : html.indexOf('<', end);
    }
  }
}

function endOfRawText(html: string, name: string, from: number): number {
  const closing = new RegExp(`</${name}[\\s/>]`, 'gi');
  closing.lastIndex = from;
  return closing.exec(html)?.index ?? -1;
}
