/*
 * Shows one installed skill in a dialog, with its files, a preview of its manifest and buttons to
 * try, export, switch or remove it. The outer component opens the dialog and mounts the details
 * only while there is a skill, keyed by its name so that no files or messages of another skill
 * linger. The details read the files when they mount. Their buttons run through an action of their
 * own, except removal, which the parent carries out.
 */
import { useEffect, useState } from 'react';
import type { SkillCatalogEntry } from '../../../../../config/contracts/agents/skill-catalog.ts';
import { failure, failureOf } from '../../../../../config/contracts/failure.ts';
import { listOf, objectOf, textOf } from '../../../../../config/contracts/json-values.ts';
import { SCRIPT_BY_SKILL, skillRequestText, TRY_SKILL } from '../../../../agent/skills/skill-requests.ts';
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
  /**
   * Already translated by the parent; it also goes into the request that is handed over.
   */
  title: string;
  /** To the composer beside the canvas. */
  handOver(prompt: string): void;
  /**
   * Resolves to true once the skill is gone or hidden, and only then does the dialog close.
   */
  onRemove(skill: SkillCatalogEntry): Promise<boolean>;
  onToggled(): Promise<void>;
  onClose(): void;
}

export function SkillDialog(props: SkillDialogProps) {
  const { skill, title, onClose } = props;
  return (
    <Dialog open={skill !== null} title={title} size="m" actionId="catalog.skill.detail" onClose={onClose}>
      {skill && <SkillDetails key={skill.name} {...props} skill={skill} />}
    </Dialog>
  );
}

function SkillDetails(props: SkillDialogProps & { skill: SkillCatalogEntry }) {
  const { skill, title, handOver, onRemove, onToggled, onClose } = props;
  const { name, enabled, source } = skill;
  const t = useTranslate();
  const action = usePageAction();
  const { fail } = action;
  const newest = useNewest();
  // Null while the files are being read, which shows the spinner. An empty list means that there
  // are none or that reading failed; export is disabled in both cases.
  const [files, setFiles] = useState<readonly string[] | null>(null);
  const [preview, setPreview] = useState('');
  useEffect(() => {
    // Taken before the first await and asked after each one, so that a late answer can't overwrite
    // what a newer load has set.
    const isNewest = newest();
    const load = async () => {
      const backend = getLocalBackend();
      const found = listOf(objectOf(await backend.skillFiles({ name })).files).map(textOf);
      if (!isNewest()) return;
      // Set before the manifest is read, so the file list doesn't have to wait for the preview.
      setFiles(found);
      if (!found.includes('SKILL.md')) return;
      // Without it, there is still the rest.
      const text = await backend.skillFileContent({ name, path: 'SKILL.md' }).catch(() => undefined);
      if (isNewest()) setPreview(skillPreview(textOf(objectOf(text).content)));
    };
    load().catch((error) => {
      if (!isNewest()) return;
      // Ends the spinner, which would otherwise turn forever, and keeps export disabled.
      setFiles([]);
      fail(failureOf(error));
    });
  }, [name, newest, fail]);

  const exportSkill = () =>
    action.run('export', async () => {
      // For a skill named cuts this gives cuts.fbo-skill.json. The .json ending matters: on
      // import, readSkillUpload parses such a file as a package and takes anything else for a
      // single manifest.
      const fileName = `${name}.fbo-skill.json`;
      try {
        const content = JSON.stringify(await exportedPackage(getLocalBackend(), name), null, 2);
        const link = document.createElement('a');
        link.href = URL.createObjectURL(new Blob([content], { type: 'application/json' }));
        link.download = fileName;
        link.click();
        // The click only starts the download, so the address is kept for another second instead of
        // being revoked at once.
        setTimeout(() => URL.revokeObjectURL(link.href), 1000);
      } catch (error) {
        // Whatever went wrong, in reading a file or in building the download, is reported under
        // one code with its cause as the reason.
        throw failure('skill_export_failed', { reason: failureOf(error) });
      }
      return t('已导出 {name}', { name: fileName });
    });
  const isBusy = action.busy !== '';
  // Trying a skill sends no wish; the script button adds one, so the request says what to write.
  const hand = (told: string, wish = '') =>
    void action.run('hand-over', () => {
      handOver(skillRequestText(name, { name: title, told: [told], wish }));
      return undefined;
    });
  return (
    <div className="catalog-form">
      <div className="catalog-tools">
        <Button look="primary" disabled={isBusy} actionId="catalog.skill.try" onClick={() => hand(TRY_SKILL)}>
          {t('试用')}
        </Button>
        <Button disabled={isBusy} onClick={() => hand(SCRIPT_BY_SKILL, t('写一个剧本'))}>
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
              // False means that the person read the skill's text and declined. Nothing was
              // changed then, so the catalogue isn't read again.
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
