/*
 * Lets the user type, pick, detect, save or clear the executable path of one host application.
 * Typed text lives in local state, apart from the saved manualPath in the application prop, and
 * the difference between the two is what counts as unsaved. Saving and detecting both pass through
 * one runner, which keeps the busy flag and the message. The backend answers with a list of
 * applications, which goes up through onSaved so that the parent can renew the props.
 */
import { FolderOpen } from 'lucide-react';
import { useEffect, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextField } from '../../ui/controls/field.tsx';
import { useSettings, useUnsavedWork } from '../settings-context.tsx';
import type { Feedback } from '../settings-controller.ts';

/**
 * One program as the backend reports it. The discovered and the manual path are kept side by side,
 * so clearing the manual one loses nothing of the other.
 */
export interface HostApplicationRecord {
  id: string;
  label: string;
  discoveredPath: string;
  /**
   * Empty when the user has set no path; the button for clearing is then not drawn.
   */
  manualPath: string;
  version: string;
  available: boolean;
  source: string;
  iconStatus: string;
  iconDataUrl: string;
}

export interface HostApplicationPathControlProps {
  application: HostApplicationRecord;
  /**
   * Reaches only the data-compact attribute, which is left out altogether when this is false or
   * absent.
   */
  compact?: boolean;
  /**
   * Gets the whole list of the answer, not just this program. Its result is awaited, so a rejected
   * promise turns the action into a failure.
   */
  onSaved?(applications: HostApplicationRecord[]): unknown;
}

/**
 * The backend's answer is cast to this without a check at run time.
 */
type Found = { applications: HostApplicationRecord[] };

/** The user's own path of a program goes before the one that the system names. */
export function HostApplicationPathControl({
  application,
  compact,
  onSaved,
}: HostApplicationPathControlProps) {
  const t = useTranslate();
  const backend = useSettings().backend();
  const { id, label, discoveredPath, manualPath } = application;
  // The text in the field. The effect below replaces it when another program or another saved path
  // comes in.
  const [path, setPath] = useState(manualPath);
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState<Feedback | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another program has another path
  useEffect(() => setPath(manualPath), [id, manualPath]);

  // Runs one action with the controls disabled and the old message gone. A thrown error becomes a
  // message through told, so the promise resolves to false instead of rejecting, and finally frees
  // the controls either way.
  async function run(work: () => Promise<Feedback>, told: (code: string) => Feedback): Promise<boolean> {
    setBusy(true);
    setMessage(null);
    try {
      setMessage(await work());
      return true;
    } catch (error) {
      setMessage(told(failureOf(error).code));
      return false;
    } finally {
      setBusy(false);
    }
  }

  // Saves the given path, or the field's text when called without one. Clearing is a save of ''.
  const save = (given = path) =>
    run(
      async () => {
        if (!backend.offers('saveHostApplicationPath'))
          return { text: '保存失败：当前运行方式不支持保存应用目录' };
        // Blank text counts as empty: '   ' is sent as '' and ends with the message that automatic
        // discovery is back.
        const executablePath = given.trim();
        const { applications } = (await backend.saveHostApplicationPath({
          hostId: id,
          executablePath,
        })) as Found;
        // The field takes the path from the answer, or '' if the program is not in it. The effect
        // above would not do this when the saved path stays the same, as it runs only on a change.
        setPath(applications.find((each) => each.id === id)?.manualPath ?? '');
        await onSaved?.(applications);
        return { text: executablePath ? '应用目录已保存并完成检查。' : '已恢复自动发现路径。' };
      },
      (reason): Feedback => {
        // The order decides for a code that holds both words: it gets the text about the wrong
        // program.
        if (reason.includes('MISMATCH')) return { text: '请选择 {label} 的可执行文件。', values: { label } };
        if (reason.includes('INVALID')) return { text: '目录无效或文件已不存在。' };
        return { text: '保存失败：{reason}', values: { reason } };
      },
    );

  // Only the typed side is trimmed, so spaces around an unchanged path do not count as a change.
  const isUnsaved = () => path.trim() !== manualPath;
  // With nothing unsaved, save answers true without a call to the backend.
  useUnsavedWork({ isUnsaved, save: () => !isUnsaved() || save() });

  // Asks for a fresh discovery, hands the list up, then looks for this program in it. A program
  // absent from the list is told as not found, like one that is not available.
  const detect = () =>
    run(
      async () => {
        if (!backend.offers('hostApplications')) return { text: '自动检测失败：当前运行方式不支持自动检测' };
        const { applications } = (await backend.hostApplications({ force: true })) as Found;
        await onSaved?.(applications);
        const isFound = applications.find((each) => each.id === id)?.available;
        return isFound
          ? { text: '已从系统注册信息找到 {label}。', values: { label } }
          : { text: '系统注册信息中未找到 {label}；不会继续扫盘。', values: { label } };
      },
      (reason) => ({ text: '自动检测失败：{reason}', values: { reason } }),
    );

  async function pick(): Promise<void> {
    try {
      const chosen = await backend.selectHostApplicationExecutable();
      // A result that is no string means nothing was chosen, so field and message stay as they
      // are.
      if (typeof chosen !== 'string') return;
      setPath(chosen);
      // The choice is passed along because setPath shows only in the next render; a plain save()
      // would still send the old text. Errors of the save are already caught in run, so the catch
      // here serves the selection.
      await save(chosen);
    } catch (error) {
      setMessage({ text: '选择失败：{reason}', values: { reason: failureOf(error) } });
    }
  }

  // The role of the message is read from its untranslated text, so it is the same in every
  // language. '目录无效或文件已不存在。' holds 无效 and becomes an alert, while a text without any of the three
  // words is a status. A new error text needs one of them.
  return (
    <div className="settings-application-path" data-host-application={id} data-compact={compact || undefined}>
      {discoveredPath && (
        <p className="settings-hint" title={discoveredPath}>
          {t('自动发现：{path}', { path: discoveredPath })}
        </p>
      )}
      <div className="settings-actions">
        <TextField
          label={t('{label} 应用路径', { label })}
          hideLabel
          value={path}
          placeholder="选择或输入可执行文件绝对路径"
          disabled={busy}
          onValueChange={setPath}
        />
        {backend.offers('selectHostApplicationExecutable') && (
          <Button
            size="s"
            icon={FolderOpen}
            disabled={busy}
            title={t('选择 {label} 文件夹', { label })}
            onClick={() => void pick()}
          >
            {t('选择文件夹')}
          </Button>
        )}
        <Button size="s" disabled={busy} title={t('仅检查系统注册信息')} onClick={() => void detect()}>
          {t('自动检测')}
        </Button>
        <Button
          size="s"
          disabled={busy || !isUnsaved()}
          title={t('保存应用目录')}
          onClick={() => void save()}
        >
          {t('保存')}
        </Button>
        {manualPath && (
          <Button
            size="s"
            disabled={busy}
            title={t('清除手动目录并恢复自动发现')}
            onClick={() => void save('')}
          >
            {t('清除')}
          </Button>
        )}
      </div>
      {message && (
        <p className="settings-feedback" role={/失败|无效|请选择/.test(message.text) ? 'alert' : 'status'}>
          {t(message.text, message.values)}
        </p>
      )}
    </div>
  );
}
