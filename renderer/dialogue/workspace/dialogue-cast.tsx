/*
 * Shows a button for each role that has at least one line in the draft, with its face, name and
 * voice, and below them the problem that keeps the voice catalog from loading. All data comes from
 * the workspace object; a click only reports the role and the button.
 */
import { finding } from '../../../config/contracts/failure.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { VoiceProblem } from '../../nodes/audio/audio-composer.tsx';
import { roleColor } from '../draft/colors.ts';
import { shownRoleName } from '../draft/script-edits.ts';
import { RoleFace } from '../timeline/role-face.tsx';
import type { DialogueWorkspace } from './use-dialogue-workspace.ts';

export interface DialogueCastProps {
  work: DialogueWorkspace;
  /**
   * Reaches only the voice problem; the role buttons can still be opened while it is set.
   */
  disabled: boolean;
  onOpen: (roleId: string, anchor: HTMLElement) => void;
}

/** Who speaks in the dialogue, each with a voice. */
export function DialogueCast({ work, disabled, onOpen }: DialogueCastProps) {
  const { draft, catalog, roleVoices, voiceCatalog, models, target } = work;
  const t = useTranslate();
  // Roles without a line are left out below, yet the order stays that of draft.roles, not that of
  // the lines.
  const speaking = new Set(draft.lines.map(({ roleId }) => roleId));
  return (
    <div className="dialogue-cast">
      {draft.roles
        .filter(({ id }) => speaking.has(id))
        .map((role) => {
          // Without a voice the button is marked as lacking and asks for one instead of naming it.
          const voice = roleVoices.get(role.id);
          return (
            <button
              key={role.id}
              type="button"
              className="dialogue-cast-member"
              data-lacking={!voice || undefined}
              aria-haspopup="dialog"
              data-action-ui-id="dialogue.cast"
              onClick={({ currentTarget }) => onOpen(role.id, currentTarget)}
            >
              <RoleFace projectId={target.projectId} role={role} color={roleColor(draft, role.id)} />
              <span>
                <strong dir="auto">{shownRoleName(role, t)}</strong>
                <small>{voice ? t(voice.label) : t('选择音色')}</small>
              </span>
            </button>
          );
        })}
      {models.length > 0 && catalog.status === 'unavailable' && (
        <VoiceProblem
          problem={catalog.message || finding('dialogue_model_required')}
          voices={voiceCatalog}
          disabled={disabled}
        />
      )}
    </div>
  );
}
