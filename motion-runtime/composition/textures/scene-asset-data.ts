// Pictures of elements are drawn apart from the page, so all that they need travels inside them.

/** The data of each address, read once for each frame. */
export type AssetCache = Map<string, Promise<string>>;

/**
 * The cache holds the promise, not the result, and nothing is awaited between looking and storing:
 * two requests for one address at the same time share a single read. A failed read is shared as
 * well.
 */
export async function inlineSceneAsset(url: string, cache: AssetCache): Promise<string> {
  if (/^data:/i.test(url)) return url;
  if (!/^blob:/i.test(url)) throw new Error('DOM 纹理只能读取场景内的工程素材。');
  const reading = cache.get(url) ?? read(url);
  cache.set(url, reading);
  return reading;
}

async function read(url: string): Promise<string> {
  const answer = await fetch(url);
  if (!answer.ok) throw new Error('DOM 纹理素材无法读取。');
  const blob = await answer.blob();
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(new Error('DOM 纹理素材无法编码。'));
    reader.readAsDataURL(blob);
  });
}

/**
 * One group for each way to write an address: in double quotes, in single quotes or bare. Inside
 * quotes brackets and escaped quotes may occur.
 */
const URLS = /url\(\s*(?:"((?:[^"\\]|\\.)*)"|'((?:[^'\\]|\\.)*)'|([^)]*))\s*\)/gi;

export async function inlineCssUrls(
  text: string,
  cache: AssetCache,
  page: string = document.URL.split('#')[0]!,
): Promise<string> {
  const found = [...text.matchAll(URLS)];
  if (found.length === 0) return text;
  const inlined = await Promise.all(
    found.map(([, double, single, bare]) => inlineReference((double ?? single ?? bare ?? '').trim())),
  );
  // Both passes find the same places in the same order, so the first one left always belongs to
  // the current match.
  return text.replace(URLS, () => `url(${JSON.stringify(inlined.shift())})`);

  function inlineReference(url: string): string | Promise<string> {
    if (url.startsWith('#')) return url;
    // A reference that was resolved to the page's full address is cut back to its fragment, so
    // that it points into the picture.
    if (url.startsWith(`${page}#`)) return url.slice(url.lastIndexOf('#'));
    return inlineSceneAsset(url, cache);
  }
}
