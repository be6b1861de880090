/*
 * Shows the connectors as cards, with one dialog for the details of a connector and another to add
 * one, by hand or from a JSON file. The list, its messages and the trial results come from
 * useConnectors; what the user sets off goes through the one page action, whose busy state
 * disables the buttons that would change something. Adding checks for a taken id, asks about the
 * program, saves the key and creates the connector, in that order. After each change the list is
 * read again, and the cards and the open details follow from it.
 */
import { FileJson, Plus, RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ConnectorSummary } from '../../../../../config/contracts/agents/connector-answers.ts';
import {
  CONNECTOR_TRANSPORTS,
  connectorCredentialEnvironmentName,
  isCatalogAdapterId,
} from '../../../../../config/contracts/agents/connector-contract.ts';
import { failureOf } from '../../../../../config/contracts/failure.ts';
import { objectOf } from '../../../../../config/contracts/json-values.ts';
import { withScheme } from '../../../../../config/contracts/values/with-scheme.ts';
import { getLocalBackend } from '../../../../backend/local-backend.ts';
import { useFilePicker } from '../../../../canvas-view/assets/use-file-picker.tsx';
import { useTranslate } from '../../../../i18n/language.tsx';
import type { Translate } from '../../../../i18n/translate.ts';
import { Button } from '../../../../ui/controls/button.tsx';
import { EmptyState } from '../../../../ui/controls/empty-state.tsx';
import { TextArea, TextField } from '../../../../ui/controls/field.tsx';
import { SettingsSelect } from '../../../../ui/controls/select.tsx';
import { Dialog } from '../../../../ui/surfaces/dialog.tsx';
import { openSettings } from '../../../../ui/text/said-text.tsx';
import { PageMessages } from '../../catalog-page.tsx';
import { type PageAction, usePageAction } from '../../page-action.ts';
import { PageDialog } from '../../page-dialog.tsx';
import { agreesToProgram } from '../agreed-program.ts';
import {
  EMPTY_CONNECTOR,
  isComplete,
  linesOf,
  type ReadConnector,
  readConnectorFile,
  startOf,
  toldHeaders,
} from './connector-draft.ts';
import { createWithKey, keepsKeys, ReplacedKey } from './connector-key.tsx';
import { switchConnector } from './switched-connector.ts';
import { type HostApplication, useConnectors } from './use-connectors.ts';

/**
 * What the add dialog holds while it is edited. The args here are the text of the input, one
 * argument on each line, and take the place of draft.args when the connector is created. A script
 * path has a field of its own, so this text holds only what follows it.
 */
interface ConnectorForm extends ReadConnector {
  args: string;
  /**
   * Empty for a form that is filled in by hand; otherwise shown at the top of the dialog.
   */
  fileName: string;
  /** Of a service. */
  key: string;
}

/**
 * The start of each form, also of one that a file fills, so no key or script path is left over
 * from the form before. It is shared and must not be changed in place: the setters below copy it.
 */
const NEW: ConnectorForm = {
  ...{ draft: EMPTY_CONNECTOR, enabled: true, scriptPath: '' },
  ...{ args: '', fileName: '', key: '' },
};
/**
 * Needs an entry for each scope a connector can have, since the cards look it up without a
 * fallback.
 */
const SCOPES = {
  'remote-service': '云端 / Web MCP',
  'local-tool': '本地工具',
  'local-application': '本地应用',
};

