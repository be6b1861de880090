/*
 * Lets a line have reference recordings of its own instead of the voice of its role. The boxes
 * show the line's own choice or, while it has none, the role's voice if that is a recording.
 * `toggle` builds the next list from what is shown, and `write` reports it as a patch of the line.
 */
import type { AudioDialogueLine } from '../../../config/contracts/media/dialogue-draft.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import type { VoiceCatalogView } from '../../voices/voice-catalog-view.ts';
import type { DialogueVoiceOption } from '../draft/dialogue-take.ts';

export interface ReferenceVoicesProps {
  line: AudioDialogueLine;
  /** Of the role of the line. */
  roleVoice: DialogueVoiceOption | undefined;
  voices: readonly DialogueVoiceOption[];
  catalog: VoiceCatalogView;
  disabled: boolean;
  onChange: (patch: Partial<AudioDialogueLine>) => void;
}

/** A recording that the model imitates; the other voices are its own. */
const isReferenceVoice = ({ id }: DialogueVoiceOption): boolean =>
  id === 'connected' || id.startsWith('library:');

/** The voices of one line, in place of that of its role. */
export function ReferenceVoices(props: ReferenceVoicesProps) {
  const { line, roleVoice, voices, catalog, disabled, onChange } = props;
  const t = useTranslate();
  const references = voices.filter(isReferenceVoice);
  if (references.length === 0) return null;
  const { referenceVoiceIds: own } = line;
  // The role's voice counts as ticked although the line holds nothing. With a maximum of 3,
  // ticking `library:b` while the role speaks with `library:a` puts both on the line.
  const chosen = own ?? (roleVoice && isReferenceVoice(roleVoice) ? [roleVoice.id] : []);
  const most = catalog.referenceAudioMaximum ?? 1;
  // An empty list becomes undefined: `??` above would keep `[]` as a choice of nothing and not
  // reach the role's voice.
  const write = (ids: readonly string[]) => onChange({ referenceVoiceIds: ids.length > 0 ? ids : undefined });
  const toggle = (id: string, isOn: boolean) => {
    // With a maximum of 1 a tick replaces the choice, so the other boxes stay open; above that, a
    // full list locks the unticked ones.
    if (isOn) write(most === 1 ? [id] : [...chosen, id]);
    else write(chosen.filter((each) => each !== id));
  };
  return (
    <fieldset className="dialogue-references" disabled={disabled}>
      <legend>{t('本片段参考音色')}</legend>
      {references.map(({ id, label }) => {
        const isOn = chosen.includes(id);
        // The last ticked box can't be unticked, as an empty list would silently bring back the
        // role's voice.
        const isLast = isOn && chosen.length === 1;
        return (
          <label key={id}>
            <input
              type="checkbox"
              checked={isOn}
              disabled={isLast || (!isOn && most > 1 && chosen.length >= most)}
              onChange={() => toggle(id, !isOn)}
            />
            <span>{t(label)}</span>
          </label>
        );
      })}
      <Button size="s" disabled={disabled || !own} onClick={() => write([])}>
        {t('使用角色默认音色')}
      </Button>
    </fieldset>
  );
}
