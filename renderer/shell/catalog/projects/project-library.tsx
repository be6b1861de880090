/*
 * Shows the project library: a grid of cards that can be searched and sorted, a menu for each
 * card, and one dialog for creating, renaming, grouping and removing. The menu and the create
 * button only set editing, which opens the dialog; commit then turns it into one run of the page
 * action. Success closes the dialog, failure leaves it open with the reason. Page and dialog share
 * that action, so the page's own line is blanked while the dialog is open. The list comes from the
 * workspace catalog, which is reloaded on a timer.
 */
import { EllipsisVertical, FolderInput, PackageMinus, Pencil, Plus, TriangleAlert } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { MAX_GROUP_NAME_LENGTH } from '../../../../config/contracts/limits.ts';
import type { ProjectSummary } from '../../../../config/contracts/project-answers.ts';
import { CanvasAssetGrid } from '../../../canvas-view/assets/canvas-asset-grid.tsx';
import { useLanguage, useTranslate } from '../../../i18n/language.tsx';
import { dayText } from '../../../i18n/times.ts';
import { Button } from '../../../ui/controls/button.tsx';
import { CatalogSearchField } from '../../../ui/controls/catalog.tsx';
import { EmptyState } from '../../../ui/controls/empty-state.tsx';
import { TextField } from '../../../ui/controls/field.tsx';
import { Icon } from '../../../ui/controls/icon.tsx';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../../ui/controls/select.tsx';
import { Menu, pointAnchor } from '../../../ui/surfaces/menu.tsx';
import type { Anchor } from '../../../ui/surfaces/use-popover-placement.ts';
import { projectFailure } from '../../projects/project-failure.ts';
import { useProjectCatalog } from '../../use-workspace.ts';
import type { Workspace } from '../../workspace.ts';
import { CatalogPage } from '../catalog-page.tsx';
import { usePageAction } from '../page-action.ts';
import { PageDialog } from '../page-dialog.tsx';
import { createNamedProject } from './create-project.ts';
import { listedProjects, type ProjectOrder } from './listed-projects.ts';
import { ProjectCover } from './project-cover.tsx';

export interface ProjectLibraryProps {
  workspace: Workspace;
  onOpenProject(projectId: string): void;
}

/**
 * What the dialog is at work on; a null state means it is closed. value is the text in the field,
 * which remove carries without using. The project is the summary from when the menu was opened and
 * a later reload doesn't replace it, so commit takes no more than its id.
 */
type Editing =
  | { mode: 'create'; value: string }
  | { mode: 'name' | 'group'; project: ProjectSummary; value: string }
  | { mode: 'remove'; project: ProjectSummary; value: string };

const ORDERS: readonly { value: ProjectOrder; label: string }[] = [
  { value: 'newest', label: '最近修改' },
  { value: 'name', label: '按名称' },
];
/**
 * Both tables need an entry for each mode of Editing. While the dialog is closed they are read
 * with 'create', since title and label are passed even then.
 */
const TITLES = { create: '新建项目', name: '重命名项目', group: '移入项目组', remove: '移出项目库' };
const CONFIRMS = { create: '新建', name: '保存', group: '移动', remove: '移出' };
const RELOAD_MS = 5000;
const NO_ANCHOR = pointAnchor(0, 0);

