/**
 * An address as it will be opened, for who decides about it. In signs that look like others, one site can be called like another, and
 * the rest of its name like a page.
 */
export function openedAs(address: string): string {
  const { protocol = '', href = address } = URL.parse(address) ?? {};
  if (/^[!-~]*$/.test(address) || !/^https?:$/.test(protocol)) return address;
  try {
    return decodeURI(href);
  } catch {
    return href;
  }
}
