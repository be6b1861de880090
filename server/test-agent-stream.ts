// Asks the test server for a turn of the agent, and reads all that it tells.
import type { Answer, TestServer } from './test-server.ts';

export interface Streamed {
  status: number;
  events: { event: string; data: Answer }[];
}

export interface StreamOptions {
  signal?: AbortSignal;
  /** Told each event as it comes. */
  onEvent?(event: string, data: Answer): unknown;
}

export async function streamRun(
  server: TestServer,
  request: object,
  { signal, onEvent }: StreamOptions = {},
): Promise<Streamed> {
  // The request comes after the default prompt and can replace it. The signal is passed on only if
  // there is one.
  const answer = await fetch(`${server.origin}/agent/run-stream`, {
    method: 'POST',
    headers: { 'X-Quillion-Token': server.token, 'Content-Type': 'application/json' },
    body: JSON.stringify({ prompt: 'hello', ...request }),
    ...(signal && { signal }),
  });
  const { status } = answer;
  // A refusal becomes a single event named refused, so callers read it with the same helpers as a
  // stream.
  if (!answer.ok) return { status, events: [{ event: 'refused', data: await answer.json() }] };
  const events: Streamed['events'] = [];
  // The unfinished end of a chunk. From "event: a\ndata: 1\n\neve" one whole frame is read and
  // "eve" waits here for the next chunk.
  let rest = '';
  for await (const chunk of answer.body!.pipeThrough(new TextDecoderStream())) {
    const frames = (rest + chunk).split('\n\n');
    rest = frames.pop()!;
    for (const frame of frames) {
      // Counts on exactly two lines, the event first and its data as JSON on the second. A frame
      // without data makes JSON.parse throw.
      const [name = '', json = ''] = frame.split('\n');
      const event = name.slice('event: '.length);
      const data = JSON.parse(json.slice('data: '.length));
      events.push({ event, data });
      // Called after the event is stored and not waited for, so a slow listener doesn't hold up
      // the reading.
      onEvent?.(event, data);
    }
  }
  return { status, events };
}

export const namesOf = ({ events }: Streamed) => events.map(({ event }) => event);
/**
 * Gives the first event of that name, or undefined if none came.
 */
export const dataOf = ({ events }: Streamed, name: string) =>
  events.find(({ event }) => event === name)?.data;
export const saidIn = ({ events }: Streamed) =>
  events
    .filter(({ event }) => event === 'chunk')
    .map(({ data }) => data.text)
    .join('');

/** By which a call is known that its service has named so. */
export const callIdOf = ({ events }: Streamed, givenId: string): string =>
  events.find(({ event, data }) => event === 'toolcall' && data.givenId === givenId)?.data.callId;
