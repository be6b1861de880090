// Shows what settings would do to saved media before anything is written. While somebody drags a slider, one preview is
// made at a time, and the next one is of the settings that are newest then.
import { type JsonObject, listOf, objectOf, parsedJson, textOf } from '../../config/contracts/json-values.ts';
import type { MediaInspectionRequest } from '../../config/contracts/media/media-inspection.ts';

export type InspectionField = 'colorSettings' | 'annotationSettings';

export interface InspectionSubject {
  projectId?: string;
  assetId?: string;
  /** In seconds. */
  time?: number;
  /** As JSON text; empty when they are invalid. */
  settings: string;
  field: InspectionField;
}

export interface InspectionPreviewState {
  /** What the picture was made of: it stays in sight until the next one of the same is there. */
  source: string;
  url: string;
  pending: boolean;
  failed: boolean;
}

export interface InspectionPreviews {
  /** Answers what forgets this wish again. */
  show(subject: InspectionSubject): () => void;
}

export type Inspect = (request: MediaInspectionRequest) => Promise<unknown>;

export const NO_PREVIEW: InspectionPreviewState = { source: '', url: '', pending: false, failed: false };
const MAX_SIDE = 1024;
const PICTURE = /^data:image\/(?:jpeg|png);base64,/;

export const previewSource = ({ field, projectId = '', assetId = '' }: InspectionSubject): string =>
  `${field}:${projectId}:${assetId}`;

export function createInspectionPreviews(
  inspect: Inspect,
  tell: (change: Partial<InspectionPreviewState>) => void,
): InspectionPreviews {
  let newest: { source: string; request: MediaInspectionRequest } | undefined;
  let isRunning = false;

  async function run(): Promise<void> {
    const wish = newest;
    if (isRunning || !wish) return;
    isRunning = true;
    let change: Partial<InspectionPreviewState>;
    try {
      change = { source: wish.source, url: pictureIn(await inspect(wish.request)) };
    } catch {
      change = { failed: true };
    }
    isRunning = false;
    if (newest === wish) tell({ ...change, pending: false });
    else void run();
  }

  return Object.freeze({
    show(subject: InspectionSubject) {
      const request = inspectionRequest(subject);
      const wish = request && { source: previewSource(subject), request };
      newest = wish;
      tell({ pending: wish !== undefined, failed: false });
      void run();
      return () => {
        if (newest === wish) newest = undefined;
      };
    },
  });
}

export function inspectionRequest(subject: InspectionSubject): MediaInspectionRequest | undefined {
  const { projectId, assetId, time = 0, settings, field } = subject;
  if (!projectId || !assetId || !settings) return undefined;
  const moment = time === 0 ? {} : { annotationAtSec: time };
  return {
    projectId,
    assetId,
    maxDim: MAX_SIDE,
    ...(field === 'colorSettings' ? { times: [time] } : moment),
    [field]: parsedJson(settings) as JsonObject,
  };
}

function pictureIn(answer: unknown): string {
  const pictures = listOf(objectOf(answer).contentItems).map(objectOf);
  const url = textOf(pictures.find(({ type }) => type === 'inputImage')?.imageUrl);
  if (!PICTURE.test(url)) throw new Error('MEDIA_INSPECTION_FRAME_INVALID');
  return url;
}
