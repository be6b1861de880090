/*
 * Turns the local generation models into landing cards. The catalog is narrowed to options of
 * local origin, and each becomes a card whose action depends on whether the model is ready: a
 * ready one is chosen as media route and begins a prompt, an incomplete one opens the settings.
 */
import { useMemo } from 'react';
import { BEGINNINGS, shownTitle } from '../../agent/intent/own-words.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useGenerationModelCatalog } from '../../model-routes/catalog/use-model-catalog.ts';
import { catalogModelOptions } from '../../model-routes/generation-model-options.ts';
import { mediaRouteFromOption } from '../../model-routes/media-routes.ts';
import { chooseMediaRoute } from '../../settings/chosen-media-routes.ts';
import { openSettings } from '../../ui/text/said-text.tsx';
import type { LandingCard } from './landing-card.tsx';

/**
 * A category not listed here is called by the general word '媒体' on its card.
 */
const MAKES: Readonly<Record<string, string>> = { image: '图像', video: '视频', audio: '音频' };

/** What this machine can make media with. One whose files are missing leads to where they are fetched. */
export function useModelCards(begin: (prompt: string) => void): {
  cards: readonly LandingCard[];
  isAway: boolean;
} {
  const t = useTranslate();
  const catalog = useGenerationModelCatalog();
  const options = useMemo(
    () => catalogModelOptions(catalog).filter(({ origin }) => origin === 'local'),
    [catalog],
  );
  const cards = options.map((option): LandingCard => {
    const { id, label, detail, category, missingBytes, lacksComfy } = option;
    // Compared with undefined and not by truth, so a missingBytes of 0 counts as missing too.
    const isMissing = missingBytes !== undefined || lacksComfy;
    const title = t(label);
    return {
      id,
      title,
      ...(detail && { description: t(detail) }),
      detail: t(MAKES[category] ?? '媒体'),
      actionLabel: isMissing ? '查看' : '使用',
      onActivate() {
        // The lack of Comfy goes first: when files are missing as well, its settings open and not
        // those of the models.
        if (isMissing) return openSettings(lacksComfy ? 'comfyui' : 'generationModels');
        // Where that fails, its name still stands in the words.
        chooseMediaRoute(category, mediaRouteFromOption(option)).catch(() => {});
        // Runs without waiting for the route to be stored, so the prompt appears at once.
        begin(t(BEGINNINGS.model, { title: shownTitle(title) }));
      },
    };
  });
  // Tells an unavailable local service from one that merely has no models; both can leave the
  // cards empty.
  return { cards, isAway: catalog.localStatus === 'unavailable' };
}
