/*
 * Gives components the preview picture of a medium under given settings, with its waiting state
 * and a message for the user. The first hook passes the subject to a preview object that lives as
 * long as the component and writes its changes into the state. The second one turns the settings
 * of a selection into a recipe and goes through the first, but holds back the picture until it is
 * up to date.
 */
import { useEffect, useMemo, useState } from 'react';
import type { JsonObject } from '../../config/contracts/json-values.ts';
import { normalizeImageProcessingSettings } from '../../config/contracts/media/image-processing/recipe.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { useTranslate } from '../i18n/language.tsx';
import {
  createInspectionPreviews,
  type InspectionSubject,
  NO_PREVIEW,
  previewSource,
} from './inspection-preview.ts';

export interface MediaInspectionPreview {
  /** A data address; empty while there is none. */
  url: string;
  pending: boolean;
  /** For the user, in the language of the page; empty when all is well. */
  error: string;
}

/** `label` names the preview in its messages, in Chinese. */
export function useMediaInspectionPreview(subject: InspectionSubject, label: string): MediaInspectionPreview {
  const t = useTranslate();
  const [state, setState] = useState(NO_PREVIEW);
  // Made once, on the first render. Each change holds only some of the fields, so it is laid over
  // the state before it.
  const [previews] = useState(() =>
    createInspectionPreviews(
      (request) => getLocalBackend().mediaInspect(request),
      (change) => setState((before) => ({ ...before, ...change })),
    ),
  );
  // Taken apart because callers may build a new subject on every render; the effect then runs only
  // when a value differs.
  const { projectId, assetId, time, settings, field } = subject;
  useEffect(
    () => previews.show({ projectId, assetId, time, settings, field }),
    [previews, projectId, assetId, time, settings, field],
  );
  const named = { label: t(label) };
  const failure = state.failed ? t('{label}预览暂不可用，原素材与设置已保留。', named) : '';
  // Right after a change of subject the state still holds the former picture. Comparing the
  // sources keeps it from showing under the new settings.
  return {
    url: state.source === previewSource(subject) ? state.url : '',
    pending: state.pending,
    error: settings ? failure : t('{label}参数无效，请检查当前设置。', named),
  };
}

export interface SelectionSubject extends Pick<InspectionSubject, 'projectId' | 'assetId' | 'time'> {
  settings: JsonObject;
  isEnabled: boolean;
}

/** Exactly the pixels that a repair would touch. */
export function useAnnotationSelectionPreview(subject: SelectionSubject): MediaInspectionPreview {
  const { projectId, assetId, time, settings, isEnabled } = subject;
  // Goes by the identity of `settings`: an object changed in place would keep its old recipe.
  const recipe = useMemo(() => (isEnabled ? selectionRecipe(settings) : ''), [isEnabled, settings]);
  const media = isEnabled ? { projectId, assetId } : {};
  const shown = { ...media, time, settings: recipe, field: 'annotationSettings' } as const;
  const { url, pending, error } = useMediaInspectionPreview(shown, '选区');
  const isCurrent = isEnabled && !pending && error === '';
  // A selection that is switched off has an empty recipe, which the first hook reports as invalid
  // settings, so that message is dropped here.
  return { url: isCurrent ? url : '', pending, error: isEnabled ? error : '' };
}

function selectionRecipe(settings: JsonObject): string {
  try {
    return JSON.stringify(normalizeImageProcessingSettings('image.annotation-selection-preview', settings));
  } catch {
    // Settings that can't be normalized become an empty recipe, and the user is told that they are
    // invalid.
    return '';
  }
}
