/*
 * Opens a popover in which installed skills can be searched, filtered and picked by name, market
 * skills installed, and a Markdown file imported. Each opening reads both lists afresh, and a
 * successful install or import reads them again. Those two operations run through a shared wrapper
 * that tracks the busy state and holds an exit guard meanwhile. Hovering or focusing a skill
 * drives the preview card, which is drawn outside the popover.
 */
import { Download, FileUp, Sparkles } from 'lucide-react';
import { type ChangeEvent, useEffect, useRef, useState } from 'react';
import { isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import { Button } from '../../ui/controls/button.tsx';
import { CatalogSearchField } from '../../ui/controls/catalog.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { Popover } from '../../ui/surfaces/popover.tsx';
import { SaidText } from '../../ui/text/said-text.tsx';
import './composer-skills.css';
import { SkillHoverPreview, useSkillHoverPreview } from './composer-skill-preview.tsx';
import {
  ALL_SKILLS,
  type ComposerSkill,
  importSkillFile,
  readSkills,
  SKILL_CATEGORIES,
  skillMatchesCategory,
} from './composer-skill-rules.ts';

const GUARD = '对话或技能操作仍在进行，请完成后重试退出。';

/** The skills that are there, those that the market has, and those in a file: the chosen one stands among the words. */
export function ComposerSkills({ onPick }: { onPick: (name: string) => void }) {
  const t = useTranslate();
  const trigger = useRef<HTMLButtonElement>(null);
  const picker = useRef<HTMLInputElement>(null);
  const [isOpen, setOpen] = useState(false);
  // Undefined until the first read is over, so the note about having no skills does not flash up
  // while loading.
  const [skills, setSkills] = useState<readonly ComposerSkill[]>();
  const [offered, setOffered] = useState<readonly { name: string; summary: string; sourceUrl: string }[]>([]);
  const [query, setQuery] = useState('');
  const [category, setCategory] = useState(ALL_SKILLS);
  const [status, setStatus] = useState('');
  const { isBusy, problem, attempt } = useAttempt();
  // The preview is passed on only while the popover is open, so picking a skill hides its card at
  // once, although the pointer never left the row.
  const hovered = useSkillHoverPreview();

  // Installed skills are put in place before the market is asked, so a slow market does not hold
  // them up. Each source fails on its own: an error leaves its list empty and the other one
  // intact.
  const read = async () => {
    const backend = getLocalBackend();
    setSkills(await readSkills(backend).catch(() => []));
    const market = objectOf(await backend.skillMarketCatalog().catch(() => undefined));
    // Entries that are not objects are dropped before their fields are read.
    const listed = listOf(market.skills).filter(isObject);
    setOffered(
      listed
        .filter(({ installed }) => installed !== true)
        .map(({ name, summary, sourceUrl }) => ({
          name: textOf(name),
          summary: textOf(summary),
          sourceUrl: textOf(sourceUrl),
        })),
    );
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: whenever it is opened
  useEffect(() => {
    // Runs on opening only. The lists of the last time stay visible until the new ones arrive.
    if (isOpen) void read();
  }, [isOpen]);

  // Wraps whatever changes the installed skills. Work that throws still passes through the finally
  // block, and the error then goes on to attempt, whose problem takes the place of the status in
  // the footer.
  const guarded = (work: () => Promise<void>) =>
    attempt(async () => {
      // Registered only once the work starts and released on success and failure alike; a guard
      // left behind would go on reporting a running operation.
      const release = registerExitGuard(GUARD);
      try {
        await work();
      } finally {
        release();
      }
    });
  const onFile = async ({ target }: ChangeEvent<HTMLInputElement>) => {
    // The file has to be taken out before the input is cleared, since clearing empties its file
    // list.
    const file = target.files?.[0];
    // Without this, choosing the same file again would raise no change event, and a corrected file
    // could not be imported a second time.
    target.value = '';
    if (!file) return;
    setStatus(t('正在导入…'));
    await guarded(async () => {
      const { text, values, isDone } = await importSkillFile(file, getLocalBackend());
      // A reason is translated first and then set into the translated sentence: 文件不可读 becomes the
      // {reason} in 导入失败：{reason}. Without a reason the values go in as they are.
      setStatus(t(text, { ...values, ...(values.reason && { reason: t(values.reason) }) }));
      // A cancelled or failed import leaves the lists as they were, so there is nothing to read
      // again.
      if (isDone) await read();
    });
  };
  const words = query.trim().toLowerCase();
  // Expects words in lower case already. An empty search matches everything, as every string
  // includes the empty one.
  const isFound = ({ name, summary }: { name: string; summary: string }) =>
    `${name} ${summary}`.toLowerCase().includes(words);
  // A skill has to satisfy both the category and the search. Its title is searched too, because
  // that is what the row shows; market offers have no title or category here, so they are filtered
  // by the words alone.
  const shown = skills?.filter(
    (skill) =>
      skillMatchesCategory(skill, category) && (isFound(skill) || skill.title.toLowerCase().includes(words)),
  );
  return (
    <>
      <IconButton
        ref={trigger}
        icon={Sparkles}
        label="Skill"
        actionId="chat.skills"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      />
      <Popover
        open={isOpen}
        onClose={() => setOpen(false)}
        anchor={trigger}
        label="Skill"
        side="top"
        align="start"
        width={340}
        className="composer-popover composer-skill-popover"
      >
        <header data-shared-capability-menu="skill">
          <Icon icon={Sparkles} />
          <strong>Skill</strong>
        </header>
        <div className="composer-skill-filter">
          <CatalogSearchField value={query} onChange={setQuery} placeholder="搜索Skill" />
          <SettingsSelect
            label="分类"
            compact
            value={category}
            options={SKILL_CATEGORIES.map((each) => ({ value: each, label: each }))}
            onChange={setCategory}
          />
        </div>
        {/* biome-ignore lint/a11y/useSemanticElements: a list of buttons is no form */}
        <div
          className="composer-skill-list"
          role="group"
          aria-label="Skill"
          aria-description={t('选择Skill后会添加到当前输入，Agent将按照Skill的说明完成任务。')}
        >
          {shown?.map((skill) => {
            // The name is the row's key and what onPick receives; the translated title is only
            // shown.
            const { name, title, summary, cover } = skill;
            return (
              <button
                key={name}
                type="button"
                onMouseEnter={({ currentTarget }) => hovered.showPreview(skill, currentTarget)}
                onMouseLeave={hovered.scheduleClose}
                onFocus={({ currentTarget }) => hovered.showPreview(skill, currentTarget)}
                onBlur={hovered.scheduleClose}
                onClick={() => {
                  // The popover closes before the name is handed on to the message field.
                  setOpen(false);
                  onPick(name);
                }}
              >
                {cover ? <img src={cover} alt="" loading="lazy" /> : <Icon icon={Sparkles} />}
                <span>
                  <strong>{t(title)}</strong> /{name}
                  <small>{t(summary)}</small>
                </span>
              </button>
            );
          })}
          {shown?.length === 0 && <p>{t(query ? '没有匹配的内容' : '没有已安装的 Skill')}</p>}
          {offered.filter(isFound).map(({ name, summary, sourceUrl }) => (
            <div key={`${sourceUrl} ${name}`} className="composer-skill-offer">
              <span>
                <strong>{name}</strong>
                <small>{summary}</small>
              </span>
              <IconButton
                icon={Download}
                label="安装"
                disabled={isBusy}
                onClick={() =>
                  void guarded(async () => {
                    // Name and source address go together, as the market may list one name from
                    // several sources; the row's key joins them for the same reason.
                    await getLocalBackend().skillMarketInstall({ name, sourceUrl });
                    // Reading again moves the skill from the offers to the installed ones. If the
                    // install throws, this is skipped and the offer stays.
                    await read();
                  })
                }
              />
            </div>
          ))}
        </div>
        <footer>
          <input
            ref={picker}
            type="file"
            accept=".md,.markdown"
            hidden
            data-testid="skill-file"
            onChange={(event) => void onFile(event)}
          />
          <Button size="s" look="quiet" icon={FileUp} busy={isBusy} onClick={() => picker.current?.click()}>
            {t('从文件导入')}
          </Button>
          <small role="status">{problem ? <SaidText said={problem} /> : status}</small>
        </footer>
      </Popover>
      <SkillHoverPreview
        state={isOpen ? hovered.preview : undefined}
        onMouseEnter={hovered.cancelClose}
        onMouseLeave={hovered.scheduleClose}
      />
    </>
  );
}