/** Other programs that the agent may call. */
export function ConnectorsTab() {
  const t = useTranslate();
  const { listed, message, tests, read, test } = useConnectors();
  const action = usePageAction();
  const { run } = action;
  const [form, setForm] = useState<ConnectorForm | null>(null);
  // Only the id is kept, and the connector is looked up in the current list on each render. So the
  // open dialog shows fresh data after a change, and closes by itself when its connector has been
  // removed.
  const [shownId, setShownId] = useState('');
  // A host application belongs to the connector with the same id. While the list isn't there, or
  // without a match, this is undefined, and isReady and statusOf have to cope with that.
  const applicationOf = ({ id }: ConnectorSummary) => listed?.applications.find((each) => each.id === id);
  const shown = listed?.connectors.find(({ id }) => id === shownId);
  const isBusy = action.busy !== '';
  // Nothing happens when no file was picked. Reading runs as a page action, so a refused file ends
  // it before setForm and the form stays as it was.
  const picker = useFilePicker(([file]) => {
    if (!file) return;
    void run('file', async () => {
      const found = readConnectorFile(await file.text());
      // The order of the spreads matters: found replaces the defaults, then args replaces the
      // array in found with text. Blank arguments are dropped and the others trimmed, as happens
      // again on creating: ['-v', ' a '] becomes two lines, -v and a.
      setForm({
        ...NEW,
        ...found,
        args: linesOf(found.draft.args.join('\n')).join('\n'),
        fileName: file.name,
      });
      return undefined;
    });
  });
  const create = () =>
    run('create', async () => {
      // The form can't be null here, as only the add dialog confirms, and it is open only while
      // there is a form.
      const { draft, enabled, scriptPath, args, key } = form!;
      const isService = draft.transport !== 'stdio';
      // The same completion of the scheme that isComplete checks with, so the address that is
      // stored is the one that made the form ready. A program gets an empty url, even if one was
      // typed before the transport was changed.
      const url = isService ? withScheme(draft.url) : '';
      // isComplete accepts an id with spaces around it, so they have to go before it is compared
      // and stored.
      const id = draft.id.trim();
      // Its key would take the place of the other one's.
      if (listed?.connectors.some((known) => known.id === id)) throw new Error('connector_conflict');
      // Puts together what readConnectorFile took apart: the script /a/server.mjs with the line -v
      // gives ['/a/server.mjs', '-v']. The script has to come first, because the runtime takes
      // what follows as the script's own arguments.
      const given = [...(scriptPath ? [scriptPath] : []), ...linesOf(args)];
      // Asked with the final arguments, script included, and before anything is saved. On a no the
      // form stays open with what was typed.
      if (!isService && !(await agreesToProgram({ ...draft, args: given }))) return undefined;
      // The later fields win over those of the draft, whose args and id are still as they were
      // read or typed. An empty key makes createWithKey skip the keyring, so a key typed before
      // switching to a program isn't saved.
      await createWithKey({ ...draft, id, args: given, url, enabled }, isService ? key : '');
      // The form closes only after the list was read again, so the new card is there when the
      // dialog goes.
      await read();
      setForm(null);
      return undefined;
    });
  // Wraps work on an existing connector. If the work fails, the list isn't read again. What run
  // answers is handed back, since ReplacedKey waits for it to know whether to empty its input.
  const change = (name: string, work: () => Promise<unknown> | undefined) =>
    run(name, async () => {
      await work();
      await read();
      return undefined;
    });
  // Changes single fields of the draft and keeps the rest, including headers and methods from a
  // file, for which there is no input. It builds on the newest form, and leaves a closed one
  // closed.
  const set = (draft: Partial<ConnectorForm['draft']>) =>
    setForm((now) => now && { ...now, draft: { ...now.draft, ...draft } });

  // The page shows the action's messages only while no form is open; the add dialog is given the
  // same action.
  return (
    <>
      <div className="catalog-tools">
        <Button icon={Plus} actionId="catalog.connector.add" onClick={() => setForm(NEW)}>
          {t('添加连接器')}
        </Button>
        <Button icon={RefreshCw} look="quiet" onClick={() => void read(true)}>
          {t('重新检测')}
        </Button>
        {!form && <PageMessages action={action} />}
      </div>
      {message && <p role="alert">{t(message)}</p>}
      {!listed?.connectors.length && !message && (
        <EmptyState
          tone={listed ? 'default' : 'loading'}
          title={listed ? '还没有连接器' : '正在读取连接器…'}
        />
      )}
      <div className="catalog-grid-plain">
        {listed?.connectors.map((connector) => {
          const { id, label, scope, enabled } = connector;
          const application = applicationOf(connector);
          const tested = tests[id];
          // The result of a trial goes before the state worked out from the list. Without one, an
          // enabled local tool that isn't executable is not-ready, and a connector that is off is
          // disabled whether or not it could run.
          const state =
            tested?.state ??
            (enabled ? (isReady(connector, application) ? 'available' : 'not-ready') : 'disabled');
          // The card is clickable as a whole but holds a button. Clicks that come from within a
          // button are left out, and keys count only when the card itself has the focus; otherwise
          // starting a trial would open the details too.
          return (
            <article
              key={id}
              className="catalog-card"
              data-clickable=""
              data-action-ui-id={`catalog.connector.card-${id}`}
              data-hover-label={t('查看详情')}
              data-connector-state={state}
              data-connector-scope={scope}
              onClick={({ target }) => !(target as Element).closest('button') && setShownId(id)}
              onKeyDown={({ key, target, currentTarget }) =>
                target === currentTarget && (key === 'Enter' || key === ' ') && setShownId(id)
              }
              // biome-ignore lint/a11y/noNoninteractiveTabindex: the whole card opens the connector
              tabIndex={0}
            >
              <div className="catalog-card-head">
                <span className="market-picture">
                  {application?.iconDataUrl ? (
                    <img src={application.iconDataUrl} alt="" />
                  ) : (
                    label.slice(0, 1).toUpperCase()
                  )}
                </span>
                <div>
                  <h2 dir="auto">{label}</h2>
                  <p>{t(SCOPES[scope])}</p>
                </div>
              </div>
              <p className="catalog-card-text" role={tested ? 'status' : undefined}>
                {tested ? t(tested.message) : statusOf(connector, application, t)}
              </p>
              <footer>
                <Button
                  size="s"
                  busy={tested?.state === 'testing'}
                  disabled={!enabled}
                  actionId="catalog.connector.test"
                  onClick={() => void test(connector)}
                >
                  {t('测试连接')}
                </Button>
              </footer>
            </article>
          );
        })}
      </div>
      <div hidden data-testid="connector-file">
        {picker.input}
      </div>
      <Dialog open={shown !== undefined} title={shown?.label ?? ''} onClose={() => setShownId('')}>
        {shown && (
          <div className="catalog-form">
            <p>{statusOf(shown, applicationOf(shown), t)}</p>
            {shown.source === 'user' && <Start id={shown.id} onUnreadable={action.fail} />}
            <SentVariables id={shown.id} isProgram={shown.transport === 'stdio'} />
            {shown.source === 'user' && shown.requiresAuthentication && keepsKeys() && (
              <ReplacedKey
                disabled={isBusy}
                onSave={(key) =>
                  change('key', () => getLocalBackend().connectorSaveKey({ id: shown.id, key }))
                }
              />
            )}
            <ul className="catalog-rows">
              {shown.methods.map(({ name, description, mutates, isAllowed }) => (
                <li key={name}>
                  <span>
                    <strong>{name}</strong> {description}
                  </span>
                  <span>{t(mutates ? '写入' : '只读')}</span>
                  {isAllowed && (
                    <Button
                      size="s"
                      disabled={isBusy}
                      onClick={() =>
                        void change('ask', () =>
                          getLocalBackend().connectorAllowTool({
                            id: shown.id,
                            method: name,
                            isAllowed: false,
                          }),
                        )
                      }
                    >
                      {t('再次询问')}
                    </Button>
                  )}
                </li>
              ))}
            </ul>
            <div className="catalog-tools">
              <Button
                disabled={isBusy}
                actionId="catalog.connector.switch"
                onClick={() => void change('toggle', () => switchConnector(shown))}
              >
                {t(shown.enabled ? '禁用' : '启用')}
              </Button>
              {shown.scope === 'local-application' && (
                <Button onClick={() => openSettings('hostApps')}>{t('设置应用目录')}</Button>
              )}
              {shown.source === 'user' && (
                <Button
                  look="danger"
                  disabled={isBusy}
                  actionId="catalog.connector.remove"
                  onClick={() =>
                    void change('remove', () => getLocalBackend().connectorRemove({ id: shown.id }))
                  }
                >
                  {t('移除')}
                </Button>
              )}
              <PageMessages action={action} />
            </div>
          </div>
        )}
      </Dialog>
      <PageDialog
        open={form !== null}
        title="添加连接器"
        size="m"
        action={action}
        confirmLabel="添加"
        isReady={form !== null && isComplete(form.draft)}
        actionId="catalog.connector.dialog"
        choices={
          <Button icon={FileJson} disabled={isBusy} onClick={() => picker.pickOne('.json')}>
            {t('从 JSON 文件读取')}
          </Button>
        }
        onConfirm={() => void create()}
        onClose={() => setForm(null)}
      >
        {form && (
          <div className="catalog-form">
            {form.fileName && <p dir="auto">{form.fileName}</p>}
            <TextField
              label="连接器 ID"
              hint="小写字母、数字和“-”"
              value={form.draft.id}
              actionId="catalog.connector.id"
              onValueChange={(id) => set({ id })}
            />
            <TextField
              label="显示名称"
              value={form.draft.label}
              maxLength={100}
              actionId="catalog.connector.label"
              onValueChange={(label) => set({ label })}
            />
            <SettingsSelect
              label="连接方式"
              value={form.draft.transport}
              options={CONNECTOR_TRANSPORTS.map((value) => ({
                value,
                label: value === 'stdio' ? '本地程序' : value,
              }))}
              onChange={(transport) => set({ transport: transport as ConnectorForm['draft']['transport'] })}
            />
            {form.draft.transport === 'stdio' ? (
              <>
                <TextField
                  label="程序的完整路径"
                  value={form.draft.command}
                  actionId="catalog.connector.command"
                  onValueChange={(command) => set({ command })}
                />
                {form.scriptPath && (
                  <TextField
                    label="脚本路径"
                    value={form.scriptPath}
                    onValueChange={(scriptPath) => setForm({ ...form, scriptPath })}
                  />
                )}
                <TextArea
                  label="参数"
                  hint="每行一个参数"
                  rows={2}
                  value={form.args}
                  actionId="catalog.connector.args"
                  onValueChange={(args) => setForm({ ...form, args })}
                />
              </>
            ) : (
              <TextField
                label="服务地址"
                value={form.draft.url}
                actionId="catalog.connector.url"
                onValueChange={(url) => set({ url })}
              />
            )}
            {toldHeaders(form.draft).length > 0 && (
              <div>
                <p>{t('每次请求都会把以下内容发给服务。其中的环境变量（ENV）可能是你的密钥：')}</p>
                {toldHeaders(form.draft).map((header) => (
                  <p key={header} dir="auto">
                    {header}
                  </p>
                ))}
              </div>
            )}
            {form.draft.transport !== 'stdio' && keepsKeys() && (
              <TextField
                label="密钥"
                hint="服务不需要登录时留空"
                type="password"
                value={form.key}
                actionId="catalog.connector.key"
                onValueChange={(key) => setForm({ ...form, key })}
              />
            )}
            <SentVariables id={form.draft.id.trim()} isProgram={form.draft.transport === 'stdio'} />
          </div>
        )}
      </PageDialog>
    </>
  );
}

