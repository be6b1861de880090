/*
 * Lists the voices that suit the current model and turns a chosen one into a patch for the node.
 * Voices come from the model's catalog and from the user's library; a library voice may first need
 * its spoken text recognised, which takes time. Because the model can change or the panel can
 * close meanwhile, each such wait remembers a token and drops its result if the token has been
 * replaced. Voice files can be added to the library by button or by drop, and a model that allows
 * it also takes a typed voice ID.
 */
import { Check, FolderPlus, RotateCw, Search } from 'lucide-react';
import { type DragEvent, useEffect, useMemo, useRef, useState } from 'react';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import type { VoiceFileEntry, VoiceLibraryEntry } from '../../../config/contracts/media/voice-library.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { useVoiceLibrary } from '../../voices/library/use-voice-library.ts';
import {
  ensureVerifiedVoiceReference,
  isPreparingVoice,
  needsPreparation,
  prepareVoiceReference,
  updateVoiceLibrary,
  voiceFiles,
  voicePreparationFailure,
} from '../../voices/library/voice-library.ts';
import type { VoiceCatalogView } from '../../voices/voice-catalog-view.ts';
import { type VoiceOption, voiceOptions } from '../../voices/voice-options.ts';
import { trainedVoiceProblem } from '../../voices/voice-problems.ts';
import { selectedVoiceOption, voiceOptionCompatible } from '../../voices/voice-selection.ts';
import './voice-picker.css';

export interface VoicePickerPanelProps {
  data: NodeData;
  catalog: VoiceCatalogView;
  disabled: boolean;
  onUpdate: (patch: NodeData) => void;
  onClose: () => void;
  /** Does something with the chosen voice at once. */
  onApply?: (patch: NodeData) => Promise<void>;
  /** "content" stands within a card of its own. */
  surface?: 'popover' | 'content';
  /** Only voices for this way of speaking. */
  selectionMode?: 'native' | 'clone';
  /**
   * Part of the memo key for the offered list: a function made anew on each render has the list
   * worked out again each time.
   */
  optionFilter?: (option: VoiceOption) => boolean;
  closeOnSelect?: boolean;
  /**
   * Only an explicit false hides the text.
   */
  showReferenceText?: boolean;
}

/** With fewer one sees them all. */
const SEARCHED_FROM = 9;

