/*
 * Shows the installed skills as a grid that can be searched and sorted, with the market below it
 * and dialogs for details, installing and name conflicts. Changes made here run through one page
 * action, whose busy state disables the buttons that would start another. After an import, an
 * install or a removal the catalogue is read again instead of being patched in place. Hidden names
 * and the chosen order are a separate record, laid over the catalogue on each render. The opened
 * skill is looked up by name, so its dialog follows each fresh read.
 */
import { ArrowDown, ArrowUp, ListOrdered, Upload } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import type {
  SkillCatalogEntry,
  SkillCatalogOperations,
  SkillPackage,
} from '../../../../../config/contracts/agents/skill-catalog.ts';
import type { SkillMarketListing } from '../../../../../config/contracts/agents/skill-market.ts';
import { failureOf } from '../../../../../config/contracts/failure.ts';
import { presentSkill } from '../../../../agent/skills/skill-presentation.ts';
import { SKILLS_CHANGED } from '../../../../agent/skills/skills-changed.ts';
import { agreesToSkill } from '../../../../agent-chat/composer/composer-skill-rules.ts';
import { getLocalBackend } from '../../../../backend/local-backend.ts';
import { useFilePicker } from '../../../../canvas-view/assets/use-file-picker.tsx';
import { useTranslate } from '../../../../i18n/language.tsx';
import { Button } from '../../../../ui/controls/button.tsx';
import { CatalogSearchField } from '../../../../ui/controls/catalog.tsx';
import { EmptyState } from '../../../../ui/controls/empty-state.tsx';
import { TextField } from '../../../../ui/controls/field.tsx';
import { Dialog } from '../../../../ui/surfaces/dialog.tsx';
import { PageMessages } from '../../catalog-page.tsx';
import { useNewest, usePageAction } from '../../page-action.ts';
import { PageDialog } from '../../page-dialog.tsx';
import { MarketSources } from './market-sources.tsx';
import { SkillCover } from './skill-cover.tsx';
import { SkillDialog } from './skill-dialog.tsx';
import { categoryOfSkill, readSkillUpload, renamedPackage } from './skill-packages.ts';
import { useSkillMarket } from './use-skill-market.ts';

/**
 * The package stays as it was uploaded while the name follows the typing, so overwriting still
 * uses the original name and renaming starts from the original content.
 */
interface Conflict {
  given: SkillPackage;
  name: string;
}

