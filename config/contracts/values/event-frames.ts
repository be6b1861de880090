// Server-sent events as they come over a line, whatever pieces it brings them in.

export interface FrameSplitter {
  /** The frames that this piece has made whole. */
  push(piece: string): string[];
  /** What is left at the end was no whole frame. */
  rest(): string;
}

/** Looks at each piece once: a frame may be long, and come in thousands of them. */
export function createFrameSplitter(): FrameSplitter {
  let begun: string[] = [];
  // A line end may come in two pieces.
  let held = '';
  return {
    push(piece) {
      const frames = (held + piece).replaceAll('\r\n', '\n').split('\n\n');
      const last = frames.pop()!;
      if (frames.length > 0) {
        frames[0] = begun.join('') + frames[0];
        begun = [];
      }
      const end = last.endsWith('\n\r') ? 2 : Number(last.endsWith('\n') || last.endsWith('\r'));
      held = last.slice(last.length - end);
      begun.push(last.slice(0, last.length - end));
      return frames;
    },
    rest: () => begun.join('') + held,
  };
}

export async function* eventFrames(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<string[], void> {
  const decoder = new TextDecoder();
  const splitter = createFrameSplitter();
  for await (const chunk of chunks) yield splitter.push(decoder.decode(chunk, { stream: true }));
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
