/*
 * Offers the ways into a new or existing project: a composer, and tabs of cards below it. The
 * cards of each tab are brought into one shape, so paging and drawing are the same for all of
 * them. Ideas, workflows and models lead to begin, which only fills the composer; a skill card
 * selects the skill there, and a project card opens its project. Composer and cards work on the
 * same creation object. Skills and workflows are read from the backend when their tab is chosen.
 */
import { Sparkles } from 'lucide-react';
import { useEffect, useState } from 'react';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { BEGINNINGS, shownTitle } from '../../agent/intent/own-words.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useLanguage, useTranslate } from '../../i18n/language.tsx';
import { dayText } from '../../i18n/times.ts';
import { Button } from '../../ui/controls/button.tsx';
import { CatalogPager } from '../../ui/controls/catalog.tsx';
import { useCatalogPage } from '../../ui/controls/catalog-pages.ts';
import { EmptyState } from '../../ui/controls/empty-state.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import { Tabs } from '../../ui/controls/tabs.tsx';
import { ProjectCover } from '../catalog/projects/project-cover.tsx';
import { openShellView } from '../layout/use-shell-view.ts';
import { useProjectCatalog } from '../use-workspace.ts';
import type { Workspace } from '../workspace.ts';
import { HomeComposer } from './home-composer.tsx';
import './home-page.css';
import { catalogErrorMessage } from './home-texts.ts';
import { type LandingCard, LandingCatalogCard, type LandingView } from './landing-card.tsx';
import { PagedCatalogDialog } from './paged-catalog-dialog.tsx';
import showcase from './showcase.json' with { type: 'json' };
import { parseShowcaseCatalog } from './showcase-catalog.ts';
import { type StartCreation, useHomeCreation } from './use-home-creation.ts';
import { useModelCards } from './use-model-cards.ts';
import { useSampleProject } from './use-sample-project.ts';
import { useShowcaseDialog } from './use-showcase-dialog.ts';

const TABS: readonly { value: LandingView; label: string }[] = [
  { value: 'showcase', label: '精选' },
  { value: 'projects', label: '项目' },
  { value: 'skills', label: 'Skill' },
  { value: 'workflows', label: '工作流' },
  { value: 'models', label: '本地模型' },
];
const PAGE = 8;
/**
 * Parsed once when the module loads, not on each render.
 */
const IDEAS = parseShowcaseCatalog(showcase);

export interface HomePageProps {
  /**
   * Only sets the attribute on the main element. The hooks go on running, so the prompt and the
   * chosen tab survive while the page is hidden.
   */
  hidden: boolean;
  workspace: Workspace;
  onStartCreation: StartCreation;
  onOpenProject(projectId: string): void;
}

