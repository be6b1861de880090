// Makes roles and lines of a written script. Whoever stands before a colon speaks.
import {
  AUDIO_DIALOGUE_MAX_LINES,
  AUDIO_DIALOGUE_MAX_ROLES,
  type AudioDialogueDraft,
  type AudioDialogueLine,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { newLine, newRole } from './script-edits.ts';

const SPEAKER = /^([^:：]{1,32})[:：]\s*(\S.*)$/s;

const isBlankLine = ({ text, direction, audioAssetId }: AudioDialogueLine): boolean =>
  text.trim() === '' && direction.trim() === '' && audioAssetId === undefined;

/** Blank lines make room for the new ones, except those to keep. */
export function importDialogueScriptText(
  draft: AudioDialogueDraft,
  script: string,
  keptLineIds: ReadonlySet<string>,
): AudioDialogueDraft {
  const written = script
    .replace(/^\uFEFF/, '')
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);
  if (written.length === 0) return draft;
  const roles = [...draft.roles];
  const lines = draft.lines.filter((line) => keptLineIds.has(line.id) || !isBlankLine(line));
  for (const text of written) {
    const [, speaker, speech] = SPEAKER.exec(text) ?? [];
    const name = speaker?.trim();
    let role = name ? roles.find((each) => each.name === name) : undefined;
    if (name && !role) {
      role = newRole(name);
      roles.push(role);
    }
    lines.push(newLine({ roleId: role?.id ?? '', text: (speech ?? text).trim() }));
  }
  if (roles.length > AUDIO_DIALOGUE_MAX_ROLES || lines.length > AUDIO_DIALOGUE_MAX_LINES) {
    throw new Error('角色或台词数量超出范围。');
  }
  return { ...draft, roles, lines };
}
