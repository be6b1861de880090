// Plans the move of a storage folder. The host carries it out at the next start and keeps the old folder.
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { showToast } from '../../ui/notices/toasts.ts';
import type { SettingsController } from '../settings-controller.ts';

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
  complete?: string;
}

export interface StoragePlanOptions {
  line: 'storage' | 'assetCenter';
  field: 'projectStorageDirectory' | 'assetCenterDirectory';
  texts: MoveTexts;
  /** The journal of the last move, and the folder in use. */
  read(backend: LocalBackend): Promise<{ journal: JsonObject; activeRoot: string } | undefined>;
  schedule: 'scheduleStorageMigration' | 'scheduleAssetCenterMigration';
}

export type StoragePlan = ReturnType<typeof createStoragePlan>;

export function createStoragePlan(settings: SettingsController, options: StoragePlanOptions) {
  const { line, field, texts } = options;
  const { say, sayFailure, patchDraft } = settings;
  const target = () => settings.state.getState().draft[field] ?? '';
  /** Where the folder lies or will lie, as far as it was read. */
  let known: string | undefined;
  const isUnsaved = () => known !== undefined && target().trim() !== known;

  async function load(): Promise<void> {
    const backend = settings.backend();
    const before = target();
    try {
      const found = await options.read(backend);
      if (!found) return;
      const { journal, activeRoot } = found;
      const isPending = journal.status === 'pending';
      const place = isPending ? textOf(journal.target) : activeRoot;
      // What was typed stays.
      if (!isUnsaved() && target() === before) patchDraft({ [field]: place });
      known = place;
      if (isPending) say(line, texts.pending);
      if (journal.status === 'failed') {
        say(line, texts.failed, { reason: textOf(journal.error) || '未知错误' });
      }
      if (journal.status === 'complete' && texts.complete) say(line, texts.complete);
    } catch (error) {
      sayFailure(line, texts.unreadable, error);
    }
  }

  /** Answers whether the folder will move. */
  async function plan(): Promise<boolean> {
    const backend = settings.backend();
    const place = target().trim();
    const isOffered = backend.offers(options.schedule);
    if (!isOffered || !place) {
      say(line, isOffered ? texts.empty : texts.unsupported);
      return false;
    }
    say(line, texts.checking);
    try {
      const { files } = objectOf(await backend[options.schedule]({ target: place }));
      known = place;
      say(line, texts.planned, { files: Number(files) });
      return true;
    } catch (error) {
      sayFailure(line, texts.refused, error);
      return false;
    }
  }

  settings.lookAfter({
    isUnsaved,
    async save() {
      if (!isUnsaved()) return true;
      const isPlanned = await plan();
      // The dialog closes, so its own line would be read by nobody.
      if (isPlanned) showToast(texts.pending);
      else settings.show(line);
      return isPlanned;
    },
  });

  return Object.freeze({ line, field, texts, schedule: options.schedule, load, plan });
}
