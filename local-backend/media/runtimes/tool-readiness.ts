// Whether a tool could begin on this machine: asked before somebody presses it, and answered as its run would fail.
import { join } from 'node:path';
import { type Failure, failure, failureOf, renamed, thrown } from '../../../config/contracts/failure.ts';
import { type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import { isFile } from '../../files/path-facts.ts';
import { avatarToolFolder } from '../../runtime/application-resources.ts';
import type { MediaRuntimes } from './media-runtimes.ts';
import type { GetModelIndex } from './speech/custom-models.ts';

export interface ToolQuestion {
  readonly actionId: string;
  /** As the run would get them. */
  readonly settings?: JsonObject | undefined;
}

/** Null for a tool that can begin, and for one that needs nothing of this machine. */
export interface ToolReadiness {
  readonly problem: Failure | null;
}

/**
 * Whoever erases subtitles gets one answer for both causes, an unconfigured removal and missing
 * models.
 */
const OF_SUBTITLES = {
  subtitle_removal_unconfigured: 'subtitle_removal_not_installed',
  subtitle_models_missing: 'subtitle_removal_not_installed',
};
/** The same models mend a part of the picture, and whoever marks one didn't ask about subtitles. */
const OF_REPAIRS = {
  subtitle_removal_unconfigured: 'film_repair_unconfigured',
  subtitle_models_missing: 'film_repair_unconfigured',
  subtitle_removal_tools_missing: 'film_repair_tools_missing',
};

export interface ToolReadinessSources {
  readonly runtimes: Required<MediaRuntimes>;
  readonly getModelIndex: GetModelIndex;
  readonly resourceRoot: string;
}

/**
 * Builds a table from action to check and hands out one method that looks an action up in it. Only
 * throwing or rejecting tells of a lack; whatever a check returns is dropped.
 */
export function createToolReadiness({ runtimes, getModelIndex, resourceRoot }: ToolReadinessSources) {
  const { subtitleTranscriber, audioTranscriber, audioStemSeparator } = runtimes;
  // Asks for the recogniser these settings would get. Without a language it asks for 'zh', while
  // an empty dialect or recogniser is left out of the request instead of being passed as empty
  // text.
  async function listens({ language, sourceDialect, recognizer }: JsonObject) {
    await audioTranscriber.resolveRuntime({
      language: textOf(language) || 'zh',
      ...(textOf(sourceDialect) && { sourceDialect: textOf(sourceDialect) }),
      ...(textOf(recognizer) && { recognizer: textOf(recognizer) }),
    });
  }
  // The model index is asked for at each check, not once when the checks are built.
  const separates = async () => audioStemSeparator.resolveRuntime(await getModelIndex());

  const checks: Readonly<Record<string, (settings: JsonObject) => unknown>> = {
    'image.avatar-workbench'() {
      if (!isFile(join(avatarToolFolder(resourceRoot), 'index.html'))) throw failure('avatar_tool_missing');
    },
    'audio.transcribe': listens,
    'audio.voice-isolate': separates,
    'video.subtitle-generate': (settings) =>
      textOf(settings.subtitleAssetId) ? undefined : listens(settings),
    async 'video.erase-subtitle'({ eraseMode, repairEngine }) {
      // Only the modes 'subtitle' and 'inpaint' need the removal runtime. The engine 'model'
      // leaves before it is asked, whatever the mode, and so does a mode such as 'track'.
      if (repairEngine === 'model' || (eraseMode !== 'subtitle' && eraseMode !== 'inpaint')) return;
      try {
        await subtitleTranscriber.resolveRemoval();
      } catch (error) {
        // One runtime serves both modes, so the mode picks the wording:
        // subtitle_removal_unconfigured becomes film_repair_unconfigured for 'inpaint' and
        // subtitle_removal_not_installed for 'subtitle'.
        throw thrown(renamed(error, eraseMode === 'inpaint' ? OF_REPAIRS : OF_SUBTITLES));
      }
    },
    'video.nimbra-upscale': ({ processingEngine }) =>
      processingEngine === 'node-model' ? undefined : runtimes.videoSuperResolver.resolveRuntime(),
    'video.track-composite': () => runtimes.videoTracker.resolveRuntime(),
  };

  return Object.freeze({
    async check({ actionId, settings = {} }: ToolQuestion): Promise<ToolReadiness> {
      try {
        // Object.hasOwn keeps an id such as 'toString' from finding a function that each object
        // inherits. The await stands inside the try, so a check that throws at once and one that
        // rejects later both end up as the problem.
        await (Object.hasOwn(checks, actionId) ? checks[actionId]!(settings) : undefined);
        return { problem: null };
      } catch (error) {
        return { problem: failureOf(error) };
      }
    },
  });
}
