/*
 * Holds the drafts of the asset centre's dialogs and the one dialog that shows them. A draft is
 * made by formFor, kept by the caller and passed in as the form; each edit hands a whole new draft
 * back through onChange. Nothing is saved here: confirming passes the draft to onCommit, or to
 * onReplace when it should take the place of a namesake. The one piece of state kept here is the
 * picture of a cover being cropped, which is cut anew whenever the file or its frame changes.
 */
import { useEffect, useRef, useState } from 'react';
import { listOf, textOf } from '../../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { Button } from '../../../ui/controls/button.tsx';
import { TextArea, TextField } from '../../../ui/controls/field.tsx';
import { CanvasParameterSlider } from '../../../ui/controls/parameter-slider.tsx';
import { SettingsSelect } from '../../../ui/controls/select.tsx';
import type { PageAction } from '../page-action.ts';
import { PageDialog } from '../page-dialog.tsx';
import type { TargetProject } from './asset-center-operations.ts';
import { type AssetFolder, isSubject, labelOf, SUBJECT_CLASSES, subjectFileFault } from './asset-views.ts';
import { cropImageToAspect } from './crop-image.ts';

/** What a dialog of the asset centre asks for. */
export type AssetFormKind =
  'folder' | 'delete' | 'info' | 'prompt' | 'subject' | 'append' | 'copy' | 'move' | 'same-name' | 'crop';

/**
 * One flat shape serves all kinds, so a draft also carries fields that its dialog does not show.
 * The texts are always strings, which keeps the inputs controlled from the start.
 */
export interface AssetForm {
  kind: AssetFormKind;
  asset?: ProjectAsset;
  folder?: AssetFolder;
  file?: File;
  name: string;
  description: string;
  /**
   * The text as typed, with commas between the tags; it is not split while the dialog is open.
   */
  tags: string;
  prompt: string;
  classification: string;
  /** A project or a subject. */
  target: string;
  /** Where the frame of a new cover lies, and how large it is. */
  x: number;
  y: number;
  size: number;
}

/**
 * Fills a draft from the asset, if there is one, and lets the given fields win because they are
 * spread last. An asset tagged a and b yields "a, b", but a tags value among the given fields
 * replaces that. A key given as undefined overrides too, so leave out what should keep its
 * default. The classification of a saved asset is no subject class, so the first class stands in
 * for it.
 */
export function formFor(kind: AssetFormKind, given: Partial<AssetForm> = {}): AssetForm {
  const { asset } = given;
  return {
    kind,
    name: asset ? labelOf(asset) : '',
    description: textOf(asset?.description),
    tags: listOf(asset?.tags).map(textOf).join(', '),
    prompt: textOf(asset?.prompt),
    classification: (asset && isSubject(asset) && textOf(asset.classification)) || SUBJECT_CLASSES[0].value,
    target: '',
    x: 50,
    y: 50,
    size: 100,
    ...given,
  };
}

/**
 * Typed as a full record over the kinds, so a new kind does not compile until it has a title and a
 * confirm text.
 */
const TEXTS: Readonly<Record<AssetFormKind, { title: string; confirm: string }>> = {
  folder: { title: '素材文件夹', confirm: '保存' },
  delete: { title: '删除素材', confirm: '删除' },
  info: { title: '编辑素材信息', confirm: '保存' },
  prompt: { title: '编辑主体提示词', confirm: '保存' },
  subject: { title: '新建主体', confirm: '创建' },
  append: { title: '添加主体附件', confirm: '添加' },
  copy: { title: '复制到其他项目', confirm: '复制' },
  move: { title: '移动到其他项目', confirm: '移动' },
  'same-name': { title: '已有同名主体', confirm: '导入为副本' },
  crop: { title: '裁切封面', confirm: '保存' },
};

export interface AssetFormDialogProps {
  /**
   * Null means closed; the dialog stays mounted and only its fields go away.
   */
  form: AssetForm | null;
  action: PageAction;
  targetProjects: readonly TargetProject[];
  subjects: readonly ProjectAsset[];
  /** How many are to be deleted. */
  chosenCount: number;
  onChange(form: AssetForm): void;
  onCommit(form: AssetForm): void;
  /** Takes the file in place of the one that has its name. */
  onReplace(form: AssetForm): void;
  onClose(): void;
}

