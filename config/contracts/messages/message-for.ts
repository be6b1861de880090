// The one place where a failure becomes a sentence. Each subject has a table of its own beside this file.
import { wordsOfRefusal } from '../cloud-media/provider-words.ts';
import { type Failure, failureOf, filledText, finding } from '../failure.ts';
import { shownText } from '../values/shown-text.ts';
import { AGENT_COMPOSER_MESSAGES } from './agent-composer.ts';
import { AGENT_LEARNING_MESSAGES } from './agent-learning.ts';
import { AGENT_TURN_MESSAGES, STOPPED_REQUEST_MESSAGES } from './agent-turns.ts';
import { ASSET_RECOVERY_MESSAGES } from './asset-recovery.ts';
import { ASSET_MESSAGES } from './assets.ts';
import { BROWSER_IMPORT_MESSAGES } from './browser-import.ts';
import { CANVAS_CHANGE_MESSAGES } from './canvas-changes.ts';
import { CANVAS_CHECK_MESSAGES } from './canvas-checks.ts';
import { CANVAS_SAVING_MESSAGES } from './canvas-saving.ts';
import { CARD_MESSAGES } from './cards.ts';
import { CATALOG_PAGE_MESSAGES } from './catalog-pages.ts';
import { CLIP_EXPORT_MESSAGES } from './clip-export.ts';
import { CLIP_MESSAGES } from './clips.ts';
import { COMFY_MESSAGES } from './comfy.ts';
import { COMFY_RUN_MESSAGES } from './comfy-runs.ts';
import { DESKTOP_MEDIA_MESSAGES } from './desktop-media.ts';
import { DIALOGUE_MESSAGES } from './dialogues.ts';
import { DOWNLOAD_MESSAGES } from './downloads.ts';
import { DRAWING_MESSAGES } from './drawings.ts';
import { sentenceByEnding } from './endings.ts';
import { FILE_MESSAGES } from './files.ts';
import { GENERATION_MESSAGES } from './generation.ts';
import { LOCAL_EDIT_MESSAGES } from './local-edits.ts';
import { LOCAL_MEDIA_MESSAGES } from './local-media.ts';
import { MEDIA_MESSAGES } from './media.ts';
import type { Language, MessageTable, Sentence } from './message-table.ts';
import { MODEL_PACKAGE_MESSAGES } from './model-packages.ts';
import { MODEL_MESSAGES } from './models.ts';
import { PICTURE_TOOL_MESSAGES } from './picture-tools.ts';
import { PLUGIN_MESSAGES } from './plugins.ts';
import { PROJECT_FILE_MESSAGES } from './project-files.ts';
import { PROJECT_MESSAGES } from './projects.ts';
import { PROVIDER_MESSAGES } from './providers.ts';
import { SETTINGS_MESSAGES } from './settings.ts';
import { SHARED_WORDS } from './shared-words.ts';
import { STORY_MESSAGES } from './story.ts';
import { SYSTEM_MESSAGES } from './system.ts';
import { TEXT_MESSAGES } from './texts.ts';
import { UPDATE_MESSAGES } from './updates.ts';
import { VOICE_PROGRAM_MESSAGES } from './voice-programs.ts';
import { VOICE_MESSAGES } from './voices.ts';
import { WINDOW_SAVING_MESSAGES } from './window-saving.ts';

/** A code stands in one of them only. */
export const MESSAGE_TABLES: readonly MessageTable[] = [
  ...SHARED_WORDS,
  AGENT_COMPOSER_MESSAGES,
  AGENT_LEARNING_MESSAGES,
  AGENT_TURN_MESSAGES,
  STOPPED_REQUEST_MESSAGES,
  ASSET_MESSAGES,
  ASSET_RECOVERY_MESSAGES,
  BROWSER_IMPORT_MESSAGES,
  CANVAS_CHANGE_MESSAGES,
  STORY_MESSAGES,
  CANVAS_CHECK_MESSAGES,
  CANVAS_SAVING_MESSAGES,
  CARD_MESSAGES,
  CATALOG_PAGE_MESSAGES,
  CLIP_EXPORT_MESSAGES,
  COMFY_MESSAGES,
  COMFY_RUN_MESSAGES,
  DIALOGUE_MESSAGES,
  DESKTOP_MEDIA_MESSAGES,
  CLIP_MESSAGES,
  DOWNLOAD_MESSAGES,
  DRAWING_MESSAGES,
  FILE_MESSAGES,
  GENERATION_MESSAGES,
  LOCAL_EDIT_MESSAGES,
  LOCAL_MEDIA_MESSAGES,
  MEDIA_MESSAGES,
  MODEL_MESSAGES,
  MODEL_PACKAGE_MESSAGES,
  PICTURE_TOOL_MESSAGES,
  PLUGIN_MESSAGES,
  PROJECT_FILE_MESSAGES,
  PROJECT_MESSAGES,
  PROVIDER_MESSAGES,
  SETTINGS_MESSAGES,
  SYSTEM_MESSAGES,
  TEXT_MESSAGES,
  UPDATE_MESSAGES,
  VOICE_MESSAGES,
  VOICE_PROGRAM_MESSAGES,
  WINDOW_SAVING_MESSAGES,
];

