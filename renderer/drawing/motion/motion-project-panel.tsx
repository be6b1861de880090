/*
 * Lets the user preview, render, save, measure and edit the motion project of a drawing, or turn a
 * Pro project into layers. The project itself belongs to the motion state that is handed in; the
 * panel keeps just the preview, its time, the answered controls and the chosen member. Longer
 * steps run through work, which hands them the current project and a function for its archive.
 * Writing can go on during a step, so the control and asset steps put their results into newest()
 * and not into the project they started with.
 */
import {
  ArchiveRestore,
  Clapperboard,
  FilePlus,
  FolderOpen,
  Layers,
  Play,
  Save,
  SlidersHorizontal,
} from 'lucide-react';
import { useRef, useState } from 'react';
import type { DrawingScene } from '../../../config/contracts/drawing/drawing-scene.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isMotionTextMember } from '../../../config/contracts/motion/motion-archive.ts';
import type { ProControlRequest, ProControlsResult } from '../../../config/contracts/motion/pro-controls.ts';
import type { MotionGeometry } from '../../../config/contracts/motion/render-geometry.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { NumberField } from '../../ui/controls/inline-fields.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { PROJECT_ARCHIVE } from './archived-package.ts';
import { motionDesktopOf } from './ask-motion-desktop.ts';
import { MotionPreviewVideo } from './motion-preview-video.tsx';
import {
  type DescribedMotionProject,
  describeMotionProject,
  motionMemberText,
  motionProjectFault,
  motionProjectNeedsDesktop,
  readMotionProjectFile,
  readMotionProjectText,
  replaceMotionProjectAsset,
  replaceProDocument,
  withMotionGeometry,
  writeMotionProjectText,
} from './motion-project.ts';
import { MotionScriptPreviewFrame } from './motion-script-preview-frame.tsx';
import { ProControlPanel } from './pro-control-panel.tsx';
import type { MotionPlace } from './save-motion-project.ts';
import type { MotionProjectState } from './use-motion-project.ts';
import './motion-project-panel.css';

/**
 * A film if the desktop has rendered one, otherwise a project whose script runs in a frame; the
 * presence of film tells them apart. The revision becomes the key of the frame, so a repeated
 * preview starts afresh even when the source is the same.
 */
type Preview = { film: Blob } | { project: DescribedMotionProject; source: string; revision: string };

export interface MotionProjectPanelProps {
  place: MotionPlace;
  motion: MotionProjectState;
  disabled: boolean;
  /** Takes layers over in place of those of the drawing; false when the user thinks better of it. */
  onLayers: (scene: DrawingScene) => Promise<boolean>;
}

