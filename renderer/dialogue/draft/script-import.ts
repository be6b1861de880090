// Makes roles and lines of a written script. Whoever stands before a colon speaks, as the brackets behind the name say.
import { hasShotMarks, linesWithoutShotMarks } from '../../../config/canvas-model/story/shot-marks.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { equalJson } from '../../../config/contracts/json-values.ts';
import {
  AUDIO_DIALOGUE_MAX_LINES,
  AUDIO_DIALOGUE_MAX_MONITOR_TEXT,
  AUDIO_DIALOGUE_MAX_ROLES,
  type AudioDialogueDraft,
  type AudioDialogueLine,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { firstRole, newLine, newRole } from './script-edits.ts';
import { TEXT_TOO_LONG } from './script-file.ts';

const SPEAKER = /^([^:：（(]{1,32})(?:[（(]([^:：（()）]{0,300})[)）]\s*)?[:：]\s*(\S.*)$/s;

const DIRECTION = /^[（(【[][^（(【[)）\]】]*[)）\]】][.。]?$/;

const isBlankLine = ({ text, direction, audioAssetId }: AudioDialogueLine): boolean =>
  text.trim() === '' && direction.trim() === '' && audioAssetId === undefined;

/** Blank lines make room for the new ones, except those to keep. */
export function importDialogueScriptText(
  draft: AudioDialogueDraft,
  script: string,
  keptLineIds: ReadonlySet<string>,
): AudioDialogueDraft {
  const text = script.replace(/^\uFEFF/, '');
  const written = spokenLines(
    linesWithoutShotMarks(text)
      .map((line) => line.trim())
      .filter(Boolean),
    hasShotMarks(text),
  );
  if (written.length === 0) return draft;
  const roles = [...draft.roles];
  const lines = draft.lines.filter((line) => keptLineIds.has(line.id) || !isBlankLine(line));
  for (const text of written) {
    const [, speaker, direction = '', speech] = SPEAKER.exec(text) ?? [];
    const name = speaker?.trim();
    let role = name ? roles.find((each) => each.name === name) : undefined;
    if (name && !role) {
      role = newRole(name);
      roles.push(role);
    }
    lines.push(
      newLine({ roleId: role?.id ?? '', text: (speech ?? text).trim(), direction: direction.trim() }),
    );
  }
  return requireRoom({ ...draft, roles, lines });
}

/** Where somebody speaks, brackets around a whole line say what happens, and so does all else that stands in a shot. */
function spokenLines(lines: string[], isOfShots: boolean): string[] {
  if (!lines.some((line) => SPEAKER.test(line))) return lines;
  return lines.filter((line) => SPEAKER.test(line) || !(isOfShots || DIRECTION.test(line)));
}

/** The role that a new dialogue begins with makes room for those of its first script. */
export function importScript(
  draft: AudioDialogueDraft,
  script: string,
  lines: readonly AudioDialogueLine[] = draft.lines,
): AudioDialogueDraft {
  const roles = hasOwnRoles(draft) ? draft.roles : [];
  const imported = importDialogueScriptText({ ...draft, roles, lines }, script, new Set());
  return imported.roles.length > 0 ? imported : { ...imported, roles: draft.roles };
}

function hasOwnRoles({ roles: [first, ...others], lines }: AudioDialogueDraft): boolean {
  return (
    others.length > 0 || !equalJson(first, firstRole()) || lines.some(({ roleId }) => roleId === first?.id)
  );
}

/** A draft beyond these bounds could not be saved, and neither could anything after it. */
export function requireRoom(draft: AudioDialogueDraft): AudioDialogueDraft {
  const { roles, lines, monitorText = '' } = draft;
  if (roles.length > AUDIO_DIALOGUE_MAX_ROLES || lines.length > AUDIO_DIALOGUE_MAX_LINES) {
    throw failure('dialogue_script_too_large');
  }
  const texts = [monitorText, ...lines.map(({ text }) => text)];
  if (texts.some((text) => text.length > AUDIO_DIALOGUE_MAX_MONITOR_TEXT)) throw new Error(TEXT_TOO_LONG);
  return draft;
}