export function VoicePickerPanel(props: VoicePickerPanelProps) {
  const { data, catalog, disabled, selectionMode, optionFilter = () => true, onClose } = props;
  const t = useTranslate();
  const { entries } = useVoiceLibrary();
  const [search, setSearch] = useState('');
  const [busyId, setBusyId] = useState<string | null>(null);
  const [told, setTold] = useState<{ said: Said; values?: { count: number }; isError: boolean } | null>(null);
  // Holds a bare object that serves as a token. Only its identity matters, and a new {} is never
  // equal to an old one.
  const context = useRef({});
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was begun for another model is dropped
  useEffect(() => {
    // The finally of an abandoned preparation no longer clears the busy mark, since its token is
    // old, so it has to be cleared here.
    context.current = {};
    setBusyId(null);
  }, [catalog.modelId]);
  useEffect(
    () => () => {
      // After unmounting, a finished preparation must neither set state nor patch the node.
      context.current = {};
    },
    [],
  );

  const offered = useMemo(
    () =>
      voiceOptions(catalog, entries).filter(
        (option) => voiceOptionCompatible(option, catalog, selectionMode) && optionFilter(option),
      ),
    [catalog, entries, selectionMode, optionFilter],
  );
  // Rows are marked by identity (option === selected), so the same offered list is handed in here
  // that the rows are drawn from.
  const selected = selectedVoiceOption(data, catalog, selectionMode, optionFilter, offered);
  const wanted = search.trim().toLowerCase();
  // An empty search shows everything, because every string includes the empty one.
  const shown = offered.filter((option) => wordsOf(option).includes(wanted));
  const fail = (error: unknown) => setTold({ said: failureOf(error), isError: true });

  // Prepares the voice if the model needs its text, then hands over the patch. A voice without a
  // library entry, or for a model that needs no text, skips the wait and is applied at once.
  const select = async (option: VoiceOption) => {
    const own = context.current;
    let entry = entries.find(({ id }) => id === option.id);
    const mustPrepare = entry && catalog.referenceTextRequired && needsPreparation(entry);
    if (entry && mustPrepare) {
      // A second click does nothing while a preparation runs, whether it was begun here or
      // elsewhere.
      if (busyId || isPreparingVoice(entry)) return;
      setBusyId(entry.id);
      setTold(null);
      try {
        entry = await preparedVoice(entry);
      } catch (error) {
        // An error without a message would tell the user nothing, so a general one takes its
        // place. The finally below still runs after this return.
        if (context.current === own) fail(textOf((error as Error)?.message) ? error : new Error(UNHEARD));
        return;
      } finally {
        if (context.current === own) setBusyId(null);
      }
      // Success can come too late as well: text prepared for the former model must not be put on
      // the node.
      if (context.current !== own) return;
    }
    // A voice from a file is known by its path, so its ID is emptied; '/voices/ann.wav' gives
    // speakerVoice '' and that path. The text is read from the entry after preparation, and
    // undefined keys are set so that nothing of the previous voice remains.
    const patch = {
      speakerVoice: option.filePath ? '' : option.id,
      speakerVoicePath: entry?.filePath ?? option.filePath,
      speakerVoiceText: entry?.referenceText || undefined,
    };
    // Not awaited: with closeOnSelect the panel closes right away, while the work goes on.
    if (props.onApply) void props.onApply(patch).catch(fail);
    else props.onUpdate(patch);
    if (props.closeOnSelect) onClose();
  };
  const add = async (paths?: readonly string[]) => {
    setTold(null);
    try {
      const problemOf = ({ filePath }: VoiceFileEntry) =>
        trainedVoiceProblem(filePath, catalog, selectionMode !== undefined);
      // Files are judged one by one, so a bad one doesn't keep out the good ones.
      const given = await voiceFiles(paths);
      const files = given.filter((file) => !problemOf(file));
      if (files.length > 0) {
        await updateVoiceLibrary({ action: 'upsert', entries: files });
        setTold({ said: '已添加 {count} 个音色', values: { count: files.length }, isError: false });
      }
      // Only the first problem is told, and it replaces the message of success: of three files
      // with one refused, two are added and the refusal is shown.
      const problem = given.map(problemOf).find((said) => said !== undefined);
      if (problem) setTold({ said: problem, isError: true });
    } catch (error) {
      setTold({
        said: { code: 'voice_files_not_added', values: { reason: failureOf(error) } },
        isError: true,
      });
    }
  };
  const canAdd = getLocalBackend().offers('selectVoiceFiles');
  const drop = async (event: DragEvent) => {
    const { offers, resolveSelectedFilePath: pathOf } = getLocalBackend();
    // Copied at once, because the browser empties the transfer data when the event is over, and
    // the paths are only known after a wait.
    const files = [...event.dataTransfer.files];
    if (!offers('resolveSelectedFilePath') || disabled || files.length === 0) return;
    // Must come before the first await; later it would no longer keep the browser from opening the
    // file itself. When the drop can't be used, the early return above leaves the event to others.
    event.preventDefault();
    event.stopPropagation();
    // Files for which no path was found are left out.
    await add((await Promise.all(files.map(pathOf))).filter(Boolean));
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the button below does the same
    <div
      className="voice-picker"
      data-surface={props.surface}
      onDragOver={(event) => canAdd && event.preventDefault()}
      onDrop={(event) => void drop(event)}
    >
      {offered.length >= SEARCHED_FROM && (
        <label className="voice-search">
          <Icon icon={Search} size="menu" />
          <input
            type="search"
            placeholder={t('搜索音色')}
            aria-label={t('搜索音色')}
            value={search}
            onChange={({ target }) => setSearch(target.value)}
          />
        </label>
      )}
      {catalog.allowManual && <ManualVoice data={data} disabled={disabled} onChange={props.onUpdate} />}
      <div className="voice-options" role="listbox" aria-label={t('音色')}>
        {[...Map.groupBy(shown, ({ group }) => group)].map(([group, options]) => (
          // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's own fields
          <div key={group} role="group" aria-label={t(group)}>
            <p className="voice-group">{t(group)}</p>
            {options.map((option) => (
              <VoiceRow
                key={`${option.id}:${option.filePath ?? ''}`}
                option={option}
                entry={entries.find(({ id }) => id === option.id)}
                needsText={catalog.referenceTextRequired === true}
                isSelected={option === selected}
                isBusy={busyId === option.id}
                disabled={disabled}
                onSelect={() => void select(option)}
              />
            ))}
          </div>
        ))}
        {shown.length === 0 && <p className="voice-none">{t(emptyText(catalog, offered.length > 0))}</p>}
      </div>
      {props.showReferenceText !== false && data.speakerVoiceText && (
        <p className="voice-text">“{data.speakerVoiceText}”</p>
      )}
      {told && (
        <p className="voice-told" role={told.isError ? 'alert' : 'status'}>
          {t(told.said, told.values)}
        </p>
      )}
      {canAdd && (
        <Button
          size="s"
          look="quiet"
          icon={FolderPlus}
          disabled={disabled}
          actionId="canvas.audio-node.add-voices"
          onClick={() => void add()}
        >
          {t('添加音色文件')}
        </Button>
      )}
    </div>
  );
}

