// What a person does to the script of a dialogue. Every edit answers a new draft, or the same one when there is nothing to do.
import {
  AUDIO_DIALOGUE_MAX_LINES,
  AUDIO_DIALOGUE_MAX_ROLES,
  type AudioDialogueDraft,
  type AudioDialogueLine,
  type AudioDialogueRole,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { Translate } from '../../i18n/translate.ts';

export const USUAL_PAUSE_MS = 300;

export const firstRole = (): AudioDialogueRole => ({ id: 'role-1', name: '角色一', voiceId: '' });

/** Names are the user's own, except the one that a role has from the start. */
export function shownRoleName(role: AudioDialogueRole | undefined, t: Translate): string {
  if (!role) return t('未分配角色');
  return (role.name === firstRole().name ? t(role.name) : role.name) || t('未命名角色');
}

export const newDialogueDraft = (modelId = ''): AudioDialogueDraft => ({
  modelId,
  roles: [firstRole()],
  lines: [],
});

export const newLine = (given: Partial<AudioDialogueLine> = {}): AudioDialogueLine => ({
  id: randomUUID(),
  roleId: '',
  text: '',
  direction: '',
  pauseMs: USUAL_PAUSE_MS,
  ...given,
});

export const newRole = (name: string): AudioDialogueRole => ({ id: randomUUID(), name, voiceId: '' });

export const changedLine = (
  draft: AudioDialogueDraft,
  lineId: string,
  change: (line: AudioDialogueLine) => AudioDialogueLine,
): AudioDialogueDraft => ({
  ...draft,
  lines: draft.lines.map((line) => (line.id === lineId ? change(line) : line)),
});

export const changedRole = (
  draft: AudioDialogueDraft,
  roleId: string,
  patch: Partial<AudioDialogueRole>,
): AudioDialogueDraft => ({
  ...draft,
  roles: draft.roles.map((role) => (role.id === roleId ? { ...role, ...patch } : role)),
});

export const canAddRole = ({ roles }: AudioDialogueDraft): boolean => roles.length < AUDIO_DIALOGUE_MAX_ROLES;
export const canAddLine = ({ lines }: AudioDialogueDraft): boolean => lines.length < AUDIO_DIALOGUE_MAX_LINES;

/** The line gets it at once. */
export function withRoleForLine(
  draft: AudioDialogueDraft,
  lineId: string,
  role: AudioDialogueRole,
): AudioDialogueDraft {
  if (!canAddRole(draft)) return draft;
  const added = { ...draft, roles: [...draft.roles, role] };
  return changedLine(added, lineId, (line) => ({ ...line, roleId: role.id }));
}