/** Every project with its picture: to open, to name, to sort into groups. */
export function ProjectLibrary({ workspace, onOpenProject }: ProjectLibraryProps) {
  const t = useTranslate();
  const language = useLanguage();
  const catalog = useProjectCatalog(workspace);
  const { projects, projectCatalogState } = catalog;
  const action = usePageAction();
  const [search, setSearch] = useState('');
  const [order, setOrder] = useState<ProjectOrder>('newest');
  const [group, setGroup] = useState('');
  const [editing, setEditing] = useState<Editing | null>(null);
  const [menu, setMenu] = useState<{ project: ProjectSummary; anchor: Anchor } | null>(null);
  // A project with an empty or missing group adds nothing, because flatMap flattens the empty
  // array away.
  const groups = useMemo(
    () => [...new Set(projects.flatMap(({ groupName }) => groupName || []))].sort(),
    [projects],
  );
  // A chosen group can vanish when its last project is moved out. The filter then falls back to ''
  // and shows all groups instead of an empty grid, while the choice stays in state and applies
  // again if the group returns.
  const shown = useMemo(
    () => listedProjects(projects, { search, order, group: groups.includes(group) ? group : '' }),
    [projects, search, order, group, groups],
  );
  // The last status and error are cleared first, so that the dialog doesn't open with the message
  // of an earlier action.
  const edit = (next: Editing) => {
    action.fail(null);
    setEditing(next);
  };

  // A hidden window skips its turn and catches up at the next one after it is shown. The timer
  // belongs to the workspace, so a change of workspace stops the old one.
  useEffect(() => {
    // Phones and integrations make projects too, and nothing tells of them.
    const timer = setInterval(() => document.hidden || workspace.catalog.reloadProjectCatalog(), RELOAD_MS);
    return () => clearInterval(timer);
  }, [workspace]);

  // Runs from the dialog's button and from Enter in the field. It works on editing as of this
  // render, so text changed while the work runs doesn't alter it.
  const commit = () => {
    if (!editing) return;
    const value = editing.value.trim();
    // Enter comes here without passing the button's isReady, so the check is made again. A blank
    // value is valid for a group, where it means none, and for remove, which has no text.
    if (!value && (editing.mode === 'create' || editing.mode === 'name')) return;
    const work = async (): Promise<string | undefined> => {
      if (editing.mode === 'create') {
        // Taken from the store before anything is made, so that the id that comes back can be told
        // from those that existed.
        const known = new Set(workspace.catalog.state.getState().projects.map(({ projectId }) => projectId));
        // value is already trimmed, which the check for a taken name relies on, as it trims only
        // the existing titles.
        const projectId = await createNamedProject(value, {
          projects,
          // With p1 open and listed, an answer of p1 becomes '', and createNamedProject throws
          // project_not_created before it renames; otherwise the open project would get the new
          // name. An unlisted p2 goes on to be renamed.
          async onCreateProject() {
            const made = await catalog.createProject({ activate: false });
            // Who stays in an unsaved editor is answered the project that is open.
            return known.has(made) ? '' : made;
          },
          onRenameProject: catalog.renameProject,
        });
        // Reached only after both making and naming succeed; a project that was made but couldn't
        // be named isn't opened, and the dialog tells why.
        onOpenProject(projectId);
        return undefined;
      }
      const { projectId } = editing.project;
      if (editing.mode === 'name') {
        await catalog.renameProject(projectId, value);
        return t('项目名称已更新');
      }
      if (editing.mode === 'group') {
        await catalog.setProjectGroup(projectId, value);
        return value ? t('已移动到“{group}”', { group: value }) : t('已移到未分组');
      }
      // Only remove is left here, because the other modes have returned. A new mode without its
      // own branch would end up quarantining the project.
      await catalog.quarantineProject(projectId);
      return t('项目已移出项目库，本地文件保留在隔离目录');
    };
    // run answers false both when the work failed and when another action is still under way; in
    // either case the dialog stays open with its text.
    void action.run(editing.mode, work, projectFailure).then((isDone) => isDone && setEditing(null));
  };

  // An absent or zero date gives '', which the card's filter leaves out together with its
  // separator.
  const dateOf = ({ updatedAt }: ProjectSummary) => (updatedAt ? dayText(updatedAt, language) : '');
  // Falls back to the id just as listedProjects does for searching and sorting, so the order fits
  // the names shown.
  const titleOf = (project: ProjectSummary) => project.title || project.projectId;
  const menuProject = menu?.project;
  return (
    <CatalogPage
      view="projects"
      title="项目库"
      action={editing ? { status: '', error: null } : action}
      actions={
        <Button
          look="primary"
          icon={Plus}
          actionId="catalog.project.create"
          onClick={() => edit({ mode: 'create', value: '' })}
        >
          {t('新建项目')}
        </Button>
      }
    >
      <div className="catalog-tools">
        <CatalogSearchField
          value={search}
          placeholder="搜索项目"
          actionUiId="catalog.project.search"
          onChange={setSearch}
        />
        {groups.length > 0 && (
          <SettingsSelect
            label="项目组"
            value={group}
            options={[{ value: '', label: '全部' }, ...groups.map((name) => ({ value: name, label: name }))]}
            onChange={setGroup}
          />
        )}
        <SettingsSelect
          label="排序"
          value={order}
          options={ORDERS}
          onChange={(value) => setOrder(value as ProjectOrder)}
        />
      </div>
      {shown.length === 0 ? (
        <EmptyState
          tone={
            projectCatalogState === 'loading'
              ? 'loading'
              : projectCatalogState === 'error'
                ? 'error'
                : 'default'
          }
          title={
            projectCatalogState === 'loading'
              ? '正在读取项目…'
              : projectCatalogState === 'error'
                ? '项目列表暂时无法读取'
                : projects.length > 0
                  ? '没有符合条件的项目'
                  : '还没有项目'
          }
        />
      ) : (
        <CanvasAssetGrid
          items={shown}
          itemKey={({ projectId }) => projectId}
          className="catalog-grid"
          resetKey={JSON.stringify([search, order, group])}
          minItemWidth={220}
          estimateHeight={(width) => width * 0.75 + 72}
          actionUiId="catalog.project.list"
        >
          {(project) => (
            <article className="catalog-card" data-project-id={project.projectId}>
              <button
                type="button"
                className="catalog-card-open"
                aria-label={t('打开“{name}”', { name: titleOf(project) })}
                disabled={project.unavailable}
                onClick={() => onOpenProject(project.projectId)}
              >
                <ProjectCover
                  projectId={project.projectId}
                  canvasId={project.canonicalCanvasId}
                  revision={project.revision}
                  unavailable={project.unavailable}
                  placeholder={project.unavailable && <Icon icon={TriangleAlert} size="hero" />}
                />
              </button>
              <div className="catalog-card-head">
                <div>
                  <h2 dir="auto" title={titleOf(project)}>
                    {titleOf(project)}
                  </h2>
                  <p dir="auto">
                    {project.unavailable
                      ? t(projectFailure(project.error ?? 'project_unavailable'))
                      : [project.groupName, dateOf(project)].filter(Boolean).join(' · ')}
                  </p>
                </div>
                <IconButton
                  icon={EllipsisVertical}
                  label="更多操作"
                  aria-haspopup="menu"
                  disabled={action.busy !== ''}
                  actionId="catalog.project.menu"
                  onClick={({ currentTarget }) => setMenu({ project, anchor: { current: currentTarget } })}
                />
              </div>
            </article>
          )}
        </CanvasAssetGrid>
      )}
      <Menu
        open={menu !== null}
        anchor={menu?.anchor ?? NO_ANCHOR}
        label={menuProject ? titleOf(menuProject) : ''}
        onClose={() => setMenu(null)}
        entries={
          menuProject?.unavailable
            ? [
                {
                  id: 'remove',
                  label: '移出项目库…',
                  icon: PackageMinus,
                  // Removal is offered only for an unavailable project, and it is the one entry
                  // such a project gets.
                  onSelect: () => edit({ mode: 'remove', project: menuProject, value: '' }),
                },
              ]
            : menuProject
              ? [
                  {
                    id: 'name',
                    label: '重命名',
                    icon: Pencil,
                    // Starts from the title as shown, so an untitled project offers its id,
                    // selected on focus and ready to be typed over.
                    onSelect: () => edit({ mode: 'name', project: menuProject, value: titleOf(menuProject) }),
                  },
                  {
                    id: 'group',
                    label: '移入项目组…',
                    icon: FolderInput,
                    // Starts from the present group. Clearing 'A' and confirming sends '', which
                    // leaves the project ungrouped.
                    onSelect: () =>
                      edit({ mode: 'group', project: menuProject, value: menuProject.groupName ?? '' }),
                  },
                ]
              : []
        }
      />
      <PageDialog
        open={editing !== null}
        title={TITLES[editing?.mode ?? 'create']}
        action={action}
        confirmLabel={CONFIRMS[editing?.mode ?? 'create']}
        isReady={Boolean(editing?.value.trim()) || editing?.mode === 'group' || editing?.mode === 'remove'}
        actionId="catalog.project.dialog"
        onConfirm={commit}
        onClose={() => setEditing(null)}
      >
        {editing?.mode === 'remove' ? (
          <p>
            {titleOf(editing.project)}
            <br />
            {t('无法读取的项目不再显示，其文件原样保留。')}
          </p>
        ) : (
          editing && (
            <div className="catalog-form">
              <TextField
                label={editing.mode === 'group' ? '项目组名称' : '项目名称'}
                hint={editing.mode === 'group' ? '留空则移出项目组。' : undefined}
                value={editing.value}
                maxLength={editing.mode === 'group' ? MAX_GROUP_NAME_LENGTH : 120}
                actionId="catalog.project.name"
                data-initial-focus=""
                onFocus={({ target }) => target.select()}
                onEnter={commit}
                onValueChange={(value) => setEditing({ ...editing, value })}
              />
              {editing.mode === 'group' && groups.length > 0 && (
                <div className="catalog-tools">
                  {groups.map((name) => (
                    <Button key={name} size="s" onClick={() => setEditing({ ...editing, value: name })}>
                      {name}
                    </Button>
                  ))}
                </div>
              )}
            </div>
          )
        )}
      </PageDialog>
    </CatalogPage>
  );
}
