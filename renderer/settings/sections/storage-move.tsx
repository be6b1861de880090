/*
 * Shows one storage folder and plans its move to another. On first showing, the journal of the
 * last move decides which folder goes into the settings draft and which message appears. Typing or
 * picking a folder changes the draft alone; the schedule button sends it to the host. Messages go
 * through say and sayFailure under the given line, where SettingsFeedback shows them.
 */
import { useEffect, useState } from 'react';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { SettingsFeedback, useSettings, useSettingsDraft } from '../dialog/settings-context.tsx';
import { SettingsRow } from '../widgets.tsx';

interface MoveTexts {
  label: string;
  description: string;
  unsupported: string;
  empty: string;
  checking: string;
  planned: string;
  refused: string;
  pending: string;
  failed: string;
  unreadable: string;
  /**
   * A caller that leaves this out gets no message for a completed move.
   */
  complete?: string;
}

export interface StorageMoveProps {
  line: 'storage' | 'assetCenter';
  field: 'projectStorageDirectory' | 'assetCenterDirectory';
  texts: MoveTexts;
  /** The journal of the last move, and the folder in use. */
  read(): Promise<{ journal: Record<string, unknown>; activeRoot: string } | undefined>;
  /**
   * Undefined where the move isn't supported; plan then says so instead of calling it.
   */
  schedule: ((request: { target: string }) => Promise<unknown>) | undefined;
}

/** Plans the move of a storage folder. The host carries it out at the next start and keeps the old folder. */
export function StorageMove({ line, field, texts, read, schedule }: StorageMoveProps) {
  const t = useTranslate();
  const { patchDraft, say, sayFailure, backend } = useSettings();
  const target = useSettingsDraft()[field] ?? '';
  const [isChecking, setChecking] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once for each showing
  useEffect(() => {
    // Must not run again when read changes: AssetSection passes a new function at each render and
    // sets state within it, so following it would read without end and overwrite what is typed.
    read().then(
      (found) => {
        if (!found) return;
        const { journal, activeRoot } = found;
        const isPending = journal.status === 'pending';
        // A planned move shows its target, otherwise the folder in use. With /a in use and a move
        // to /b, the field shows /b while pending and /a after a failure.
        patchDraft({ [field]: isPending ? textOf(journal.target) : activeRoot });
        if (isPending) say(line, texts.pending);
        if (journal.status === 'failed')
          say(line, texts.failed, { reason: textOf(journal.error) || '未知错误' });
        if (journal.status === 'complete' && texts.complete) say(line, texts.complete);
      },
      (error) => sayFailure(line, texts.unreadable, error),
    );
  }, []);

  async function plan(): Promise<void> {
    // Both refusals come before the busy state is set, so they need no cleanup.
    if (!schedule) return say(line, texts.unsupported);
    if (!target.trim()) return say(line, texts.empty);
    setChecking(true);
    say(line, texts.checking);
    try {
      // The host gets the trimmed folder, while the draft keeps what was typed.
      const { files } = objectOf(await schedule({ target: target.trim() }));
      say(line, texts.planned, { files: Number(files) });
    } catch (error) {
      sayFailure(line, texts.refused, error);
    } finally {
      setChecking(false);
    }
  }

  // Without a backend or its folder picker the button isn't shown, and the folder is typed.
  const choose = backend()?.selectModelDirectory;
  return (
    <>
      <SettingsRow label={texts.label} description={texts.description}>
        <TextField
          label={texts.label}
          hideLabel
          value={target}
          actionId={`settings.${line}.target`}
          onValueChange={(value) => patchDraft({ [field]: value })}
        />
        {choose && (
          <Button
            actionId={`settings.${line}.choose`}
            onClick={() =>
              void choose().then((folder) => typeof folder === 'string' && patchDraft({ [field]: folder }))
            }
          >
            {t('选择文件夹')}
          </Button>
        )}
        <Button busy={isChecking} actionId={`settings.${line}.schedule`} onClick={() => void plan()}>
          {t('安排迁移')}
        </Button>
      </SettingsRow>
      <SettingsFeedback line={line} />
    </>
  );
}
