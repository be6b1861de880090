// The tables of which callers get the same words as people who read Chinese.
import { AGENT_TURN_WORDS } from './agent-turns.ts';
import { DIALOGUE_WORK_MESSAGES } from './dialogue-work.ts';
import { DRAWING_RULE_MESSAGES } from './drawing-rules.ts';
import { EXIT_SAVING_MESSAGES } from './exit-saving.ts';
import { FILE_HISTORY_MESSAGES } from './file-histories.ts';
import { FILM_TOOL_MESSAGES } from './film-tools.ts';
import { INTEGRATION_WORDS } from './integration-api.ts';
import { MEDIA_EDIT_MESSAGES } from './media-edits.ts';
import { MEDIA_REQUEST_MESSAGES } from './media-requests.ts';
import type { MessageTable } from './message-table.ts';
import { MODEL_PICTURE_MESSAGES } from './model-pictures.ts';
import { MODEL_SETTING_MESSAGES } from './model-settings.ts';
import { MOTION_MESSAGES } from './motion.ts';
import { NIMBRA_MESSAGES } from './nimbra.ts';
import { PHONE_MESSAGES } from './phone.ts';
import { PICTURE_RESULT_MESSAGES } from './picture-results.ts';
import { PICTURE_SETTING_MESSAGES } from './picture-settings.ts';
import { SOUND_MAKING_MESSAGES } from './sound-making.ts';
import { STORYBOARD_MESSAGES } from './storyboards.ts';
import { SUBTITLE_TOOL_MESSAGES } from './subtitle-tools.ts';
import { WORKSPACE_ACCESS_WORDS } from './workspace-access.ts';

/**
 * Being in this list is what counts: a table that is imported above but not entered here is left
 * out. SOUND_MAKING_MESSAGES is in it, while the tables for projects, providers and settings are
 * not. The tables stay separate and are not merged, so a code found in two of them keeps both
 * entries, and whoever reads the list decides which one wins. The type keeps callers from adding
 * or removing tables, but it is checked only at compile time and freezes nothing.
 */
export const SHARED_WORDS: readonly MessageTable[] = [
  AGENT_TURN_WORDS,
  DIALOGUE_WORK_MESSAGES,
  DRAWING_RULE_MESSAGES,
  EXIT_SAVING_MESSAGES,
  FILE_HISTORY_MESSAGES,
  FILM_TOOL_MESSAGES,
  INTEGRATION_WORDS,
  MEDIA_EDIT_MESSAGES,
  STORYBOARD_MESSAGES,
  MEDIA_REQUEST_MESSAGES,
  MODEL_SETTING_MESSAGES,
  MODEL_PICTURE_MESSAGES,
  MOTION_MESSAGES,
  PHONE_MESSAGES,
  NIMBRA_MESSAGES,
  PICTURE_RESULT_MESSAGES,
  PICTURE_SETTING_MESSAGES,
  SOUND_MAKING_MESSAGES,
  SUBTITLE_TOOL_MESSAGES,
  WORKSPACE_ACCESS_WORDS,
];
