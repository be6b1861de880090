// What else of a dialogue becomes a file of the project: single lines that a user wants to keep, and the faces of roles.
import { failure } from '../../../config/contracts/failure.ts';
import type { AudioDialogueLine } from '../../../config/contracts/media/dialogue-draft.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { DialogueTake, DialogueTarget } from '../draft/dialogue-take.ts';
import { mixDialogue } from '../mix/mix-dialogue.ts';
import { attachToDialogue, requireImport } from './attach-file.ts';
import { labelOfLine } from './stored-takes.ts';

const AVATAR_EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
};
export const AVATAR_TYPES = Object.keys(AVATAR_EXTENSIONS);
const LARGEST_AVATAR = 2 * 1024 ** 2;

const newId = (kind: string): string => `dialogue-${kind}_${randomUUID().replaceAll('-', '')}`;

/** As it is heard in the dialogue: cut, faded, and as loud. */
export async function saveDialogueTakeAsset(
  target: DialogueTarget,
  line: AudioDialogueLine,
  take: DialogueTake,
): Promise<void> {
  requireImport(target, '当前环境无法保存配音片段。');
  const { startMs: _, ...sound } = line;
  const { blob: content } = await mixDialogue([{ line: { ...sound, pauseMs: 0 }, take }]);
  const id = newId('take');
  await attachToDialogue(target, {
    id,
    content,
    extension: 'wav',
    kind: 'audio',
    label: labelOfLine(line),
  }).catch((error: unknown) => {
    throw failure('dialogue_line_not_saved', {}, { cause: error });
  });
}

/** Answers the id of the picture. */
export async function importDialogueAvatar(target: DialogueTarget, picture: File): Promise<string> {
  const extension = AVATAR_EXTENSIONS[picture.type];
  if (!extension || picture.size < 1 || picture.size > LARGEST_AVATAR) {
    throw failure('dialogue_portrait_unsuitable');
  }
  requireImport(target, '当前环境无法导入头像。');
  const placed = await attachToDialogue(target, {
    id: newId('avatar'),
    content: picture,
    extension,
    kind: 'image',
    label: picture.name,
    forceCopy: true,
  });
  if (!placed) throw failure('dialogue_portrait_not_saved');
  return placed.assetId;
}
