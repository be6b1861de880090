/*
 * Shows the plugin packages as cards and lets the user switch them for the current project, remove
 * them, import a workflow template or add a program. The list is read first and the project's
 * on/off states after it, with a kept snapshot filling the page meanwhile. Each change goes
 * through run of the shared page action, which carries the busy key and the message. Installing,
 * removing and switching also send a window event, so that listeners elsewhere learn of the
 * change.
 */
import { Plus } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { failureOf, renamed, thrown } from '../../../../../config/contracts/failure.ts';
import {
  type ListedPluginPackage,
  type LocalizedText,
  localizedName,
} from '../../../../../config/contracts/plugins/plugin-packages.ts';
import { toBase64 } from '../../../../backend/binary-read.ts';
import { getLocalBackend } from '../../../../backend/local-backend.ts';
import { useLanguage, useTranslate } from '../../../../i18n/language.tsx';
import { PLUGINS_CHANGED } from '../../../../plugins/registry-sync.ts';
import { Button } from '../../../../ui/controls/button.tsx';
import { EmptyState } from '../../../../ui/controls/empty-state.tsx';
import { TextArea, TextField } from '../../../../ui/controls/field.tsx';
import { SettingsSelect } from '../../../../ui/controls/select.tsx';
import { confirmAction } from '../../../../ui/notices/alerts.ts';
import { Dialog } from '../../../../ui/surfaces/dialog.tsx';
import { PageMessages } from '../../catalog-page.tsx';
import { useNewest, usePageAction } from '../../page-action.ts';
import { PageDialog } from '../../page-dialog.tsx';
import { agreesToProgram } from '../agreed-program.ts';
import { keepSnapshot, keptSnapshot } from '../capability-snapshot.ts';
import { parseCliToolLines } from './cli-tool-lines.ts';

/**
 * A kind that is not listed here is shown under its own name.
 */
const KINDS: Readonly<Record<string, string>> = { ui: '编辑器', mcp: 'MCP 工具', cli: '命令行工具' };
/**
 * Holds the form as typed, all in strings; args and methods are split into lines only on
 * installing.
 */
const EMPTY = { kind: 'mcp', id: '', name: '', description: '', command: '', args: '', methods: '' };

/** Editors that came along, and programs with tools, are used in a project or not. */
const isSwitched = ({ kind, source, agentTools }: ListedPluginPackage): boolean =>
  kind === 'mcp' || kind === 'cli' ? agentTools.length > 0 : source === 'bundled';

/**
 * The action id for the switch button. User-added plugins use the toggle id, as they have a
 * separate uninstall button; for bundled ones, switching on counts as install and switching off as
 * uninstall.
 */
const switchId = (source: ListedPluginPackage['source'], isOn: boolean | undefined): string => {
  if (source === 'user') return 'plugin-market-toggle';
  return isOn ? 'plugin-market-uninstall' : 'plugin-market-install';
};

/**
 * Called only after the backend has accepted the change, so listeners that read again find the new
 * state.
 */
const told = (action: 'install' | 'remove' | 'toggle', id: string) =>
  window.dispatchEvent(new CustomEvent(PLUGINS_CHANGED, { detail: { action, id } }));

