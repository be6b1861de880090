/*
 * Asks the back end to draw what a medium would look like under given settings, and hands the
 * picture to a component as a data URL. The general hook turns each change of its request into one
 * inspection, whose answer comes back through the newest-request helper into React state. The URL
 * is handed out only while it belongs to the same field, project and asset. The selection hook
 * builds on this one: it normalizes its settings into text first, and holds the picture back until
 * nothing is pending.
 */
import { useEffect, useMemo, useState } from 'react';
import { listOf, objectOf, textOf } from '../../config/contracts/json-values.ts';
import { normalizeImageProcessingSettings } from '../../config/contracts/media/image-processing/recipe.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { useTranslate } from '../i18n/language.tsx';
import { createNewestRequests } from './newest-request.ts';

export type InspectionField = 'colorSettings' | 'annotationSettings';

export interface InspectionPreviewRequest {
  projectId: string;
  /** Of a saved medium; without it there is no preview. */
  assetId: string;
  /** In seconds. */
  time?: number;
  /** As JSON; empty when they can't be used. */
  settings: string;
  field: InspectionField;
  /** Names the preview in its messages. */
  label: string;
}

export interface InspectionPreview {
  url: string;
  pending: boolean;
  /** In the user's language; empty when all is well. */
  error: string;
}

interface Inspection {
  projectId: string;
  assetId: string;
  time: number;
  field: InspectionField;
  settings: unknown;
}

const LARGEST_SIDE = 1024;
const PICTURE = /^data:image\/(?:jpeg|png);base64,/;

/** What a tool would make of a medium, as the back end draws it. Nothing is written. */
export function useMediaInspectionPreview(request: InspectionPreviewRequest): InspectionPreview {
  const { projectId, assetId, time = 0, settings, field, label } = request;
  const t = useTranslate();
  const [shown, setShown] = useState({ source: '', url: '' });
  const [state, setState] = useState({ pending: false, hasFailed: false });
  // Made once for the life of the component. The effect depends on it and sets a new state object
  // on each run, so a new one per render would make the effect run without end.
  const requests = useMemo(
    () =>
      createNewestRequests(inspect, (inspection, answer) => {
        const hasFailed = answer instanceof Error;
        // A failure leaves the last picture where it is; only the error text appears beside it.
        if (!hasFailed) setShown({ source: sourceOf(inspection), url: answer });
        setState({ pending: false, hasFailed });
      }),
    [],
  );
  useEffect(() => {
    if (!projectId || !assetId || !settings) {
      setState({ pending: false, hasFailed: false });
      return undefined;
    }
    // The effect compares settings as text, so an equal object built anew on each render doesn't
    // ask again. The text has to be valid JSON, since a parse error isn't caught here.
    const inspection = { projectId, assetId, time, field, settings: JSON.parse(settings) };
    setState({ pending: true, hasFailed: false });
    requests.ask(inspection);
    return () => requests.forget(inspection);
  }, [projectId, assetId, time, settings, field, requests]);

  const problem = !settings
    ? '{label}参数无效，请检查当前设置。'
    : state.hasFailed
      ? '{label}预览暂不可用，原素材与设置已保留。'
      : '';
  return {
    url: shown.source === sourceOf({ field, projectId, assetId }) ? shown.url : '',
    pending: state.pending,
    error: t(problem, { label: t(label) }),
  };
}

export interface SelectionPreviewRequest {
  projectId: string;
  assetId: string;
  settings: unknown;
  enabled: boolean;
  /** In seconds. */
  time?: number;
}

/** The pixels that a repair would change. */
export function useAnnotationSelectionPreview(request: SelectionPreviewRequest): InspectionPreview {
  const { projectId, assetId, settings, enabled, time } = request;
  const preview = useMediaInspectionPreview({
    projectId: enabled ? projectId : '',
    assetId: enabled ? assetId : '',
    ...{ time, field: 'annotationSettings', label: '选区' },
    settings: enabled ? selectionText(settings) : '',
  });
  // While disabled, the empty settings passed above count as invalid in the shared hook, so its
  // message has to be blanked here.
  const error = enabled ? preview.error : '';
  // A pending picture may stem from earlier settings, which the source key doesn't tell apart, so
  // it is hidden until the new answer is in.
  return { ...preview, url: enabled && !preview.pending && !error ? preview.url : '', error };
}

function selectionText(settings: unknown): string {
  try {
    return JSON.stringify(normalizeImageProcessingSettings('image.annotation-selection-preview', settings));
  } catch {
    return '';
  }
}

/**
 * Time and settings are left out, so the last picture stays visible while a new moment or value of
 * the same medium is drawn.
 */
const sourceOf = ({ field, projectId, assetId }: Pick<Inspection, 'field' | 'projectId' | 'assetId'>) =>
  `${field}:${projectId}:${assetId}`;

async function inspect({ projectId, assetId, time, field, settings }: Inspection): Promise<string> {
  const mediaInspect = getLocalBackend()?.mediaInspect;
  if (!mediaInspect) throw new Error('MEDIA_INSPECTION_UNAVAILABLE');
  const isColors = field === 'colorSettings';
  // The settings travel under the name of their field. For colours a time of 2.5 becomes `times:
  // [2.5]`; for annotations it becomes `annotationAtSec: 2.5`, and 0 is not sent.
  const answer = await mediaInspect({
    ...{ projectId, assetId, maxDim: LARGEST_SIDE, [field]: settings },
    ...(isColors && { times: [time] }),
    ...(!isColors && time !== 0 && { annotationAtSec: time }),
  });
  const picture = listOf(objectOf(answer).contentItems)
    .map(objectOf)
    .find(({ type }) => type === 'inputImage');
  const url = textOf(picture?.imageUrl);
  if (!PICTURE.test(url)) throw new Error('MEDIA_INSPECTION_FRAME_INVALID');
  return url;
}