/** The scripts of a drawing: written or opened here, shown without a risk, and made into a film beside it. */
export function MotionProjectPanel({ place, motion, disabled, onLayers }: MotionProjectPanelProps) {
  const t = useTranslate();
  const { project, isUnsaved, isBusy, problem, notice, change, newest, work, save } = motion;
  const [preview, setPreview] = useState<Preview | null>(null);
  const [controls, setControls] = useState<ProControlsResult | null>(null);
  const [chosen, setChosen] = useState('');
  // A ref and not state: the video reports its time several times a second, and nothing that is
  // drawn depends on it. It is read when a control request is sent.
  const previewTime = useRef(0);
  const ask = motionDesktopOf(place);
  // A running step locks as well. The text field goes by disabled alone, so one can keep writing
  // meanwhile.
  const isLocked = disabled || isBusy;
  const hasControls = project?.type === 'pro' && ask !== undefined;

  /** What the scripts say may have changed what they declare. */
  const edit = (next: DescribedMotionProject) => {
    setControls(null);
    change(next);
  };
  // With a desktop, the whole project is rendered there and comes back as a video. Without one,
  // the entry script is shown in a frame on this page, which is refused for Pro projects and for
  // others that need the desktop.
  const show = () =>
    work(
      async (current, archive) => {
        // Throws on settings that can't be used, before anything is packed or sent.
        const described = describeMotionProject(current);
        if (ask) {
          const { previewBytes } = await ask(await archive(), { preview: true });
          if (!previewBytes) throw failure('motion_preview_missing');
          // The new film starts at its beginning. The time of the one before would make the next
          // control request ask about another moment.
          previewTime.current = 0;
          setPreview({ film: new Blob([previewBytes as Uint8Array<ArrayBuffer>], { type: 'video/mp4' }) });
          return null;
        }
        if (described.type === 'pro' || motionProjectNeedsDesktop(described)) {
          throw failure('motion_preview_desktop');
        }
        const source = readMotionProjectText(described, described.entry);
        setPreview({ project: described, source, revision: randomUUID() });
        return null;
      },
      { meanwhile: '正在准备脚本预览…', otherwise: '脚本预览失败。' },
    );
  const makeFilm = () =>
    work(async (_current, archive) => {
      // The button for this is drawn only when ask exists, hence the assertion.
      await ask!(await archive());
      return '视频已保存在绘图旁边。';
    });
  // Sends one control request, for the moment at which the preview stands. The answer describes
  // the controls and may bring a changed document. That document goes into the project, and the
  // preview is dropped, as it still shows the state before.
  const operate = (request: ProControlRequest) =>
    work(
      async (current, archive) => {
        const control = { ...request, time: previewTime.current };
        const { controls: answered } = await ask!(await archive(), { control });
        if (!answered) throw failure('motion_controls_missing');
        // Has to be compared before change puts another project in place. If something was written
        // while the desktop was at work, a returned document still goes into the newest project,
        // but the answered controls describe an older one and are not shown.
        const isAsAsked = newest() === current;
        if (answered.document) {
          // Calls change and not edit, which would clear the controls; they are set from the
          // answer just below.
          change(replaceProDocument(newest(), answered.document));
          setPreview(null);
        }
        setControls(isAsAsked ? answered : null);
        return null;
      },
      { otherwise: 'Pro 控件操作失败。' },
    );
  const toLayers = () =>
    work(
      async (current) => {
        // Loaded when it is first needed, so that opening the panel does not wait for the
        // importer.
        const { importMotionProScene } = await import(
          '../../../config/contracts/motion/pro-scene/import-pro-scene.ts'
        );
        const { files, entry } = describeMotionProject(current);
        const isTaken = await onLayers(importMotionProScene(files, entry));
        return isTaken ? '已转换为Fabrio图层。' : null;
      },
      { otherwise: '转换动效工程失败。' },
    );
  const openPackage = (file: File) =>
    work(async () => {
      // Reading comes first: a package that can't be read throws here, while the present project
      // is still untouched. Only then is the present one kept and replaced.
      const opened = await readMotionProjectFile(file, file.name);
      // The way back to what was written before: undo, and the files of the project.
      await motion.keep();
      edit(opened);
      setChosen('');
      setPreview(null);
      return null;
    });

  if (!project) {
    // Null stands for a project that is still being read; a string is the name of one that could
    // not be.
    return motion.missing === null ? (
      <p role="status">{t('正在读取…')}</p>
    ) : (
      <MissingProject motion={motion} name={motion.missing} disabled={disabled} />
    );
  }
  const members = [...project.files.keys()];
  // The choice may be empty, as at the start and after opening a package, or name a member that
  // the project doesn't have. The entry is shown in both cases.
  const member = members.includes(chosen) ? chosen : project.entry;
  // Undefined leads to the file field in place of the text field. For a member that should be a
  // text, a sentence above it explains why it can't be edited.
  const text = motionMemberText(project, member);
  const fault = motionProjectFault(project);
  // This runs while drawing, and describeMotionProject throws on faulty settings. With a fault the
  // values held by the project itself are shown, so that half-written settings can still be
  // corrected in the text field.
  const { width, height, fps, duration } = fault ? project : describeMotionProject(project);
  // The size goes into the settings of the project. With settings that can't be parsed there is no
  // result, and the project stays as it is.
  const measure = (geometry: Partial<MotionGeometry>) => {
    const measured = withMotionGeometry(project, geometry);
    if (measured) edit(measured);
  };
  // An empty change serves as a trial: if even that gives no result, the settings can't take a
  // size and the four number fields are turned off. The trial result itself is not used.
  const isMeasured = !isLocked && withMotionGeometry(project, {}) !== undefined;
  return (
    <div className="motion-panel">
      {preview &&
        ('film' in preview ? (
          <MotionPreviewVideo
            film={preview.film}
            onTime={(seconds) => {
              previewTime.current = seconds;
            }}
          />
        ) : (
          <MotionScriptPreviewFrame
            key={preview.revision}
            project={preview.project}
            source={preview.source}
          />
        ))}
      <div className="motion-panel-actions">
        <Button
          size="s"
          icon={Play}
          busy={isBusy}
          actionId="canvas.drawing.motion-preview"
          onClick={() => void show()}
        >
          {t('预览')}
        </Button>
        {ask && (
          <Button
            size="s"
            icon={Clapperboard}
            disabled={isLocked}
            actionId="canvas.drawing.motion-film"
            onClick={() => void makeFilm()}
          >
            {t('保存为视频')}
          </Button>
        )}
        <Button
          size="s"
          icon={Save}
          disabled={isLocked || !(isUnsaved || motion.isOlder)}
          actionId="canvas.drawing.motion-save"
          onClick={() => void save()}
        >
          {t('保存')}
        </Button>
        {/* Of the moment that the preview shows: later scenes have controls of their own. */}
        {hasControls && (
          <Button
            size="s"
            icon={SlidersHorizontal}
            disabled={isLocked}
            actionId="canvas.drawing.motion-controls"
            onClick={() => void operate({ type: 'inspect' })}
          >
            {t('控件')}
          </Button>
        )}
        {project.type === 'pro' && (
          <Button
            size="s"
            icon={Layers}
            disabled={isLocked}
            actionId="canvas.drawing.motion-layers"
            onClick={() => void toLayers()}
          >
            {t('转换为图层')}
          </Button>
        )}
        <OpenPackage disabled={isLocked} onFile={(file) => void openPackage(file)} />
      </div>
      {problem && <p role="alert">{t(problem)}</p>}
      {notice && <p role="status">{t(notice)}</p>}
      {controls && (
        <ProControlPanel result={controls} busy={isLocked} operate={(request) => void operate(request)} />
      )}
      <div className="motion-panel-geometry">
        <NumberField
          label="宽"
          value={width}
          min={1}
          max={8192}
          disabled={!isMeasured}
          onInput={(next) => measure({ width: Math.round(next) })}
        />
        <NumberField
          label="高"
          value={height}
          min={1}
          max={8192}
          disabled={!isMeasured}
          onInput={(next) => measure({ height: Math.round(next) })}
        />
        <NumberField
          label="帧率"
          value={fps}
          min={1}
          max={240}
          disabled={!isMeasured}
          onInput={(next) => measure({ fps: next })}
        />
        <NumberField
          label="时长（秒）"
          value={duration}
          min={0.1}
          max={3600}
          step={0.1}
          disabled={!isMeasured}
          onInput={(next) => measure({ duration: next })}
        />
      </div>
      {fault && <p className="motion-panel-fault">{t(fault)}</p>}
      {members.length > 1 && (
        <SettingsSelect
          compact
          label="工程文件"
          value={member}
          options={members.map((path) => ({ value: path, label: path.slice('work/'.length) }))}
          onChange={setChosen}
        />
      )}
      {isMotionTextMember(member) && text === undefined && (
        <p>{t('此文件过大或不是 UTF-8 文本，不能在这里编辑。可以用其他程序修改后替换它。')}</p>
      )}
      {text !== undefined ? (
        <textarea
          key={member}
          className="ui-input motion-script"
          aria-label={member}
          spellCheck={false}
          disabled={disabled}
          value={text}
          onKeyDown={(event) => event.stopPropagation()}
          onChange={(event) => {
            edit(writeMotionProjectText(project, member, event.target.value));
          }}
        />
      ) : (
        <label className="motion-asset">
          {t('替换素材')}
          <input
            type="file"
            disabled={isLocked}
            onChange={({ target: { files } }) => {
              const [file] = files ?? [];
              if (!file) return;
              void work(async (current) => {
                const replaced = await replaceMotionProjectAsset(current, member, file);
                // The replacement was made from the project as it was when the step began. Only
                // this one member is taken from it and put into a copy of the newest files, so
                // that text written meanwhile is not lost.
                const files = new Map(newest().files).set(member, replaced.files.get(member)!);
                edit({ ...newest(), files });
                return null;
              });
            }}
          />
        </label>
      )}
    </div>
  );
}