/** It may have come along with somebody's projects: whoever switches it on reads what it is. */
function Start({ id, onUnreadable }: { id: string; onUnreadable: PageAction['fail'] }) {
  // Reads the configuration itself, as the command, arguments and address are looked up there and
  // not in the listed summary.
  const t = useTranslate();
  const [lines, setLines] = useState<readonly string[]>([]);
  // Depends on onUnreadable too, so the caller should pass a function that stays the same between
  // renders; a new one starts another read.
  useEffect(() => {
    // Set when the id changes or the dialog closes. An answer or failure that arrives later is
    // then dropped, and can't show one connector's command under another.
    let isOver = false;
    getLocalBackend()
      .configurationRead({ resource: 'mcp', context: {} })
      .then(
        (read) => isOver || setLines(startOf(objectOf(read).value, id)),
        (error) => isOver || onUnreadable(failureOf(error)),
      );
    return () => {
      isOver = true;
    };
  }, [id, onUnreadable]);
  // Empty until the read has answered, and also when the configuration has no connector with this
  // id.
  if (lines.length === 0) return null;
  return (
    <div>
      <p>{t('启用后会运行或连接：')}</p>
      {lines.map((line) => (
        <p key={line} dir="auto">
          {line}
        </p>
      ))}
    </div>
  );
}

