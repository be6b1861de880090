/*
 * Lets a user fill in a kind of node and saves it in the registry. The fields write into one
 * draft, made from the definition or from defaults, and nothing reaches the registry before the
 * form is submitted. Saving splits the extensions into a list and hands everything over; success
 * calls onDone, while an error is shown and leaves the form open. Meanwhile the ref isUnsaved
 * keeps its owner informed whether the draft differs from the definition.
 */
import { Plus, X } from 'lucide-react';
import { type FormEvent, type RefObject, useEffect, useState } from 'react';
import {
  type CustomNodeDataType,
  type CustomNodePreviewKind,
  customNodeContract,
} from '../../../config/canvas-model/kinds/custom-nodes.ts';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import type { CustomNodeDefinition } from '../../canvas-engine/custom-nodes/custom-node-definition.ts';
import { customNodeRegistry } from '../../canvas-engine/custom-nodes/custom-node-registry.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea, TextField } from '../../ui/controls/field.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { MenuButton } from '../../ui/surfaces/menu.tsx';
import { customNodeDraft, isUnsavedDraft } from './custom-node-draft.ts';
import '../../canvas-view/cards/connected-inputs.css';

const { textLimits, maxPorts, dataTypes, previewKinds } = customNodeContract;
/**
 * Being a full Record, this fails to compile if a data type has no label. The labels are keys for
 * t, not finished text.
 */
const TYPE_LABELS: Readonly<Record<CustomNodeDataType, string>> = {
  frame: '画面',
  video: '视频',
  camera: '机位',
  asset: '素材',
  script: '文本',
  audio: '音频',
  'depth-image': '深度图',
  'depth-video': '深度视频',
  normal: '法线图',
  mask: '遮罩',
  pose: '姿态',
  metadata: '元数据',
};
const PREVIEW_LABELS: Readonly<Record<CustomNodePreviewKind, string>> = {
  image: '图像',
  video: '视频',
  audio: '音频',
  text: '文本',
  json: 'JSON',
  depth: '深度图',
  model: '3D 模型',
  html: '网页',
  none: '不预览',
};

/** Declares a kind of node, or changes one. */
export function CustomNodeForm({
  definition,
  isUnsaved,
  onDone,
}: {
  /**
   * Undefined for a new kind; otherwise the one being changed, whose id is kept on saving.
   */
  definition: CustomNodeDefinition | undefined;
  /** Told for as long as the form is there. */
  isUnsaved: RefObject<boolean>;
  /**
   * Called after a successful save and by the cancel button alike, so it does not tell which of
   * them happened.
   */
  onDone: () => void;
}) {
  const t = useTranslate();
  // The draft is made on the first render only. Another definition passed later does not refill
  // the fields, though the comparison below would use it, so the form has to be mounted anew for
  // another definition.
  const [draft, setDraft] = useState(() => customNodeDraft(definition));
  // Without a dependency list this runs after each render, so the ref follows every keystroke
  // without making the owner render.
  useEffect(() => {
    isUnsaved.current = isUnsavedDraft(draft, definition);
    return () => {
      // Matters when the form goes away: a discarded draft must not go on counting as unsaved.
      // Between renders the effect sets the right value again at once.
      isUnsaved.current = false;
    };
  });
  // Typing does not clear it; it stays until another failure replaces it or the form closes.
  const [problem, setProblem] = useState<Failure | null>(null);
  // Takes the member first and returns its setter, so change('name') fits a field directly. It
  // builds on the previous draft, which lets two changes before the next render both count, and
  // the spread keeps the order of keys.
  const change =
    <Member extends keyof typeof draft>(member: Member) =>
    (value: (typeof draft)[Member]) =>
      setDraft((before) => ({ ...before, [member]: value }));

  const save = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page again.
    event.preventDefault();
    try {
      // Splits at spaces and at Western or Chinese commas: "glb, png，obj" becomes ['glb', 'png',
      // 'obj']. An empty field splits into one empty string, which the filter drops to leave an
      // empty list.
      const formats = draft.formats.split(/[\s,，、]+/).filter((format) => format !== '');
      customNodeRegistry.saveCustomNodeDefinition({
        ...draft,
        ...(definition && { id: definition.id }),
        // An old declaration may go on without any.
        formats: definition && formats.length === 0 ? undefined : formats,
      });
      // Skipped when the registry throws, so what was typed is still there to be corrected.
      onDone();
    } catch (error) {
      setProblem(failureOf(error));
    }
  };
  return (
    <form className="custom-node-form" onSubmit={save}>
      <TextField
        autoFocus
        label="名称"
        value={draft.name}
        maxLength={textLimits.name}
        onValueChange={change('name')}
      />
      <TextField
        label="功能说明"
        value={draft.description}
        maxLength={textLimits.description}
        onValueChange={change('description')}
      />
      <TextArea
        label="必须遵守的约束"
        rows={3}
        value={draft.instruction}
        maxLength={textLimits.instruction}
        onValueChange={change('instruction')}
      />
      <TextField
        label="文件扩展名"
        placeholder="glb, png"
        value={draft.formats}
        onValueChange={change('formats')}
      />
      <PortList label="输入端口" types={draft.inputTypes} onChange={change('inputTypes')} />
      <PortList label="输出端口" types={draft.outputTypes} onChange={change('outputTypes')} />
      <div className="custom-node-choice">
        <span className="ui-field-label">{t('预览方式')}</span>
        <SettingsSelect
          label="预览方式"
          value={draft.previewKind}
          options={previewKinds.map((value) => ({ value, label: PREVIEW_LABELS[value] }))}
          onChange={(value) => change('previewKind')(value as CustomNodePreviewKind)}
        />
      </div>
      {problem && (
        <p className="ui-error" role="alert">
          {t(problem)}
        </p>
      )}
      <footer>
        <Button onClick={onDone}>{t('取消')}</Button>
        <Button look="primary" type="submit" actionId="custom-node-types.save">
          {t('保存')}
        </Button>
      </footer>
    </form>
  );
}

interface PortListProps {
  label: string;
  /**
   * Belongs to the draft; the list keeps no state and shows a change only once it comes back
   * through here.
   */
  types: readonly CustomNodeDataType[];
  /**
   * Gets the whole new list rather than the port that was added or removed.
   */
  onChange: (types: CustomNodeDataType[]) => void;
}

/** In the order of the ports; a type may come more than once. */
function PortList({ label, types, onChange }: PortListProps) {
  // Removal goes by place, since a type would not say which port is meant: taking index 2 from
  // ['asset', 'video', 'asset'] leaves ['asset', 'video'].
  const t = useTranslate();
  return (
    <div className="custom-node-choice">
      <span className="ui-field-label">{t(label)}</span>
      <div className="custom-node-ports">
        {types.map((type, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a port is known by its place
          <span key={index} className="ui-chip">
            <span className="ui-chip-title">{t(TYPE_LABELS[type])}</span>
            <IconButton
              icon={X}
              label={`${t('删除')} ${t(TYPE_LABELS[type])}`}
              onClick={() => onChange(types.toSpliced(index, 1))}
            />
          </span>
        ))}
        <MenuButton
          label="添加端口"
          icon={Plus}
          iconOnly
          size="s"
          disabled={types.length >= maxPorts}
          entries={dataTypes.map((type) => ({
            id: type,
            label: TYPE_LABELS[type],
            // Adds at the end, even if the type is already there. Nothing here checks the length;
            // the disabled button above is what stops at maxPorts, for inputs and outputs
            // separately.
            onSelect: () => onChange([...types, type]),
          }))}
        />
      </div>
    </div>
  );
}
