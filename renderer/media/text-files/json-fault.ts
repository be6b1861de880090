/** The line from which on a text is no JSON; 0 where the browser doesn't tell, null where all of it is. */
export function jsonFault(text: string): number | null {
  try {
    JSON.parse(text.replace(/^\uFEFF/, ''));
    return null;
  } catch (error) {
    const message = String(error);
    if (message.includes('Unexpected end')) return text.split('\n').length;
    const position = /at position (\d+)/.exec(message)?.[1];
    return position === undefined ? 0 : text.slice(0, Number(position)).split('\n').length;
  }
}