/** Whoever adds a program should know what it learns of this machine. */
function SentVariables({ id, isProgram }: { id: string; isProgram: boolean }) {
  const t = useTranslate();
  // While an id is being typed it may not be valid yet, and no variable can be named from it. A
  // service is left out where there is a keyring, because its key is typed in there; a program
  // gets the note either way.
  if (!isCatalogAdapterId(id) || (!isProgram && keepsKeys())) return null;
  // The name is worked out from the id, so it changes as the id is typed: shop gives
  // FABRIO_MCP_SHOP_KEY.
  return (
    <p>
      {t(
        isProgram
          ? '程序会收到本机的环境变量，以及 {name}（它的密钥）和 QUILLION_PROJECT_ROOT（项目位置）。'
          : '服务的密钥从环境变量 {name} 读取。',
        { name: connectorCredentialEnvironmentName(id) },
      )}
    </p>
  );
}

/**
 * A remote service needs nothing on this machine, so it is ready before any trial. A local tool
 * goes by its own executable flag, and the rest by the host application, where a missing one
 * counts as not available.
 */
function isReady({ scope, executable }: ConnectorSummary, application?: HostApplication): boolean {
  if (scope === 'remote-service') return true;
  return scope === 'local-tool' ? executable : application?.available === true;
}

/**
 * Gives the first line that applies, so the order of the checks decides. The card uses it while
 * there is no trial result, the details dialog in any case.
 */