/** Where a new creation begins: with one's own words, or with something that is there. */
export function HomePage({ hidden, workspace, onStartCreation, onOpenProject }: HomePageProps) {
  const t = useTranslate();
  const language = useLanguage();
  // Shared by the composer and the cards; a second call would give the cards a prompt that the
  // composer doesn't show.
  const creation = useHomeCreation(onStartCreation);
  const dialog = useShowcaseDialog();
  const [view, setView] = useState<LandingView>('showcase');
  const { projects } = useProjectCatalog(workspace);
  const listed = useListed(view);
  const sample = useSampleProject(workspace, onOpenProject);
  // Starts nothing: the user can still change the text before sending it. The dialog is told to
  // close because the composer lies on the page behind it. The field is found by the
  // data-action-ui-id that HomeComposer sets, so the two must stay the same.
  const begin = (prompt: string) => {
    dialog.setOpen(false);
    creation.setPrompt(prompt);
    document.querySelector<HTMLElement>('[data-action-ui-id="home.prompt"]')?.focus();
  };
  const models = useModelCards(begin);
  // The model cards have their own source, whose absence is reported under the same code that a
  // failed list read falls back to. On the showcase and projects tabs nothing is read, so
  // listed.problem stays empty there.
  const problem = view === 'models' && models.isAway ? 'fetch' : listed.problem;
  const ideas: LandingCard[] = IDEAS.map(({ category, prompt, ...item }) => ({
    ...item,
    description: prompt,
    detail: category ?? '',
    actionLabel: '用它开始',
    // The prompt is translated here because it becomes the user's own text in the field, while the
    // card gets the untranslated one as its description.
    onActivate: () => begin(t(prompt)),
  }));
  // Built for every tab on each render, though only cards[view] is shown. Skills and workflows
  // both map listed.entries, which holds the list of just one tab, so their cards mean something
  // only while their own tab is open.
  const cards: Readonly<Record<LandingView, readonly LandingCard[]>> = {
    showcase: ideas,
    projects: [
      ...projects.map(
        ({ projectId, canonicalCanvasId: canvasId, title, updatedAt, revision, unavailable }) => ({
          id: projectId,
          title: title || projectId,
          detail: updatedAt ? dayText(updatedAt, language) : '',
          actionLabel: '打开',
          disabled: unavailable === true,
          art: <ProjectCover {...{ projectId, canvasId, revision, unavailable }} />,
          onActivate: () => onOpenProject(projectId),
        }),
      ),
      ...sample,
    ],
    skills: listed.entries.map(({ name, title, summary, cover }) => ({
      id: textOf(name),
      title: textOf(title) || textOf(name),
      description: textOf(summary),
      ...(textOf(cover) && { coverUrl: textOf(cover) }),
      actionLabel: '使用',
      // Leaves the prompt alone: a skill goes along with whatever the user writes.
      onActivate: () => creation.chooseSkill(textOf(name)),
    })),
    workflows: listed.entries.map(({ id, title, description }) => ({
      id: textOf(id),
      title: textOf(title) || textOf(id),
      description: textOf(description),
      actionLabel: '使用',
      // A workflow is not opened from here; its title is set into a ready sentence that lands in
      // the composer.
      onActivate: () => begin(t(BEGINNINGS.workflow, { title: shownTitle(textOf(title)) })),
    })),
    models: models.cards,
  };
  const shown = useCatalogPage(cards[view], view, PAGE);
  // Waits for isRead, or the hint that no skill is installed would flash up while the list is
  // still being read. A failed read shows its problem instead.
  const isEmpty = view === 'skills' && listed.isRead && !problem && cards.skills.length === 0;
  return (
    <main className="home-page" hidden={hidden}>
      <h1>{t('想创作什么？')}</h1>
      <HomeComposer creation={creation} />
      <div className="home-tabs">
        <Tabs
          label="从这里开始"
          items={TABS}
          value={view}
          onChange={(next) => setView(next as LandingView)}
        />
        <span>
          <Button look="quiet" size="s" onClick={() => dialog.setOpen(true)}>
            {t('看看灵感')}
          </Button>
          <Button look="quiet" size="s" actionId="home.creations" onClick={() => openShellView('projects')}>
            {t('查看全部创作')}
          </Button>
        </span>
      </div>
      {problem && <p role="alert">{catalogErrorMessage(view, problem, t)}</p>}
      {isEmpty && (
        <EmptyState
          icon={Sparkles}
          title="没有已安装的 Skill"
          action={
            <Button size="s" onClick={() => openShellView('skills')}>
              {t('去能力市场看看')}
            </Button>
          }
        />
      )}
      <div className="landing-cards">
        {shown.items.map((card) => (
          <LandingCatalogCard key={card.id} card={card} view={view} />
        ))}
      </div>
      <CatalogPager {...shown} label="从这里开始" />
      <PagedCatalogDialog
        open={dialog.open}
        onClose={() => dialog.setOpen(false)}
        title="灵感"
        items={dialog.randomize(ideas)}
        renderItem={(card) => <LandingCatalogCard key={card.id} card={card} view="showcase" animated />}
        footer={
          <span className="home-startup">
            {t('启动后显示')}
            <SettingsSwitch
              label="启动后显示"
              checked={dialog.showOnStartup}
              onChange={dialog.setShowOnStartup}
            />
          </span>
        }
      />
    </main>
  );
}

/**
 * Also the state to which a change of tab returns, so that an old list or problem doesn't stay
 * under the new tab.
 */
const UNREAD = { entries: [] as Record<string, unknown>[], isRead: false, problem: '' };

/** Of the lists that the services keep. */
function useListed(view: LandingView) {
  const [listed, setListed] = useState(UNREAD);
  useEffect(() => {
    // Belongs to one run of the effect; the cleanup turns it off when the tab changes or the page
    // goes away.
    let isCurrent = true;
    setListed(UNREAD);
    const backend = getLocalBackend();
    // Stays undefined for showcase, projects and models, which ask the backend for nothing here
    // but still pass through the same handlers.
    const read =
      view === 'skills'
        ? backend.skillCatalog()
        : view === 'workflows'
          ? backend.workflowCatalog()
          : undefined;
    Promise.resolve(read).then(
      (answer) => {
        // One reader serves both catalogs: the list is taken from skills if the answer has it,
        // else from workflows. Entries that aren't objects are dropped, since the cards
        // destructure them.
        const { skills, workflows } = objectOf(answer);
        const entries = listOf(skills ?? workflows).filter(isObject);
        if (isCurrent) setListed({ entries, isRead: true, problem: '' });
      },
      (error) => isCurrent && setListed({ ...UNREAD, problem: messageOf(failureOf(error)) || 'fetch' }),
    );
    // A request can't be called back, only ignored: if the skills answer after the user has moved
    // on to workflows, their entries must not appear as workflows.
    return () => {
      isCurrent = false;
    };
  }, [view]);
  return listed;
}
