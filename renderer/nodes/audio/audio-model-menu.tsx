/*
 * Draws the model menu of an audio node, grouped by mode, with a model listed once under each mode
 * it has. The modes of a model come from the first source that knows them: the current catalog,
 * the cached one, what useProbedModes has learned, then its own declaration. Choosing a row builds
 * a patch with chosenModePatch, hands it to onUpdate or onModelChange, and closes the menu.
 * Probing runs meanwhile, and its answers can move models between groups while the menu is open.
 */
import { useContext, useEffect, useMemo, useState } from 'react';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { DownloadControl } from '../../downloads/download-control.tsx';
import { useTranslate } from '../../i18n/language.tsx';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { declaredAudioModes } from '../../media-generation/voices/audio-models.ts';
import { knownVoiceCatalog, loadAudioVoiceCatalog } from '../../model-routes/catalog/voice-catalogs.ts';
import { MenuRow } from '../../ui/surfaces/menu-row.tsx';
import type { VoiceCatalogView } from '../../voices/voice-catalog-view.ts';
import { audioVoiceModes } from '../../voices/voice-selection.ts';
import { CompactCardContext } from '../composer/compact-card-scope.ts';
import { waysToMoreModels } from '../composer/ways-to-models.ts';
import { chosenModePatch } from './chosen-voice-mode.ts';

/**
 * Only id and label are required; the fallback option in AudioModelMenu has nothing else.
 */
export type AudioModelOption = Pick<
  GenerationModelOption,
  | 'id'
  | 'label'
  | 'detail'
  | 'missingBytes'
  | 'lacksComfy'
  | 'product'
  | 'workflowApi'
  | 'audioGenerationModes'
> & { readonly runtimeAuthority?: string };

export interface AudioModelMenuProps {
  data: NodeData;
  modelId: string;
  modelOptions: readonly AudioModelOption[];
  mode: string;
  /** Of the current model. */
  catalog: VoiceCatalogView;
  disabled: boolean;
  /** With what is to be written in the same step. */
  onModelChange: (modelId: string, patch: Stored<NodeData>) => void;
  onUpdate: (patch: Stored<NodeData>) => void;
  onClose: () => void;
}

/**
 * The order here is the order in the menu. A group with a text under none keeps its heading when
 * it is empty and can offer a download; the others vanish.
 */
const GROUPS = [
  { mode: 'native', label: 'TTS', none: '尚无原生生成模型', offer: 'tool:speech' },
  { mode: 'clone', label: '音色克隆', none: '尚无已声明支持克隆的模型', offer: 'tool:voice-imitation' },
  { mode: 'music', label: '音乐', none: undefined, offer: undefined },
  { mode: 'audio', label: '音频生成', none: undefined, offer: undefined },
] as const;
/**
 * Bounds one run of probing. Of 300 models still to be asked, the last 44 would not be asked in
 * that run and go by what they declare.
 */
const MAX_PROBES = 256;