function statusOf(
  connector: ConnectorSummary,
  application: HostApplication | undefined,
  t: Translate,
): string {
  const { enabled, isUnread, scope, requiresAuthentication } = connector;
  // Comes before the check for disabled, whose plainer text would hide why the connector is paused
  // and that it should be looked at.
  if (isUnread) return t('已暂停：它有变化，或来自他人。查看后可重新启用');
  if (!enabled) return t('已禁用；Agent 不会调用此连接器');
  if (scope === 'remote-service') {
    return `${t(requiresAuthentication ? '登录信息已由后台保存' : '无需本地应用')} · ${t('可检测')}`;
  }
  // From here on the connector is enabled and local, so only the tool itself or its application
  // can stand in the way.
  const ready = isReady(connector, application);
  if (scope === 'local-tool') return t(ready ? '本地工具已就绪' : '连接器文件需要修复');
  // Ready already implies an application for this scope; asking for it as well lets the compiler
  // read its fields below.
  if (!ready || !application) return t('未发现本机应用；可在此设置目录');
  const found = t(application.source === 'manual' ? '手动目录' : '自动发现');
  // An unknown version is an empty string and is filtered out, so no separator is left without
  // text between.
  return [t('已就绪'), application.version, found].filter(Boolean).join(' · ');
}