export function AssetFormDialog(props: AssetFormDialogProps) {
  const { form, action, onCommit, onReplace, onClose } = props;
  const t = useTranslate();
  // While closed there is no kind, so the texts of info fill in just to have something to read.
  const { title, confirm } = TEXTS[form?.kind ?? 'info'];
  // Decides whether the confirm button can be used. Info and subject need a name with more than
  // blanks in it, so "  " trims to nothing and is refused; a subject needs its file as well. Copy
  // and move wait for a target project.
  const isReady =
    form !== null &&
    (form.kind === 'info' || form.kind === 'subject'
      ? form.name.trim() !== '' && (form.kind === 'info' || form.file !== undefined)
      : form.kind === 'copy' || form.kind === 'move'
        ? form.target !== ''
        : true);
  return (
    <PageDialog
      open={form !== null}
      title={title}
      size={form?.kind === 'crop' ? 'm' : 's'}
      action={action}
      confirmLabel={confirm}
      isReady={isReady}
      danger={form?.kind === 'delete'}
      actionId="asset-center.dialog"
      choices={
        form?.kind === 'same-name' && (
          <Button disabled={action.busy !== ''} onClick={() => onReplace(form)}>
            {t('替换已有主体')}
          </Button>
        )
      }
      onConfirm={() => form && onCommit(form)}
      onClose={onClose}
    >
      {form && <AssetFormFields {...props} form={form} />}
    </PageDialog>
  );
}

/**
 * Picks the fields by kind. Delete, same-name, crop, copy and move each return a body of their
 * own; the kinds left over share the form at the end, where every field names the kinds it belongs
 * to. A new kind that matches none of these conditions would show an empty form.
 */
function AssetFormFields(props: AssetFormDialogProps & { form: AssetForm }) {
  const { form, action, targetProjects, subjects, chosenCount, onChange, onCommit } = props;
  const t = useTranslate();
  const { kind } = form;
  // Merges into the draft of this render. Two calls in one handler would both start from the same
  // draft and the second would undo the first, so fields that change together must go into one
  // call.
  const set = (change: Partial<AssetForm>) => onChange({ ...form, ...change });
  if (kind === 'delete') {
    return (
      <p>
        {t('删除已选择的 {count} 项？已选择的本地文件和文件夹将从项目资产中删除，可在废纸篓中找到。', {
          count: chosenCount,
        })}
      </p>
    );
  }
  if (kind === 'same-name') {
    // A same-name draft must be opened with its asset: labelOf takes the asset apart and would
    // throw on undefined.
    return <p>{t('项目中已有名为“{label}”的主体。', { label: labelOf(form.asset!) })}</p>;
  }
  if (kind === 'crop') return <CropFields form={form} set={set} />;
  // Without other projects a sentence replaces the select, so an empty target stays empty and the
  // confirm button stays off.
  if (kind === 'copy' || kind === 'move') {
    return targetProjects.length === 0 ? (
      <p>{t('还没有其他项目。先新建一个项目，再复制过去。')}</p>
    ) : (
      <SettingsSelect
        label="目标项目"
        value={form.target}
        options={targetProjects.map(({ projectId, label }) => ({ value: projectId, label }))}
        actionUiId="asset-center.target"
        onChange={(target) => set({ target })}
      />
    );
  }
  const choosesFile = kind === 'subject' || kind === 'append';
  return (
    <div className="catalog-form">
      {choosesFile && <SubjectFile form={form} action={action} set={set} />}
      {kind === 'append' && (
        <SettingsSelect
          label="目标主体"
          value={form.target}
          options={[
            { value: '', label: '请选择' },
            ...subjects.map((subject) => ({ value: subject.assetId, label: labelOf(subject) })),
          ]}
          onChange={(target) => set({ target })}
        />
      )}
      {(kind === 'folder' || kind === 'info' || kind === 'subject') && (
        <TextField
          label="名称"
          value={form.name}
          maxLength={kind === 'folder' ? 80 : 160}
          actionId="asset-center.name"
          data-initial-focus=""
          onEnter={() => onCommit(form)}
          onValueChange={(name) => set({ name })}
        />
      )}
      {(kind === 'info' || kind === 'subject') && (
        <>
          <TextArea
            label="描述"
            rows={2}
            value={form.description}
            maxLength={4000}
            onValueChange={(description) => set({ description })}
          />
          <TextField
            label="标签"
            hint="用逗号分开"
            value={form.tags}
            onValueChange={(tags) => set({ tags })}
          />
        </>
      )}
      {kind === 'prompt' && (
        <TextArea
          label="提示词"
          rows={5}
          value={form.prompt}
          maxLength={8000}
          actionId="asset-center.prompt"
          onValueChange={(prompt) => set({ prompt })}
        />
      )}
      {(kind === 'prompt' || kind === 'subject') && (
        <SettingsSelect
          label="分类"
          value={form.classification}
          options={SUBJECT_CLASSES}
          onChange={(classification) => set({ classification })}
        />
      )}
    </div>
  );
}

