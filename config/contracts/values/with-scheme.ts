/** Many leave out how an address begins, as they do in a browser. */
export function withScheme(text: string, scheme: 'http' | 'https' = 'http'): string {
  const address = text.trim();
  return address === '' || address.includes('://') ? address : `${scheme}://${address}`;
}
