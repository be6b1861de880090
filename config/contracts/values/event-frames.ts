// Server-sent events as they come over a line, whatever pieces it brings them in.

/** The frames that each piece has made whole. What is left at the end was no whole frame. */
export async function* eventFrames(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<string[], void> {
  const decoder = new TextDecoder();
  let rest = '';
  for await (const chunk of chunks) {
    const frames = (rest + decoder.decode(chunk, { stream: true })).replaceAll('\r\n', '\n').split('\n\n');
    rest = frames.pop()!;
    yield frames;
  }
}

export interface EventFrame {
  event: string;
  /** Without the prefix, its lines joined again. */
  data: string;
}

export function readEventFrame(frame: string): EventFrame {
  const lines = frame.split('\n');
  const valuesOf = (name: string) =>
    lines.filter((line) => line.startsWith(name)).map((line) => line.slice(name.length).trimStart());
  return { event: (valuesOf('event:')[0] ?? '').trim(), data: valuesOf('data:').join('\n') };
}
