import { Clapperboard, FolderOpen, Play, Save } from 'lucide-react';
import { useRef, useState } from 'react';
import { failure } from '../../../config/contracts/failure.ts';
import { isMotionTextMember } from '../../../config/contracts/motion/motion-archive.ts';
import type { MotionRenderCall } from '../../../config/contracts/motion/render-call.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { MotionPreviewVideo } from './motion-preview-video.tsx';
import {
  type DescribedMotionProject,
  describeMotionProject,
  motionProjectNeedsDesktop,
  readMotionProjectFile,
  readMotionProjectText,
  replaceMotionProjectAsset,
  writeMotionProjectText,
} from './motion-project.ts';
import { MotionScriptPreviewFrame } from './motion-script-preview-frame.tsx';
import type { MotionPlace } from './save-motion-project.ts';
import type { MotionProjectState } from './use-motion-project.ts';
import './motion-project-panel.css';

type Preview = { film: Blob } | { project: DescribedMotionProject; source: string; revision: string };

export interface MotionProjectPanelProps {
  place: MotionPlace;
  motion: MotionProjectState;
  disabled: boolean;
}

/** The scripts of a drawing: written or opened here, shown without a risk, and made into a film beside it. */
export function MotionProjectPanel({ place, motion, disabled }: MotionProjectPanelProps) {
  const t = useTranslate();
  const { project, isUnsaved, isBusy, problem, notice, change, work, save } = motion;
  const [preview, setPreview] = useState<Preview | null>(null);
  const [chosen, setChosen] = useState('');
  const packageInput = useRef<HTMLInputElement>(null);
  const { projectId, canvasId, nodeId } = place;
  const { renderMotionScript } = getLocalBackend({ projectId, canvasId }) ?? {};
  const isLocked = disabled || isBusy;

  const ask = async (archive: File, more: Partial<MotionRenderCall>) =>
    renderMotionScript!({
      archive: new Uint8Array(await archive.arrayBuffer()),
      projectId,
      canvasId,
      sourceNodeId: nodeId,
      ...more,
    });
  const show = () =>
    work(async (current, archive) => {
      const described = describeMotionProject(current);
      if (renderMotionScript) {
        const { previewBytes } = await ask(await archive(), { preview: true });
        if (!previewBytes) throw failure('motion_preview_missing');
        setPreview({ film: new Blob([previewBytes as Uint8Array<ArrayBuffer>], { type: 'video/mp4' }) });
        return null;
      }
      if (described.type === 'pro' || motionProjectNeedsDesktop(described)) {
        throw failure('motion_preview_desktop');
      }
      const source = readMotionProjectText(described, described.entry);
      setPreview({ project: described, source, revision: randomUUID() });
      return null;
    });
  const makeFilm = () =>
    work(async (_current, archive) => {
      await ask(await archive(), {});
      return '视频已保存在绘图旁边。';
    });
  const openPackage = (file: File | undefined) =>
    file &&
    work(async () => {
      change(await readMotionProjectFile(file, file.name));
      setChosen('');
      setPreview(null);
      return null;
    });

  if (!project) return problem ? <p role="alert">{t(problem)}</p> : <p role="status">{t('正在读取…')}</p>;
  const members = [...project.files.keys()];
  const member = members.includes(chosen) ? chosen : project.entry;
  return (
    <div className="motion-panel">
      {preview &&
        ('film' in preview ? (
          <MotionPreviewVideo film={preview.film} />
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
        {renderMotionScript && (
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
          disabled={isLocked || !isUnsaved}
          actionId="canvas.drawing.motion-save"
          onClick={() => void save()}
        >
          {t('保存')}
        </Button>
        <Button
          size="s"
          look="quiet"
          icon={FolderOpen}
          disabled={isLocked}
          onClick={() => packageInput.current?.click()}
        >
          {t('打开动效工程…')}
        </Button>
        <input
          ref={packageInput}
          type="file"
          accept=".vmg"
          hidden
          data-action-ui-id="canvas.drawing.motion-open"
          onChange={(event) => {
            void openPackage(event.target.files?.[0]);
            event.target.value = '';
          }}
        />
      </div>
      {problem && <p role="alert">{t(problem)}</p>}
      {notice && <p role="status">{t(notice)}</p>}
      {members.length > 1 && (
        <SettingsSelect
          compact
          label="工程文件"
          value={member}
          options={members.map((path) => ({ value: path, label: path.slice('work/'.length) }))}
          onChange={setChosen}
        />
      )}
      {isMotionTextMember(member) ? (
        <textarea
          key={member}
          className="ui-input motion-script"
          aria-label={member}
          spellCheck={false}
          disabled={disabled}
          value={readable(project, member)}
          onKeyDown={(event) => event.stopPropagation()}
          onChange={(event) => {
            const text = event.target.value;
            change(writeMotionProjectText(project, member, text));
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
                change(await replaceMotionProjectAsset(current, member, file));
                return null;
              });
            }}
          />
        </label>
      )}
    </div>
  );
}

function readable(project: DescribedMotionProject, member: string): string {
  try {
    return readMotionProjectText(project, member);
  } catch {
    return '';
  }
}