/** What the agent has learned, and what others offer for it to learn. */
export function SkillsTab({ handOver }: { handOver(prompt: string): void }) {
  const t = useTranslate();
  const action = usePageAction();
  const { run, fail } = action;
  const newest = useNewest();
  const market = useSkillMarket();
  // Null until the first read has ended, which is how the empty grid tells loading from having no
  // skills.
  const [skills, setSkills] = useState<readonly SkillCatalogEntry[] | null>(null);
  const [lists, setLists] = useState<SkillCatalogOperations>({ hidden: [], order: [] });
  const [search, setSearch] = useState('');
  const [openName, setOpenName] = useState('');
  // The listing as it was when clicked. It supplies the dialog's text, while the install button
  // goes by the current listing of the same name.
  const [offered, setOffered] = useState<SkillMarketListing | null>(null);
  const [conflict, setConflict] = useState<Conflict | null>(null);
  const [isSorting, setSorting] = useState(false);
  // Name of the skill that the move buttons act on, or empty when none is picked.
  const [picked, setPicked] = useState('');

  const read = useCallback(async () => {
    // Mounting, the window event and finished changes can all start a read, so reads may overlap;
    // only the newest may write its result.
    const isNewest = newest();
    const backend = getLocalBackend();
    try {
      // Asked for together and set only when both have come, so a failure of either leaves both
      // the skills and the lists as they were.
      const [found, kept] = await Promise.all([backend.skillCatalog(), backend.skillCatalogOperations()]);
      if (!isNewest()) return;
      setSkills((found as { skills: SkillCatalogEntry[] } | undefined)?.skills ?? []);
      if (kept) setLists(kept as SkillCatalogOperations);
    } catch (error) {
      if (!isNewest()) return;
      // Skills that are already shown stay when a later read fails. After a failed first read,
      // null becomes an empty list, which ends the loading state.
      setSkills((now) => now ?? []);
      fail(failureOf(error));
    }
  }, [newest, fail]);
  useEffect(() => {
    void read();
    // An agent may add one meanwhile.
    const readAgain = () => void read();
    window.addEventListener(SKILLS_CHANGED, readAgain);
    return () => window.removeEventListener(SKILLS_CHANGED, readAgain);
  }, [read]);

  // The read handles its own errors, so a rejection from here means that the import itself failed.
  // The callers rely on that to recognise a conflict.
  const importPackage = async (given: SkillPackage) => {
    await getLocalBackend().skillImport(given);
    await read();
  };
  const picker = useFilePicker(([file]) => {
    if (!file) return;
    void run('import', async () => {
      const given = await readSkillUpload(file);
      // Declining ends the import quietly, before anything has been sent to the backend.
      if (!(await agreesToSkill(given))) return undefined;
      try {
        await importPackage(given);
      } catch (error) {
        // Only a name that is already taken leads to the conflict dialog; other failures go on to
        // the action, which reports them.
        if (!failureOf(error).code.includes('skill_conflict')) throw error;
        setConflict({ given, name: `${given.name}-copy` });
        // Ends this run normally, so that the page is no longer busy and the buttons of the
        // conflict dialog can be used.
        return undefined;
      }
      return t('已导入 {name}', { name: given.name });
    });
  });
  // The dialog closes only if the run succeeded. If the new name is taken too, it stays open with
  // what was typed, and another name can be tried.
  const settle = (isOverwriting: boolean) =>
    run('conflict', async () => {
      // Set whenever this runs, since both buttons that call it belong to a dialog that is open
      // only during a conflict.
      const { given, name: typed } = conflict!;
      if (isOverwriting) {
        await getLocalBackend().skillImport({ ...given, replace: true });
        await read();
        return t('已覆盖同名 Skill');
      }
      // A blank field falls back to the suggestion: for cuts, '  ' gives cuts-copy.
      const name = typed.trim() || `${given.name}-copy`;
      await importPackage(await renamedPackage(given, name));
      return t('已改名为 {name} 导入', { name });
    }).then((isDone) => isDone && setConflict(null));
  // State follows only after the backend has saved, so a failed save leaves the shown order and
  // the hidden names unchanged.
  const saveLists = async (next: SkillCatalogOperations) => {
    await getLocalBackend().skillCatalogSaveOperations(next);
    setLists(next);
  };
  // Only a user's own skill is deleted. One from another source is put on the hidden list, where
  // the set keeps its name from appearing twice. The result tells the detail dialog whether to
  // close.
  const remove = ({ name, source }: SkillCatalogEntry) =>
    run('remove', async () => {
      if (source === 'user') {
        await getLocalBackend().skillRemove({ name });
      } else await saveLists({ ...lists, hidden: [...new Set([...lists.hidden, name])] });
      // The market is read too, because its listings say what is installed.
      await Promise.all([read(), market.read()]);
      return undefined;
    });
  const install = ({ name, sourceUrl }: SkillMarketListing) => {
    // Closes the dialog first, so progress and result appear in the messages of the toolbar.
    setOffered(null);
    void run('install', async () => {
      // A folder comes back when the earlier content was set aside, and the person is then told
      // where to find it.
      const { keptIn = '' } = await getLocalBackend().skillMarketInstall({ name, sourceUrl });
      await Promise.all([read(), market.read()]);
      return keptIn
        ? t('已更新 {name}，原来的内容保留在 {folder}', { name, folder: keptIn })
        : t('已安装 {name}', { name });
    });
  };

  const wanted = search.trim().toLowerCase();
  // An empty search matches everything. Joining with line breaks keeps a search from matching
  // across two texts: with the name cuts and the title draw, 'cutsdraw' finds nothing.
  const matches = (...texts: string[]) => texts.join('\n').toLowerCase().includes(wanted);
  // Names without a saved place all share the one after the last, and the stable sort keeps them
  // in catalogue order. With the order b, a, the skills a, b, c, d get the places 1, 0, 2, 2 and
  // are shown as b, a, c, d.
  const placeOf = (name: string) => {
    const place = lists.order.indexOf(name);
    return place < 0 ? lists.order.length : place;
  };
  // The filter returns a new array, so sorting in place doesn't touch the one held in state.
  const shown = (skills ?? [])
    .filter(({ name, title, summary }) => !lists.hidden.includes(name) && matches(name, title, summary))
    .sort((one, other) => placeOf(one.name) - placeOf(other.name));
  const move = (step: number) => {
    const names = shown.map(({ name }) => name);
    const from = names.indexOf(picked);
    const to = from + step;
    // The picked skill may have dropped out of the grid through a search or a removal, which gives
    // -1. Moving the first one forward or the last one back does nothing either.
    if (from < 0 || to < 0 || to >= names.length) return;
    // The inner splice runs first and takes the name out, then the outer one puts it in at its new
    // place. With a, b, c and b moved by 1, a, c remain and b goes in at 2, giving a, c, b.
    names.splice(to, 0, ...names.splice(from, 1));
    void run('sort', async () => {
      await saveLists({ ...lists, order: names });
      return undefined;
    });
  };
  const isBusy = action.busy !== '';
  // A title that only repeats the name counts as none, and the presentation's title is used
  // instead.
  const titleOf = ({ name, title }: SkillCatalogEntry) =>
    t(title && title !== name ? title : presentSkill(name).title);
  // Becomes null when the skill is no longer in the catalogue, which closes the detail dialog by
  // itself.
  const opened = skills?.find(({ name }) => name === openName) ?? null;
  // Looked up again on each render, so the install button knows the present state. It is null when
  // the market no longer lists the skill, and nothing can be installed then.
  const entry = offered && (market.skills.find(({ name }) => name === offered.name) ?? null);
  const look = offered && presentSkill(offered.name, offered.summary || '在线市场条目');

  return (
    <>
      <div className="catalog-tools">
        <CatalogSearchField value={search} placeholder="搜索 Skill" onChange={setSearch} />
        <Button
          icon={Upload}
          busy={action.busy === 'import'}
          disabled={isBusy}
          actionId="catalog.skill.import"
          onClick={() => picker.pickOne('.md,.json')}
        >
          {t('导入 Skill')}
        </Button>
        <Button
          icon={ListOrdered}
          look="quiet"
          aria-pressed={isSorting}
          onClick={() => {
            setSorting(!isSorting);
            // Entering or leaving the sorting mode drops the pick, which also hides the two move
            // buttons.
            setPicked('');
          }}
        >
          {t(isSorting ? '完成排序' : '调整顺序')}
        </Button>
        {picked && (
          <>
            <Button icon={ArrowUp} disabled={isBusy} onClick={() => move(-1)}>
              {t('前移')}
            </Button>
            <Button icon={ArrowDown} disabled={isBusy} onClick={() => move(1)}>
              {t('后移')}
            </Button>
          </>
        )}
        {!conflict && <PageMessages action={action} />}
      </div>
      <div hidden data-testid="skill-file">
        {picker.input}
      </div>
      {shown.length === 0 && (
        <EmptyState
          tone={skills ? 'default' : 'loading'}
          title={skills ? '没有已安装的 Skill' : '正在读取 Skill…'}
          description={skills ? '导入 SKILL.md 或 Skill 包，或从市场安装。' : undefined}
        />
      )}
      <div className="catalog-grid-plain">
        {shown.map((skill) => {
          const { name, summary, updatedAt, category, marketSource, enabled } = skill;
          // The cover from here is only the fallback for a skill that brings none of its own.
          const { isNew, cover, summary: shownSummary } = presentSkill(name, summary);
          const title = titleOf(skill);
          return (
            // biome-ignore lint/a11y/useSemanticElements: it holds buttons of its own
            <div
              key={name}
              role="button"
              tabIndex={0}
              className="catalog-card"
              data-clickable=""
              aria-label={t('打开{title}详情', { title })}
              data-skill-name={name}
              data-skill-updated-at={updatedAt || 0}
              onClick={({ target }) => !(target as Element).closest('button') && setOpenName(name)}
              onKeyDown={(event) => {
                // Keys pressed on a button inside the card bubble up to here and must not open the
                // details as well, so only the card's own Enter and space count.
                if (event.target !== event.currentTarget || !['Enter', ' '].includes(event.key)) return;
                // Space would otherwise scroll the page too.
                event.preventDefault();
                setOpenName(name);
              }}
            >
              <SkillCover cover={skill.cover ? `.${skill.cover}` : cover} title={title} />
              <div className="catalog-card-head">
                <div>
                  <h2 dir="auto">{title}</h2>
                  <p>
                    {t(categoryOfSkill(category, summary, marketSource !== ''))}
                    {!enabled && ` · ${t('已停用')}`}
                  </p>
                </div>
                {isNew && (
                  <span
                    className="market-badge"
                    role="img"
                    aria-label={t('新技能')}
                    data-action-ui-id="catalog.skill.new-badge"
                  >
                    NEW
                  </span>
                )}
              </div>
              <p className="catalog-card-text">{t(shownSummary)}</p>
              {isSorting && (
                <Button
                  size="s"
                  aria-pressed={picked === name}
                  aria-label={t('选择{title}进行排序', { title })}
                  actionId={`catalog.skill.operations-select-${name}`}
                  onClick={() => setPicked(picked === name ? '' : name)}
                >
                  {t(picked === name ? '已选中' : '选择排序')}
                </Button>
              )}
            </div>
          );
        })}
      </div>
      <section className="catalog-section">
        <h2>{t('市场')}</h2>
        <MarketSources
          sources={market.sources}
          count={market.skills.length}
          action={action}
          onChanged={market.read}
        />
        {market.message && <p role="status">{t(market.message)}</p>}
        <div className="catalog-grid-plain">
          {market.skills
            .filter(({ name, summary }) => matches(name, summary))
            .map((listing) => (
              <article key={listing.name} className="catalog-card" data-market-skill={listing.name}>
                <h3 dir="auto">{t(presentSkill(listing.name).title)}</h3>
                <p className="catalog-card-text">{listing.summary}</p>
                <footer>
                  <Button size="s" onClick={() => setOffered(listing)}>
                    {t(listing.updateAvailable ? '可更新' : listing.installed ? '已安装' : '查看')}
                  </Button>
                </footer>
              </article>
            ))}
        </div>
      </section>
      <SkillDialog
        skill={opened}
        title={opened ? titleOf(opened) : ''}
        handOver={handOver}
        onRemove={remove}
        onToggled={read}
        onClose={() => setOpenName('')}
      />
      <Dialog
        open={offered !== null}
        title={look ? t(look.title) : ''}
        size="s"
        actionId="catalog.skill.market-detail-dialog"
        onClose={() => setOffered(null)}
        footer={
          <>
            <Button actionId="catalog.skill.market-detail-close-footer" onClick={() => setOffered(null)}>
              {t('关闭')}
            </Button>
            <Button
              look="primary"
              disabled={!entry || isBusy || (entry.installed && !entry.updateAvailable)}
              actionId="catalog.skill.market-detail-install"
              onClick={() => entry && install(entry)}
            >
              {t(entry?.updateAvailable ? '更新' : entry?.installed ? '已安装' : '安装')}
            </Button>
          </>
        }
      >
        {offered && look && (
          <>
            <p>{t(look.summary)}</p>
            <p>
              {t('版本')} {offered.version || t('未声明')}
            </p>
            <p>
              {t('本地')}{' '}
              {offered.installed
                ? `${t('已安装')} ${offered.installedVersion || t('本地版本')}`
                : t('未安装')}
              {offered.updateAvailable && ` · ${t('可更新')}`}
            </p>
            <p>
              {t('分类')} {t(look.category ?? '创作技能')}
            </p>
            {offered.sourceLabel && (
              <p>
                {t('来源')} {offered.sourceLabel}
              </p>
            )}
          </>
        )}
      </Dialog>
      <PageDialog
        open={conflict !== null}
        title="已有同名 Skill"
        action={action}
        confirmLabel="改名导入"
        actionId="catalog.skill.conflict"
        choices={
          <Button
            look="danger"
            disabled={isBusy}
            actionId="catalog.skill.overwrite"
            onClick={() => void settle(true)}
          >
            {t('覆盖')}
          </Button>
        }
        onConfirm={() => void settle(false)}
        onClose={() => setConflict(null)}
      >
        {conflict && (
          <TextField
            label="新名称"
            value={conflict.name}
            onValueChange={(name) => setConflict({ ...conflict, name })}
          />
        )}
      </PageDialog>
    </>
  );
}
