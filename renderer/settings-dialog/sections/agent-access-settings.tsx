/*
 * Lets the user set how agents ask before running commands, whether they have full access, and
 * which further folders they may use. The access is read once on opening; after that each change
 * goes through changeAgentAccess, and its answer becomes the state that is shown. Reading,
 * changing and picking a folder all run through one useAttempt, whose problem appears below the
 * rows. What the caller passes as children is placed at the end of the group.
 */
import { FolderPlus, Trash2 } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { CommandApproval } from '../../../config/contracts/agents/workspace-command-policy.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import {
  type AgentAccess,
  APPROVAL_OPTIONS,
  changeAgentAccess,
  mayChangeAgentAccess,
  readAgentAccess,
  withApproval,
} from '../../settings/agent-access.ts';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsSwitch } from '../../ui/controls/switch.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';

/** What agents may do on this machine, and what they have done. */
export function AgentAccessSettings({ children }: { children: ReactNode }) {
  const t = useTranslate();
  // Undefined until the first read succeeds. The controls show 'ask' and off meanwhile, but stay
  // disabled, so these defaults cannot be taken for a choice.
  const [access, setAccess] = useState<AgentAccess>();
  const { isBusy, problem, attempt } = useAttempt();
  // biome-ignore lint/correctness/useExhaustiveDependencies: read once, as the page opens
  useEffect(() => void attempt(async () => setAccess(await readAgentAccess())), []);
  // next works on the access that changeAgentAccess hands it, not on the rendered one, and returns
  // only the fields to change. Removing a folder thus filters the list given at that moment.
  const change = (next: (now: AgentAccess) => Partial<AgentAccess>) =>
    void attempt(async () => setAccess(await changeAgentAccess(next)));
  const addFolder = () =>
    void attempt(async () => {
      const folder = await getLocalBackend().selectAgentDirectory();
      // Without a chosen folder nothing is written and the list stays as it is.
      if (!folder) return;
      // The list is replaced as a whole, so the folders already there must be repeated: [a] and a
      // picked b give [a, b].
      setAccess(await changeAgentAccess((now) => ({ authorizedRoots: [...now.authorizedRoots, folder] })));
    });
  // If the first read fails, access stays undefined and the controls stay disabled.
  const isFixed = isBusy || !access || !mayChangeAgentAccess();
  return (
    <SettingsGroup title="Agent 权限">
      <SettingsRow label="命令审批" description="Agent 在这台电脑上运行命令前是否询问。">
        <SettingsSelect
          label="命令审批"
          value={access?.commandApproval ?? 'ask'}
          options={APPROVAL_OPTIONS}
          disabled={isFixed}
          actionUiId="settings-agent-command-approval"
          onChange={(mode) => change(() => withApproval(mode as CommandApproval))}
        />
      </SettingsRow>
      <SettingsRow
        label="完整本机访问"
        description="允许 Agent 使用任何文件夹和任何程序。关闭时只能使用工程文件夹和下面列出的文件夹。"
      >
        <SettingsSwitch
          label="完整本机访问"
          checked={access?.fullAccess ?? false}
          disabled={isFixed}
          actionId="settings-agent-full-access"
          onChange={(fullAccess) => change(() => ({ fullAccess }))}
        />
      </SettingsRow>
      <SettingsRow label="允许使用的文件夹" description="除工程文件夹以外，Agent 可以读写的文件夹。">
        <Button
          size="s"
          icon={FolderPlus}
          disabled={isFixed}
          actionId="settings-agent-add-folder"
          onClick={addFolder}
        >
          {t('添加目录')}
        </Button>
      </SettingsRow>
      {access?.authorizedRoots.map((folder) => (
        <SettingsRow key={folder} label={folder}>
          <IconButton
            icon={Trash2}
            label={`${t('移除目录')} ${folder}`}
            disabled={isFixed}
            onClick={() =>
              change((now) => ({ authorizedRoots: now.authorizedRoots.filter((each) => each !== folder) }))
            }
          />
        </SettingsRow>
      ))}
      {problem && (
        <p className="settings-feedback" role="alert">
          {t(problem)}
        </p>
      )}
      {children}
    </SettingsGroup>
  );
}
