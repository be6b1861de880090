// What a web page calls itself: people know it by that, not by its file.

/** The head of a page stands at its beginning. */
const HEAD_BYTES = 64 * 1024;
const LONGEST = 120;

export async function pageTitle(file: File): Promise<string | undefined> {
  if (!/\.x?html?$/i.test(file.name)) return undefined;
  const head = await file.slice(0, HEAD_BYTES).text();
  const title = new DOMParser().parseFromString(head, 'text/html').title.trim().slice(0, LONGEST);
  // In another encoding it would be no words.
  return title.includes('\ufffd') ? undefined : title || undefined;
}