/** Editors and programs that came along or were added. Each is switched on for a project by itself. */
export function PluginsTab({ projectId }: { projectId: string }) {
  const t = useTranslate();
  const language = useLanguage();
  const action = usePageAction();
  const { run, fail } = action;
  const newest = useNewest();
  // The snapshot from an earlier read shows the list at once; without one the value is empty and
  // the page says it is loading.
  const [plugins, setPlugins] = useState(() =>
    keptSnapshot<readonly ListedPluginPackage[]>('capability:plugins'),
  );
  // An id with no entry counts as off, so a card offers to enable until its state has been read.
  const [enabled, setEnabled] = useState<Readonly<Record<string, boolean>>>({});
  const [shown, setShown] = useState<ListedPluginPackage | null>(null);
  // Null means the add dialog is closed; an object means it is open with these values.
  const [form, setForm] = useState<typeof EMPTY | null>(null);

  const read = useCallback(async () => {
    // Taken before the first await. Should another read begin meanwhile, for instance for another
    // project, isNewest turns false and this one stops writing to the state.
    const isNewest = newest();
    const backend = getLocalBackend();
    try {
      if (!backend.offers('pluginList')) throw new Error('plugin_list_unavailable');
      const { plugins: found } = await backend.pluginList();
      if (!isNewest()) return;
      keepSnapshot('capability:plugins', found);
      // The cards appear before the project states are known, as those need one more request for
      // each switchable plugin.
      setPlugins(found);
      const states = await Promise.all(
        found.filter(isSwitched).map(async ({ id }) => {
          // Project state is stored under the id with a 'plugin:' prefix, while the enabled map
          // here uses the bare id.
          const state = await backend.projectPluginState({ projectId, pluginId: `plugin:${id}` });
          // Only an explicit false means off; a plugin for which the project has no state is on.
          return [id, state?.enabled !== false] as const;
        }),
      );
      // Asked again, because a newer read may have started while the states were coming in.
      if (isNewest()) setEnabled(Object.fromEntries(states));
    } catch (error) {
      if (!isNewest()) return;
      // A list already on show is kept when reading fails; an unread one becomes empty, which ends
      // the loading state.
      setPlugins((now) => now ?? []);
      fail(failureOf(error));
    }
  }, [projectId, newest, fail]);
  useEffect(() => void read(), [read]);

  // English uses the en-US text if it isn't empty; any other case is left to localizedName, with
  // the fallback passed along.
  const textIn = (text: LocalizedText, otherwise: string) =>
    (language === 'en' && text['en-US']) || localizedName(text, otherwise);

  // The bare id is the busy key, by which the card finds out that its own buttons should say they
  // are working.
  const setInProject = ({ id }: ListedPluginPackage, isOn: boolean) =>
    run(id, async () => {
      const backend = getLocalBackend();
      // Without a project there is nothing to store the switch in, so it fails before asking the
      // backend.
      if (!projectId) throw new Error('plugin_authority_unavailable');
      // The revision just read goes back with the change, so the backend can refuse if the project
      // has moved on in between.
      const { revision: expectedRevision } = await backend.projectOpen({ projectId });
      const pluginId = `plugin:${id}`;
      const answer = await backend.projectSetPluginEnabled({
        projectId,
        pluginId,
        enabled: isOn,
        expectedRevision,
      });
      // A revision conflict is given a name of its own here, so the user reads a message about the
      // plugin's state.
      if (!answer.ok) throw thrown(renamed(answer, { revision_conflict: 'plugin_state_overtaken' }));
      // Changed only after the backend agreed; a refused switch leaves the button as it was.
      setEnabled((now) => ({ ...now, [id]: isOn }));
      told('toggle', id);
      return t(isOn ? '已启用插件 {id}' : '已禁用插件 {id}', { id });
    });
  const uninstall = async ({ id, name }: ListedPluginPackage) => {
    // Asked outside run, so the page isn't marked busy while the question is open, and a refusal
    // leaves no message.
    const isSure = await confirmAction({
      title: '卸载插件',
      text: textIn(name, id),
      confirmLabel: '卸载',
      danger: true,
    });
    if (!isSure) return;
    await run(id, async () => {
      // The backend may keep the plugin's files; if it names a folder, the message tells the user
      // where they are.
      const { keptIn } = await getLocalBackend().pluginRemove({ id });
      told('remove', id);
      await read();
      return keptIn
        ? t('已卸载插件 {id}，它的文件保留在 {folder}', { id, folder: keptIn })
        : t('已卸载插件 {id}', { id });
    });
  };
  // Only the first template is imported; a plugin without templates does nothing.
  const importWorkflow = ({ id, workflowTemplates: [template] }: ListedPluginPackage) =>
    template &&
    run(`workflow ${id}`, async () => {
      // The last part of the path becomes the file name: 'flows/cut.json' gives 'cut.json'. A path
      // ending in a slash gives an empty part, and the name is then made from the plugin id.
      const filename = template.path.split('/').at(-1) || `${id}-workflow.json`;
      await getLocalBackend().workflowImport({ filename, dataBase64: await toBase64(template.content) });
      return t('已导入 {id} 的工作流模板', { id });
    });
  const install = () =>
    run('install', async () => {
      // The form is set here because installing is started from the dialog, which is open only
      // while there is one.
      const { kind, description, args: lines, methods, ...typed } = form!;
      const [id, name, command] = [typed.id.trim(), typed.name.trim(), typed.command.trim()];
      if (!id || !name || !command) throw new Error('plugin_form_incomplete');
      // One argument per line, trimmed, with blank lines dropped. Spaces inside a line don't split
      // it, so '--title My film' stays a single argument.
      const args = lines
        .split('\n')
        .map((line) => line.trim())
        .filter(Boolean);
      // Parsed before the user is asked to agree, so a mistyped tool line fails first. For other
      // kinds the methods text is ignored, even if it was filled in before the kind was changed.
      const tools = kind === 'cli' ? parseCliToolLines(methods) : undefined;
      // Declining ends the action without a message and leaves the form open with what was typed.
      if (!(await agreesToProgram({ command, args }))) return undefined;
      // An empty description is replaced by the name, and agent is sent only for command line
      // tools.
      await getLocalBackend().pluginInstall({
        id,
        kind,
        name,
        description: description.trim() || name,
        command,
        args,
        ...(tools && { agent: { methods: tools } }),
      });
      told('install', id);
      // read handles its own failures, so the dialog still closes when the plugin was added but
      // the list could not be refreshed.
      await read();
      setForm(null);
      return t('已添加插件 {id}', { id });
    });

  // One running action disables the buttons of all cards, so two changes don't overlap.
  const isBusy = action.busy !== '';
  // Merges a change into the latest form and does nothing once the dialog is closed.
  const set = (change: Partial<typeof EMPTY>) => setForm((now) => now && { ...now, ...change });
  return (
    <>
      <div className="catalog-tools">
        <Button icon={Plus} actionId="catalog.plugin.add" onClick={() => setForm(EMPTY)}>
          {t('添加插件')}
        </Button>
        {!form && <PageMessages action={action} />}
      </div>
      {!plugins?.length && (
        <EmptyState tone={plugins ? 'default' : 'loading'} title={plugins ? '还没有插件' : '正在读取插件…'} />
      )}
      <ul className="catalog-grid-plain">
        {plugins?.map((plugin) => {
          // A package without a kind is shown as an editor.
          const { id, kind = 'ui', source, version } = plugin;
          const isRunning = action.busy === id;
          // Importing has a key of its own, so the switch and uninstall buttons of the same card
          // keep their usual labels meanwhile.
          const isImporting = action.busy === `workflow ${id}`;
          const label = (text: string) => t(isRunning ? '处理中…' : text);
          return (
            <li
              key={id}
              data-action-ui-id="plugin-market-list-item"
              data-plugin-id={id}
              data-plugin-kind={kind}
              data-plugin-source={source}
            >
              <article className="catalog-card" data-action-ui-id="plugin-market-card">
                <h2 dir="auto">{textIn(plugin.name, id)}</h2>
                <p>{t(KINDS[kind] ?? kind)}</p>
                <p className="catalog-card-text">{textIn(plugin.description, '')}</p>
                <p>
                  {t(source === 'bundled' ? '内置' : '自添加')} · v{version}
                </p>
                <footer>
                  <Button
                    size="s"
                    disabled={isBusy}
                    actionId="plugin-market-detail"
                    onClick={() => setShown(plugin)}
                  >
                    {t('详情')}
                  </Button>
                  {isSwitched(plugin) && (
                    <Button
                      size="s"
                      disabled={isBusy}
                      actionId={switchId(source, enabled[id])}
                      onClick={() => void setInProject(plugin, !enabled[id])}
                    >
                      {label(enabled[id] ? '禁用' : '启用')}
                    </Button>
                  )}
                  {source === 'user' && (
                    <Button
                      size="s"
                      disabled={isBusy}
                      actionId="plugin-market-uninstall"
                      onClick={() => void uninstall(plugin)}
                    >
                      {label('卸载')}
                    </Button>
                  )}
                  {plugin.workflows.length > 0 && (
                    <Button
                      size="s"
                      busy={isImporting}
                      disabled={isBusy}
                      actionId="plugin-market-workflow"
                      onClick={() => void importWorkflow(plugin)}
                    >
                      {t(isImporting ? '导入中…' : '查看工作流')}
                    </Button>
                  )}
                </footer>
              </article>
            </li>
          );
        })}
      </ul>
      <Dialog
        open={shown !== null}
        title={shown ? textIn(shown.name, shown.id) : ''}
        onClose={() => setShown(null)}
      >
        {shown && (
          <>
            <p>{textIn(shown.description, '')}</p>
            {shown.command && <p className="market-files">{[shown.command, ...shown.args].join(' ')}</p>}
            <ul className="catalog-rows">
              {shown.agentTools.map(({ name, description, mutates }) => (
                <li key={name}>
                  <span>
                    <strong>{name}</strong> {description}
                  </span>
                  <span>{t(mutates ? '写入' : '只读')}</span>
                </li>
              ))}
            </ul>
          </>
        )}
      </Dialog>
      <PageDialog
        open={form !== null}
        title="添加插件"
        size="m"
        action={action}
        confirmLabel="添加"
        actionId="catalog.plugin.dialog"
        onConfirm={() => void install()}
        onClose={() => setForm(null)}
      >
        {form && (
          <div className="catalog-form">
            <SettingsSelect
              label="插件类型"
              value={form.kind}
              options={[
                { value: 'mcp', label: 'MCP 工具' },
                { value: 'cli', label: '命令行工具' },
              ]}
              actionUiId="catalog.plugin.kind"
              onChange={(kind) => set({ kind })}
            />
            <TextField
              label="插件 ID"
              value={form.id}
              actionId="catalog.plugin.id"
              onValueChange={(id) => set({ id })}
            />
            <TextField
              label="显示名称"
              value={form.name}
              actionId="catalog.plugin.name"
              onValueChange={(name) => set({ name })}
            />
            <TextField
              label="描述"
              value={form.description}
              onValueChange={(description) => set({ description })}
            />
            <TextField
              label="启动命令"
              value={form.command}
              actionId="catalog.plugin.command"
              onValueChange={(command) => set({ command })}
            />
            <TextArea
              label="参数"
              hint="每行一个参数"
              rows={2}
              value={form.args}
              onValueChange={(args) => set({ args })}
            />
            {form.kind === 'cli' && (
              <TextArea
                label="Agent 工具"
                hint="每行一个：工具名 | 读/写 | 说明"
                rows={3}
                value={form.methods}
                actionId="catalog.plugin.methods"
                onValueChange={(methods) => set({ methods })}
              />
            )}
          </div>
        )}
      </PageDialog>
    </>
  );
}