type SetForm = (change: Partial<AssetForm>) => void;

/**
 * The native file input is hidden and opened by the button through its ref. The chosen file lives
 * in the draft, not in the input, so the name shown and the remove button follow form.file.
 */
function SubjectFile({ form, action, set }: { form: AssetForm; action: PageAction; set: SetForm }) {
  const t = useTranslate();
  const input = useRef<HTMLInputElement>(null);
  const choose = (files: FileList | null) => {
    // Just the first file counts. A null list and an empty one both end up as no file, which
    // clears the one in the draft.
    const [file] = files ?? [];
    if (!file) {
      set({ file: undefined });
      return;
    }
    // A file already in the draft blocks the next one until it is removed, and is itself left
    // untouched. The type and size of the new file are checked only when there is none yet.
    const fault = form.file ? 'subject_file_second' : subjectFileFault(file);
    if (fault) {
      action.fail({ code: fault, values: {} });
      // Browsers fire no change event when the same file is picked twice in a row. Emptying the
      // input lets a refused file be picked again and answered again.
      if (input.current) input.current.value = '';
      return;
    }
    // Takes away the message of an earlier refusal, now that a file has passed.
    action.fail(null);
    // File and name go in one change, since a second call would drop the first. A name already
    // typed is kept; with an empty one, "hero.png" becomes the name, ending included.
    set({ file, name: form.name || file.name });
  };
  return (
    <div className="catalog-tools">
      <input
        ref={input}
        type="file"
        hidden
        data-testid="subject-file"
        onChange={(event) => choose(event.target.files)}
      />
      <Button onClick={() => input.current?.click()}>{t('选择文件')}</Button>
      {form.file && (
        <>
          <span dir="auto">{form.file.name}</span>
          <Button size="s" look="quiet" onClick={() => set({ file: undefined })}>
            {t('移除')}
          </Button>
        </>
      )}
    </div>
  );
}

/**
 * The preview cuts to this shape, so a saved cover matches what was seen only if it is cut with
 * the same value.
 */
export const COVER_ASPECT = '1:1';

/**
 * The sliders write to the draft, the changed draft runs the effect, and the effect puts a new cut
 * into the preview. Until the first cut is done there are only sliders.
 */
function CropFields({ form, set }: { form: AssetForm; set: SetForm }) {
  const t = useTranslate();
  const [preview, setPreview] = useState('');
  const { file, x, y, size } = form;
  // Cuts again for each new file or frame. Cuts may finish out of order, so each run has its own
  // flag and url, and a run that is over can no longer touch the preview. When a cut fails, the
  // picture before it stays.
  useEffect(() => {
    if (!file) return undefined;
    let url = '';
    let isOver = false;
    void cropImageToAspect(file, COVER_ASPECT, { x, y, size })
      .then((cut) => {
        // Checked before the object URL is made: a late cut would otherwise replace a newer
        // preview and leave a URL that nobody revokes.
        if (isOver) return;
        url = URL.createObjectURL(cut);
        setPreview(url);
      })
      .catch(() => {});
    return () => {
      // Set at once, while the revoking waits a second. The timer reads url when it fires; if no
      // cut arrived it is still empty, and revoking that does nothing.
      isOver = true;
      // The next one takes its place first.
      setTimeout(() => URL.revokeObjectURL(url), 1000);
    };
  }, [file, x, y, size]);
  return (
    <div className="asset-center-crop">
      {preview && <img src={preview} alt={t('裁切预览')} />}
      <div className="catalog-form">
        <CanvasParameterSlider
          label="画面大小"
          value={size}
          min={10}
          max={100}
          onChange={(value) => set({ size: value })}
        />
        <CanvasParameterSlider
          label="水平位置"
          value={x}
          min={0}
          max={100}
          onChange={(value) => set({ x: value })}
        />
        <CanvasParameterSlider
          label="垂直位置"
          value={y}
          min={0}
          max={100}
          onChange={(value) => set({ y: value })}
        />
      </div>
    </div>
  );
}