interface MissingProjectProps {
  motion: MotionProjectState;
  name: string;
  disabled: boolean;
}

/** Its package is gone or damaged. The drawing names it until something takes its place. */
function MissingProject({ motion, name, disabled }: MissingProjectProps) {
  // The three ways out all go through begin: without a file for a new script, with one for a
  // package or an archive of the project.
  const t = useTranslate();
  return (
    <div className="motion-panel">
      <p role="alert">{t('无法读取这个绘图的动效工程：{name}', { name })}</p>
      {motion.problem && <p>{t(motion.problem)}</p>}
      <div className="motion-panel-actions">
        <Button
          size="s"
          icon={FilePlus}
          disabled={disabled}
          actionId="canvas.drawing.motion-new"
          onClick={() => void motion.begin()}
        >
          {t('新建脚本')}
        </Button>
        <OpenPackage disabled={disabled} onFile={(file) => void motion.begin(file)} />
        <OpenPackage isArchive disabled={disabled} onFile={(file) => void motion.begin(file)} />
      </div>
    </div>
  );
}

interface OpenPackageProps {
  /** The package is looked for in an archive of the whole project. */
  isArchive?: boolean;
  disabled: boolean;
  onFile: (file: File) => void;
}

/**
 * The visible button clicks a hidden file input, whose accepted ending depends on isArchive. The
 * chosen file is handed on unread; onFile has to deal with one that is something else.
 */
function OpenPackage({ isArchive = false, disabled, onFile }: OpenPackageProps) {
  const t = useTranslate();
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <Button
        size="s"
        look="quiet"
        icon={isArchive ? ArchiveRestore : FolderOpen}
        disabled={disabled}
        onClick={() => input.current?.click()}
      >
        {t(isArchive ? '从项目归档中取回…' : '打开动效工程…')}
      </Button>
      <input
        ref={input}
        type="file"
        accept={isArchive ? PROJECT_ARCHIVE : '.vmg'}
        hidden
        data-action-ui-id={`canvas.drawing.motion-${isArchive ? 'from-archive' : 'open'}`}
        onChange={({ target }) => {
          const [file] = target.files ?? [];
          if (file) onFile(file);
          // The browser sends no change event when the same file is chosen twice in a row.
          // Emptying the field lets one try a file again, for instance after it was refused; the
          // File already handed over stays usable.
          target.value = '';
        }}
      />
    </>
  );
}
