import { useEffect, useState } from 'react';
import type { SkillCatalogEntry } from '../../../../../config/contracts/agents/skill-catalog.ts';
import { failure, failureOf } from '../../../../../config/contracts/failure.ts';
import { listOf, objectOf, textOf } from '../../../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../../../backend/local-backend.ts';
import { useTranslate } from '../../../../i18n/language.tsx';
import { Button } from '../../../../ui/controls/button.tsx';
import { Spinner } from '../../../../ui/controls/spinner.tsx';
import { Dialog } from '../../../../ui/surfaces/dialog.tsx';
import { PageMessages } from '../../catalog-page.tsx';
import { useNewest, usePageAction } from '../../page-action.ts';
import { exportedPackage, skillPreview, switched } from './skill-packages.ts';

export interface SkillDialogProps {
  /** None while it is closed. */
  skill: SkillCatalogEntry | null;
  title: string;
  /** To the composer beside the canvas. */
  handOver(prompt: string): void;
  onRemove(skill: SkillCatalogEntry): Promise<boolean>;
  onToggled(): Promise<void>;
  onClose(): void;
}

/** Written for the agent, whatever language its user reads. */
const TRY = (name: string) =>
  `请在当前项目中试用 $${name}。先读取该 Skill 的完整说明与引用文件，按我这次的目标直接执行；创作选择未指定时自行决定，只有无法安全推断的关键材料才询问；执行真实工具与项目写入后再汇报结果，不得只复述说明或伪造完成。`;
const SCRIPT = (name: string) =>
  `请加载并严格使用 $${name}，为当前项目创建一个可直接编辑的剧本：按该 Skill 的流程产出分镜/镜头/台词结构的文本节点，先读取 Skill 说明并询问我本次要产出的具体内容。使用现有的文本节点入口创建，完成后汇报真实节点与内容，不得只复制 Skill 文件或伪造完成。`;

export function SkillDialog(props: SkillDialogProps) {
  const { skill, title, onClose } = props;
  return (
    <Dialog open={skill !== null} title={title} size="m" actionId="catalog.skill.detail" onClose={onClose}>
      {skill && <SkillDetails key={skill.name} {...props} skill={skill} />}
    </Dialog>
  );
}

function SkillDetails(props: SkillDialogProps & { skill: SkillCatalogEntry }) {
  const { skill, handOver, onRemove, onToggled, onClose } = props;
  const { name, enabled, source } = skill;
  const t = useTranslate();
  const action = usePageAction();
  const { fail } = action;
  const newest = useNewest();
  const [files, setFiles] = useState<readonly string[] | null>(null);
  const [preview, setPreview] = useState('');
  useEffect(() => {
    const isNewest = newest();
    const load = async () => {
      const backend = getLocalBackend();
      const found = listOf(objectOf(await backend.skillFiles({ name })).files).map(textOf);
      if (!isNewest()) return;
      setFiles(found);
      if (!found.includes('SKILL.md')) return;
      // Without it, there is still the rest.
      const text = await backend.skillFileContent({ name, path: 'SKILL.md' }).catch(() => undefined);
      if (isNewest()) setPreview(skillPreview(textOf(objectOf(text).content)));
    };
    load().catch((error) => {
      if (!isNewest()) return;
      setFiles([]);
      fail(failureOf(error));
    });
  }, [name, newest, fail]);

  const exportSkill = () =>
    action.run('export', async () => {
      const fileName = `${name}.fbo-skill.json`;
      try {
        const content = JSON.stringify(await exportedPackage(getLocalBackend(), name), null, 2);
        const link = document.createElement('a');
        link.href = URL.createObjectURL(new Blob([content], { type: 'application/json' }));
        link.download = fileName;
        link.click();
        setTimeout(() => URL.revokeObjectURL(link.href), 1000);
      } catch (error) {
        throw failure('skill_export_failed', { reason: failureOf(error) });
      }
      return t('已导出 {name}', { name: fileName });
    });
  const isBusy = action.busy !== '';
  const hand = (prompt: string) =>
    void action.run('hand-over', () => {
      handOver(prompt);
      return undefined;
    });
  return (
    <div className="catalog-form">
      <div className="catalog-tools">
        <Button look="primary" disabled={isBusy} actionId="catalog.skill.try" onClick={() => hand(TRY(name))}>
          {t('试用')}
        </Button>
        <Button disabled={isBusy} onClick={() => hand(SCRIPT(name))}>
          {t('创建可编辑剧本')}
        </Button>
        <Button
          busy={action.busy === 'export'}
          disabled={isBusy || !files?.length}
          actionId="catalog.skill.export"
          onClick={() => void exportSkill()}
        >
          {t(action.busy === 'export' ? '正在导出 Skill 包…' : '导出')}
        </Button>
        <Button
          disabled={isBusy}
          onClick={() =>
            void action.run('toggle', async () => {
              if (await switched(getLocalBackend(), skill)) await onToggled();
              return undefined;
            })
          }
        >
          {t(enabled ? '停用' : '启用')}
        </Button>
        <Button
          look={source === 'user' ? 'danger' : undefined}
          disabled={isBusy}
          actionId="catalog.skill.remove"
          onClick={() => void onRemove(skill).then((isDone) => isDone && onClose())}
        >
          {t(source === 'user' ? '移除' : '隐藏')}
        </Button>
      </div>
      <PageMessages action={action} />
      {!files && <Spinner />}
      {preview && <div className="market-text">{preview}</div>}
      <ul className="market-files">
        {files?.map((path) => (
          <li key={path}>{path}</li>
        ))}
      </ul>
    </div>
  );
}