/** The models by what they make: a voice of their own, an imitated one, music, or other sounds. */
export function AudioModelMenu(props: AudioModelMenuProps) {
  const { data, modelId, mode, catalog, disabled, onModelChange, onUpdate, onClose } = props;
  const t = useTranslate();
  const isCompact = useContext(CompactCardContext);
  // Without a list the current model still stands as the only option, labelled with its id.
  const options = useMemo(
    () => (props.modelOptions.length > 0 ? props.modelOptions : [{ id: modelId, label: modelId }]),
    [props.modelOptions, modelId],
  );
  const { learned, isProbing } = useProbedModes(options, modelId, catalog);
  /** Nothing while nobody has asked the model. */
  const foundModesOf = ({ id }: AudioModelOption): readonly string[] | undefined => {
    // For the current model the catalog passed in comes first, but only once it is known. While it
    // is still loading, the cache and the learned modes are tried like those of another model.
    if (id === modelId && isKnown(catalog)) return audioVoiceModes(catalog);
    const cached = knownVoiceCatalog(getLocalBackend(), id);
    return cached && isKnown(cached) ? audioVoiceModes(cached) : learned.get(id);
  };
  // An empty list that was found is an answer too: with ?? it is kept, and the model appears in no
  // group. Only undefined falls back to the declaration.
  const modesOf = (option: AudioModelOption) => foundModesOf(option) ?? declaredAudioModes(option);
  const choose = (option: AudioModelOption, groupMode: string) => {
    // Models with a product are left out of probing, so their declared modes count as known. For
    // another model modes stays undefined until it has been asked, which tells chosenModePatch
    // that the answer is still open.
    const { id, product } = option;
    // Its answer may have come since the menu was drawn.
    const modes = product ? modesOf(option) : foundModesOf(option);
    const patch = chosenModePatch(data, { id, mode: groupMode, modes }, { id: modelId, mode });
    // The same model under another group is only a change of mode. Another model goes out together
    // with its patch, so that model and mode are written in one step.
    if (id === modelId) onUpdate(patch);
    else onModelChange(id, patch);
    onClose();
  };
  return (
    <div
      className="node-tools-menu"
      role="menu"
      aria-label={t('音频模型')}
      data-action-ui-id="canvas.audio-node.model-menu"
    >
      {GROUPS.map(({ mode: groupMode, label, none, offer }) => {
        // A model that lacks Comfy is left out of the full-size menu unless it is the current one;
        // where it is listed, its row is disabled. Keeping the current one lets the menu still
        // show what is selected.
        const offered = options
          .filter((option) => modesOf(option).includes(groupMode))
          .filter(({ id, lacksComfy }) => !lacksComfy || isCompact || id === modelId);
        // A group that has a text stays even when empty, but the text waits until probing is over,
        // since an answer may yet fill the group.
        if (offered.length === 0 && !none) return null;
        return (
          // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's own fields
          <div key={groupMode} role="group" aria-label={t(label)}>
            <p className="node-tools-heading">{t(label)}</p>
            {offered.map((option) => (
              <MenuRow
                key={option.id}
                label={option.label}
                detail={option.detail}
                checked={option.id === modelId && mode === groupMode}
                disabled={disabled || option.lacksComfy}
                actionId="canvas.composer.model"
                onClick={() => choose(option, groupMode)}
              />
            ))}
            {offered.length === 0 && !isProbing && (
              <div className="audio-models-none">
                <p>{t(none!)}</p>
                {offer && <DownloadControl id={offer} disabled={disabled} />}
              </div>
            )}
          </div>
        );
      })}
      {isProbing && <p role="status">{t('正在读取模型的音频能力…')}</p>}
      {!isCompact && (
        <>
          <hr className="ui-menu-line" />
          {waysToMoreModels('audio', props.modelOptions).map(({ id, onSelect, ...row }) => (
            <MenuRow
              {...row}
              key={id}
              onClick={() => {
                onClose();
                onSelect();
              }}
            />
          ))}
        </>
      )}
    </div>
  );
}

/**
 * A voice-change catalog counts as known whatever its status; for other tasks the modes are read
 * only when it is ready.
 */
const isKnown = ({ task, status }: VoiceCatalogView): boolean =>
  task === 'voice-change' || status === 'ready';

/** Asks those models that declare nothing, one after the other, while the menu is open. */
function useProbedModes(
  options: readonly AudioModelOption[],
  modelId: string,
  catalog: VoiceCatalogView,
): { learned: ReadonlyMap<string, readonly string[]>; isProbing: boolean } {
  const [learned, setLearned] = useState<ReadonlyMap<string, readonly string[]>>(new Map());
  const [isProbing, setProbing] = useState(false);
  // Joined into a string because effects compare dependencies by identity: a new array with the
  // same ids in the same order gives the same text, and probing isn't started again.
  const offered = options.map(({ id }) => id).join('\n');
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked anew only when another model has come
  useEffect(() => {
    const backend = getLocalBackend();
    // Left out are models with a product, the current one if its catalog is known, and those
    // already cached. Of the rest, a native runtime is asked even when it declares modes, another
    // model only when it declares none.
    const unknown = options.filter(
      (option) =>
        !option.product &&
        !(option.id === modelId && isKnown(catalog)) &&
        !knownVoiceCatalog(backend, option.id) &&
        (option.runtimeAuthority === 'native' || !option.audioGenerationModes),
    );
    if (unknown.length === 0) return undefined;
    let isOpen = true;
    const probe = async () => {
      for (const option of unknown.slice(0, MAX_PROBES)) {
        // One request at a time, and a failed one yields undefined, so the loop goes on and that
        // model falls back to its declaration.
        const found = await loadAudioVoiceCatalog(backend, option.id).catch(() => undefined);
        // The request under way isn't cancelled, only its answer is dropped. A run that was left
        // behind thus neither writes modes nor clears isProbing while a newer run is at work.
        if (!isOpen) return;
        const modes = found && isKnown(found) ? audioVoiceModes(found) : declaredAudioModes(option);
        // Each answer goes into a new Map built from the latest one, since React would skip the
        // render if the same Map were changed in place. Rows can so appear one model at a time.
        setLearned((known) => new Map(known).set(option.id, modes));
      }
      setProbing(false);
    };
    setProbing(true);
    void probe();
    return () => {
      // Runs when the menu unmounts or the list of ids changes, and ends the loop after its
      // current wait.
      isOpen = false;
    };
  }, [offered]);
  return { learned, isProbing };
}