/** A voice that only its account knows. */
function ManualVoice({ data, disabled, onChange }: ManualVoiceProps) {
  // With a voice from a file the field is empty, so leaving it untouched compares '' with '' and
  // keeps that file.
  const stored = data.speakerVoicePath ? '' : (data.speakerVoice ?? '');
  const [draft, setDraft] = useState(stored);
  // Follows a voice chosen elsewhere, such as in the list, and discards an unfinished draft.
  useEffect(() => setDraft(stored), [stored]);
  const commit = () => {
    const speakerVoice = draft.trim();
    // Enter and blur both commit. Once the parent has stored the value, the blur after Enter
    // changes nothing.
    if (speakerVoice === stored) return;
    // Path and text belong to the former voice and would otherwise stay beside the new ID.
    onChange({ speakerVoice, speakerVoicePath: undefined, speakerVoiceText: undefined });
  };
  return (
    <TextField
      label="Voice ID"
      value={draft}
      maxLength={120}
      disabled={disabled}
      actionId="canvas.audio-node.voice-id"
      onValueChange={setDraft}
      onBlur={commit}
      onEnter={commit}
    />
  );
}

interface ManualVoiceProps {
  data: NodeData;
  disabled: boolean;
  onChange: (patch: NodeData) => void;
}

const UNHEARD = '无法识别参考文本。';

/**
 * Missing fields join as empty strings. Since the fields form one text, a search may run from the
 * label into the group: "ann local" finds Ann in the group Local.
 */
const wordsOf = ({ label, group, language, accent, gender, age, detail }: VoiceOption): string =>
  [label, group, language, accent, gender, age, detail].join(' ').toLowerCase();

function emptyText({ status, message }: VoiceCatalogView, hasOthers: boolean): string {
  // Voices exist but none match, so the search is the cause and the catalog's own message would
  // mislead.
  if (hasOthers) return '没有匹配的音色';
  if (status === 'loading') return message || '正在读取当前模型的音色目录…';
  return message || '还没有可用的音色';
}

/** What failed before is tried again: the user has asked for it. */
async function preparedVoice(entry: VoiceLibraryEntry): Promise<VoiceLibraryEntry> {
  // A remembered failure goes straight to a new preparation; any other entry takes the usual way
  // by its ID.
  if (voicePreparationFailure(entry)) return prepareVoiceReference(getLocalBackend(), entry);
  return ensureVerifiedVoiceReference(entry.id);
}

interface VoiceRowProps {
  option: VoiceOption;
  /**
   * Undefined for voices that are not in the user's library; these neither wait nor show a
   * problem.
   */
  entry: VoiceLibraryEntry | undefined;
  needsText: boolean;
  isSelected: boolean;
  isBusy: boolean;
  disabled: boolean;
  onSelect: () => void;
}

function VoiceRow({ option, entry, needsText, isSelected, isBusy, disabled, onSelect }: VoiceRowProps) {
  const t = useTranslate();
  // Also true for a preparation begun outside this panel, which busyId knows nothing about.
  const isWaiting = isBusy || (entry !== undefined && isPreparingVoice(entry));
  // A failed recognition matters only to a model that needs the text. For others the row looks
  // ordinary and can be chosen as usual.
  const problem = needsText && entry && voicePreparationFailure(entry);
  return (
    <button
      type="button"
      className="voice-option"
      role="option"
      aria-selected={isSelected}
      aria-busy={isWaiting || undefined}
      disabled={disabled}
      data-action-ui-id="canvas.audio-node.voice"
      onClick={onSelect}
    >
      <span>
        <strong>{option.label}</strong>
        <small>
          {isWaiting ? t('正在识别录音内容…') : problem ? t(failedText(problem)) : detailOf(option, t)}
        </small>
      </span>
      {isWaiting ? (
        <Spinner />
      ) : problem ? (
        <Icon icon={RotateCw} size="menu" />
      ) : (
        isSelected && <Icon icon={Check} size="menu" />
      )}
    </button>
  );
}

/**
 * Puts a stored message into the form that the translator takes, as with a failure just caught.
 */
const failedText = (problem: string): Failure => failureOf(new Error(problem));

/** What is not known is not said. */
function detailOf(option: VoiceOption, t: ReturnType<typeof useTranslate>): string {
  const { language, accent, gender, age, detail } = option;
  const known = [language, accent, gender, age].filter(
    (text) => text && !['其他', '通用', '未标注'].includes(text),
  );
  // The detail is added after the filter, so only an empty one is left out.
  return [...known, detail].flatMap((text) => (text ? [t(text)] : [])).join(' · ');
}
