/*
 * Lets someone say where the voice to be imitated comes from, and then pick or record it. The
 * chooser writes the new source to the node and calls onOpen with it; the card takes a source and
 * shows the matching panel, a picker for files or a recorder. Both write through onUpdate and set
 * the clone mode each time, so a node that gets a reference here also speaks by imitating it.
 */
import { Mic, Upload } from 'lucide-react';
import { type RefObject, useContext } from 'react';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { useExclusivePopover } from '../../ui/surfaces/exclusive-popover.ts';
import type { VoiceCatalogView } from '../../voices/voice-catalog-view.ts';
import {
  applyVoiceReferenceSource,
  switchVoiceReferenceSource,
  type VoiceReferenceSource,
  voiceReferenceSource,
} from '../../voices/voice-reference-source.ts';
import { selectedVoiceOption } from '../../voices/voice-selection.ts';
import { CompactCardContext } from '../composer/compact-card-scope.ts';
import { ToolPanel } from '../toolbar/tool-panel.tsx';
import { VoicePickerPanel } from './voice-picker-panel.tsx';
import { VoiceRecordingPanel } from './voice-recording-panel.tsx';

interface CloneProps {
  data: NodeData;
  catalog: VoiceCatalogView;
  disabled: boolean;
  onUpdate: (patch: Stored<NodeData>) => void;
}

export interface CloneSourceChooserProps extends CloneProps {
  compact?: boolean;
  onOpen: (source: VoiceReferenceSource) => void;
}

/**
 * Serves as the label of the source and as the title of the card, and is translated where it is
 * shown.
 */
const RECORD = '录制克隆声音';

/**
 * Speaks of a voice rather than a recording once the catalog has voice packs, because the picker
 * then holds more than recordings. A catalog without the field counts as having none.
 */
const fileLabel = ({ voicePacks = [] }: VoiceCatalogView): string =>
  voicePacks.length > 0 ? '选择参考声音' : '选择参考录音';

/** Where the voice comes from that the model is to imitate. */
export function CloneSourceChooser(props: CloneSourceChooserProps) {
  const { data, catalog, disabled, compact = false, onUpdate, onOpen } = props;
  const t = useTranslate();
  // Either the surrounding card or the caller can ask for the short form.
  const isCompact = useContext(CompactCardContext) || compact;
  const choose = (source: VoiceReferenceSource) => {
    // The mode comes last so that it wins over whatever the switch of source puts into the patch.
    // The node is updated before onOpen is called, and choosing the source that is already set
    // opens it again.
    onUpdate({ ...switchVoiceReferenceSource(data, source), voiceGenerationMode: 'clone' });
    onOpen(source);
  };
  const hasFile = Boolean(data.speakerVoicePath);
  // A file can be chosen with any catalog, a recording only where the catalog accepts reference
  // audio.
  const sources = [
    { value: 'file', label: fileLabel(catalog), icon: Upload, isOffered: true },
    { value: 'recording', label: RECORD, icon: Mic, isOffered: catalog.referenceAudio },
  ] as const;
  const offered = sources.filter(({ isOffered }) => isOffered);
  // The select works as a menu here: its value stays empty, so either source can be chosen again
  // and again. The disabled first entry merely tells whether a reference is already set.
  if (isCompact) {
    return (
      <SettingsSelect
        label="参考声音来源"
        value=""
        options={[
          { value: '', label: hasFile ? '已选参考声音' : '可选参考声音', disabled: true },
          ...offered.map(({ value, label }) => ({ value, label })),
        ]}
        disabled={disabled}
        actionUiId="canvas.audio-node.clone-source"
        onChange={(source) => choose(source as VoiceReferenceSource)}
      />
    );
  }
  const name = selectedVoiceOption(data, catalog, 'clone')?.label;
  // With neither a named voice nor a file, no button is shown as pressed. Otherwise the button of
  // the current source carries the voice's name, if it has one, and its own label moves to the
  // hover text.
  const current = name || hasFile ? voiceReferenceSource(data) : undefined;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's own fields
    <div
      className="clone-source"
      role="group"
      aria-label={t('参考声音')}
      data-action-ui-id="canvas.audio-node.clone-source"
    >
      <span className="composer-field-label">{t('参考声音')}</span>
      {offered.map(({ value, label, icon }) => (
        <Button
          key={value}
          size="s"
          icon={icon}
          disabled={disabled}
          aria-pressed={current === value}
          data-hover-label={current === value ? t(label) : undefined}
          actionId={`canvas.audio-node.clone-${value}`}
          onClick={() => choose(value)}
        >
          {(current === value && name) || t(label)}
        </Button>
      ))}
    </div>
  );
}

export interface CloneReferenceCardProps extends CloneProps {
  source: VoiceReferenceSource;
  anchorRef: RefObject<HTMLElement | null>;
  nodeId: string;
  /**
   * Needed by the recorder alone; the picker does without it.
   */
  projectId: string;
  onClose: () => void;
}

/** A small card in which the recording is chosen, or made. */
export function CloneReferenceCard(props: CloneReferenceCardProps) {
  const { source, anchorRef, nodeId, projectId, catalog, disabled, onUpdate, onClose } = props;
  const t = useTranslate();
  const title = source === 'file' ? fileLabel(catalog) : RECORD;
  useExclusivePopover('canvas-audio-clone-reference', true, onClose);
  // The panels see the node as if it had already been switched to this source, whatever the stored
  // data says. Nothing is written by this.
  const data = { ...props.data, ...switchVoiceReferenceSource(props.data, source) };
  // Builds on the stored data and not on the switched copy above, and gives the source along with
  // the chosen fields. Both panels report through it, so a picked file and a new recording reach
  // the node in the same way.
  const select = (fields: NodeData) =>
    onUpdate({ ...applyVoiceReferenceSource(props.data, source, fields), voiceGenerationMode: 'clone' });
  const common = { data, disabled, onUpdate: select };
  return (
    <ToolPanel
      anchor={anchorRef}
      title={title}
      label={`${t(title)}${t('卡片')}`}
      owner="audio"
      over={nodeId}
      closeLabel="关闭参考声音卡片"
      actionId="canvas.audio-node.clone-reference-card"
      onClose={onClose}
    >
      {source === 'file' ? (
        <VoicePickerPanel
          {...common}
          catalog={catalog}
          surface="content"
          selectionMode="clone"
          closeOnSelect
          showReferenceText={false}
          onClose={onClose}
        />
      ) : (
        <VoiceRecordingPanel {...common} projectId={projectId} onSelected={onClose} />
      )}
    </ToolPanel>
  );
}
