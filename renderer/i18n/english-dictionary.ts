import { MEDIA_ACTIONS } from '../../config/contracts/media/media-actions.ts';
import { SHARED_WORDS } from '../../config/contracts/messages/shared-words.ts';
import { AGENT_ACTIONS_ENGLISH } from './english/agent-actions.ts';
import { AGENT_ANSWERS_ENGLISH } from './english/agent-answers.ts';
import { AGENT_CHAT_ENGLISH } from './english/agent-chat.ts';
import { AGENT_LEARNING_ENGLISH } from './english/agent-learning.ts';
import { CANVAS_ENGLISH } from './english/canvas.ts';
import { CAPABILITY_MARKET_ENGLISH } from './english/capability-market.ts';
import { CATALOG_PAGES_ENGLISH } from './english/catalog-pages.ts';
import { CHECKS_ENGLISH } from './english/checks.ts';
import { CLIP_EDITOR_ENGLISH } from './english/clip-editor.ts';
import { DIALOGUE_WORKSPACE_ENGLISH } from './english/dialogue-workspace.ts';
import { DIALOGUES_ENGLISH } from './english/dialogues.ts';
import { DOWNLOADS_ENGLISH } from './english/downloads.ts';
import { DRAWING_ENGLISH } from './english/drawing.ts';
import { FILES_ENGLISH } from './english/files.ts';
import { GENERATION_ENGLISH } from './english/generation.ts';
import { HOME_ENGLISH } from './english/home.ts';
import { IMAGE_TOOLS_ENGLISH } from './english/image-tools.ts';
import { LOCAL_MEDIA_ENGLISH } from './english/local-media.ts';
import { LOCAL_PROGRAMS_ENGLISH } from './english/local-programs.ts';
import { MEDIA_TOOLS_ENGLISH } from './english/media-tools.ts';
import { MOTION_ENGLISH } from './english/motion.ts';
import { MOTION_RUNTIME_ENGLISH } from './english/motion-runtime.ts';
import { NODES_ENGLISH } from './english/nodes.ts';
import { PHONE_ENGLISH } from './english/phone.ts';
import { PLUGINS_ENGLISH } from './english/plugins.ts';
import { PREVIEWS_ENGLISH } from './english/previews.ts';
import { REFERENCES_ENGLISH } from './english/references.ts';
import { SAVING_ENGLISH } from './english/saving.ts';
import { SETTINGS_ENGLISH } from './english/settings.ts';
import { SHELL_ENGLISH } from './english/shell.ts';
import { SOUND_LIBRARY_ENGLISH } from './english/sound-library.ts';
import { SOUNDS_ENGLISH } from './english/sounds.ts';
import { STAGE_ENGLISH } from './english/stage.ts';
import { STORY_ENGLISH } from './english/story.ts';
import { TRACKING_ENGLISH } from './english/tracking.ts';
import { UI_ENGLISH } from './english/ui.ts';
import { WEB_PAGES_ENGLISH } from './english/web-pages.ts';
import { WORKFLOWS_ENGLISH } from './english/workflows.ts';
import { WORKSPACE_ENGLISH } from './english/workspace.ts';

/**
 * English by the exact Chinese text. Each area of the page keeps its own file in `english/`; a text
 * without an entry is shown in Chinese.
 */
export const ENGLISH_DICTIONARY: ReadonlyMap<string, string> = new Map(
  [
    UI_ENGLISH,
    SETTINGS_ENGLISH,
    SHELL_ENGLISH,
    SOUNDS_ENGLISH,
    SOUND_LIBRARY_ENGLISH,
    DIALOGUES_ENGLISH,
    DIALOGUE_WORKSPACE_ENGLISH,
    WORKSPACE_ENGLISH,
    CATALOG_PAGES_ENGLISH,
    CAPABILITY_MARKET_ENGLISH,
    CANVAS_ENGLISH,
    GENERATION_ENGLISH,
    LOCAL_MEDIA_ENGLISH,
    LOCAL_PROGRAMS_ENGLISH,
    Object.fromEntries(MEDIA_ACTIONS.map(({ label, english }) => [label, english])),
    MEDIA_TOOLS_ENGLISH,
    IMAGE_TOOLS_ENGLISH,
    TRACKING_ENGLISH,
    NODES_ENGLISH,
    FILES_ENGLISH,
    PHONE_ENGLISH,
    PLUGINS_ENGLISH,
    STAGE_ENGLISH,
    PREVIEWS_ENGLISH,
    REFERENCES_ENGLISH,
    AGENT_CHAT_ENGLISH,
    HOME_ENGLISH,
    AGENT_ACTIONS_ENGLISH,
    AGENT_ANSWERS_ENGLISH,
    DRAWING_ENGLISH,
    DOWNLOADS_ENGLISH,
    SAVING_ENGLISH,
    CHECKS_ENGLISH,
    CLIP_EDITOR_ENGLISH,
    WEB_PAGES_ENGLISH,
    WORKFLOWS_ENGLISH,
    STORY_ENGLISH,
    AGENT_LEARNING_ENGLISH,
    MOTION_ENGLISH,
    MOTION_RUNTIME_ENGLISH,
    // Cards of older projects hold these as sentences.
    ...SHARED_WORDS.map((messages) => Object.fromEntries(Object.values(messages))),
  ].flatMap((area) => Object.entries(area)),
);
