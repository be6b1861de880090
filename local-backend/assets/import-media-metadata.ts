// Sounds and videos come into a project with their length, and videos with their size.
import { isObject, type JsonObject, objectOf } from '../../config/contracts/json-values.ts';
import {
  createMediaProbeService,
  type MediaProbeResult,
  type MediaProbeService,
} from './media-probe-service.ts';
import { positive } from './probe-report.ts';

const REQUIRED = { video: ['duration', 'width', 'height'], audio: ['duration'] } as const;

/** The payload of an import, with what it lacked. What can't be measured stays as it came. */
export async function importMediaMetadata<Payload>(
  payload: Payload,
  probe: Pick<MediaProbeService, 'probe'> = createMediaProbeService(),
): Promise<Payload> {
  if (!isObject(payload)) return payload;
  // Each path is probed once for the whole payload, and a probe that failed is remembered as
  // undefined too.
  const answers = new Map<string, Promise<MediaProbeResult | undefined>>();
  const probed = (path: string) => {
    const known = answers.get(path) ?? probe.probe(path).catch(() => undefined);
    answers.set(path, known);
    return known;
  };
  // Without a list, the payload itself is taken for the one item.
  if (!Array.isArray(payload.items)) return (await enriched(payload, probed)) as Payload;
  const items: unknown[] = [];
  for (const item of payload.items) items.push(await enriched(item, probed));
  return { ...payload, items };
}

async function enriched(
  item: unknown,
  probed: (path: string) => Promise<MediaProbeResult | undefined>,
): Promise<unknown> {
  if (!isObject(item) || typeof item.sourcePath !== 'string') return item;
  const { kind, metadata } = item;
  if ((kind !== 'audio' && kind !== 'video') || (metadata !== undefined && !isObject(metadata))) return item;
  const known: JsonObject = objectOf(metadata);
  // A number that isn't positive, such as a width of 0, counts as missing, and so does a number
  // written as text.
  const missing = REQUIRED[kind].filter((key) => !isMeasure(known[key]));
  if (missing.length === 0) return item;
  const answer = await probed(item.sourcePath);
  // A song with a cover picture is probed as a video. What the answer holds under song then
  // replaces the picture's values, while a real film asked for as audio keeps its kind and is left
  // alone below.
  const measured = kind === 'audio' && answer?.song ? { ...answer, mediaType: kind, ...answer.song } : answer;
  if (measured?.mediaType !== kind) return item;
  // Only what was missing is filled in: with { width: 0, height: 7 } and a film of 320 by 180, the
  // width becomes 320 and the height stays 7.
  const found = missing.flatMap((key) => (positive(measured[key]) ? [[key, measured[key]]] : []));
  const codec = known.codec ?? measured.codec;
  return { ...item, metadata: { ...known, ...Object.fromEntries(found), ...(codec ? { codec } : {}) } };
}

const isMeasure = (value: unknown) => typeof value === 'number' && positive(value) !== undefined;