/**
 * Built once, when the module loads. Should two tables hold the same code, the later one in
 * MESSAGE_TABLES would win.
 */
const SENTENCES: ReadonlyMap<string, Sentence> = new Map(MESSAGE_TABLES.flatMap(Object.entries));
/**
 * Says nothing of its own, so that only the sentence of the inner failure is read.
 */
const REASON: Sentence = ['{reason}', '{reason}'];
const OTHERWISE: Sentence = ['操作未能完成，请重试。', 'That did not work. Try again.'];
/** A code in a text; the name of a file is none. */
const CODE_WORD = /\b(?:[A-Z][A-Z0-9_]{4,}|[a-z]+(?:_[a-z0-9]+)+\b(?!\.))/;

/** What a person reads of anything that was thrown or answered. Codes never reach the screen. */
export function messageFor(given: unknown, language: Language, otherwise?: Sentence): string {
  const told = failureOf(given);
  // When the service gave words of its own, they take over: the failure becomes
  // media_provider_refused with the words as its value, and the first code is not looked up any
  // more.
  const said = wordsOfRefusal(told);
  const failed = said ? finding('media_provider_refused', { said }) : told;
  const sentence = sentenceFor(failed);
  // Without a sentence, the failure's own text comes first, if it holds no code. Then follow the
  // caller's `otherwise`, a sentence by the ending of the code, and the general one. `||` matters
  // here, as an empty text has to fall through. A code that has a sentence ignores `otherwise`.
  if (!sentence) {
    return (
      shownText(ownWords(failed)) ||
      inLanguage(otherwise ?? sentenceByEnding(failed.code) ?? OTHERWISE, language)
    );
  }
  // A reason inside is told by messageFor too, in the same language but without `otherwise`. So
  // canvas_write_failed_because with the reason project_not_found ends in “The reason: The project
  // is gone.”
  const text = filledText(inLanguage(sentence, language), failed.values, (reason) =>
    messageFor(reason, language),
  );
  return shownText(text);
}

/** Whether there is more to say than that it failed. */
export const hasMessage = (failed: Failure): boolean => sentenceFor(failed) !== undefined;

/** The sentence of a code that needs no values to say all; nothing for any other. */
export function plainMessage(code: string, language: Language): string | undefined {
  // Empty values keep sentenceFor from following a reason. Testing the English text for a place is
  // enough, because both languages must have the same places.
  const sentence = sentenceFor({ code, values: {} });
  return sentence && !sentence[1].includes('{') ? inLanguage(sentence, language) : undefined;
}

/**
 * Calls itself through hasMessage, and so follows reasons within reasons. A failure whose reason
 * is an object gets a sentence in every case, even when its own code is unknown.
 */
function sentenceFor({ code, values }: Failure): Sentence | undefined {
  const sentence = SENTENCES.get(code) ?? SENTENCES.get(code.toLowerCase());
  const { reason } = values;
  // A sentence with a place for the reason stays, as does one whose failure has no reason object.
  // Otherwise the outer sentence is kept only if the reason has none:
  // MODEL_PRODUCT_PREPARATION_REQUIRED with the reason clip_model_required reads just as the
  // latter.
  if (typeof reason !== 'object' || sentence?.[1].includes('{reason}')) return sentence;
  // Callers know some faults by one code. Which it is, the reason says.
  return sentence && !hasMessage(failureOf(reason)) ? sentence : REASON;
}

/** Services outside answer finished sentences, and older projects hold some. */
function ownWords({ values }: Failure): string {
  const text = typeof values.text === 'string' ? values.text.trim() : '';
  // One code makes the whole text unfit; it is not cut out. `my_clip.mp4` passes, because the dot
  // after `my_clip` rules the match out, and the word boundary before that check stops a shorter
  // match such as `my_cli`.
  return CODE_WORD.test(text) ? '' : text;
}

const inLanguage = ([zh, en]: Sentence, language: Language): string => (language === 'en' ? en : zh);
