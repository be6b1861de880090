/*
 * Puts the choice of when commands need approval into a menu behind an icon button. Each opening
 * reads the access anew, and the entries stay disabled until it has arrived. A choice is saved
 * first and shown as checked only afterwards, from what the save resolves to.
 */
import { ShieldCheck } from 'lucide-react';
import { useRef, useState } from 'react';
import type { CommandApproval } from '../../config/contracts/agents/workspace-command-policy.ts';
import { failureOf } from '../../config/contracts/failure.ts';
import {
  type AgentAccess,
  APPROVAL_OPTIONS,
  changeAgentAccess,
  mayChangeAgentAccess,
  readAgentAccess,
  withApproval,
} from '../settings/agent-access.ts';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { showToast } from '../ui/notices/toasts.ts';
import { Menu } from '../ui/surfaces/menu.tsx';

/** Whether the agent asks before it runs a command, at hand where one writes to it. */
export function PermissionMenu() {
  const anchor = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [access, setAccess] = useState<AgentAccess>();
  const [isSaving, setSaving] = useState(false);
  // Has to stay below the hooks, which React needs in the same order at every render.
  if (!mayChangeAgentAccess()) return null;
  const tell = (error: unknown) => showToast(failureOf(error), { tone: 'error' });
  const open = () => {
    if (isOpen) return setOpen(false);
    // Drops the last reading, so that no outdated check mark shows while the new one is under way.
    setAccess(undefined);
    setOpen(true);
    readAgentAccess()
      .then(setAccess)
      .catch((error) => {
        // Without a reading no entry could be chosen, so the menu closes and a toast tells why.
        setOpen(false);
        tell(error);
      });
  };
  const choose = (mode: CommandApproval) => {
    if (isSaving || !access || access.commandApproval === mode) return;
    // Locks button and entries until the save has ended either way. If it fails, access is left
    // alone and the check mark stays where it was.
    setSaving(true);
    changeAgentAccess(() => withApproval(mode), 'chat-menu')
      .then(setAccess)
      .catch(tell)
      .finally(() => setSaving(false));
  };
  return (
    <>
      <IconButton
        ref={anchor}
        icon={ShieldCheck}
        label="Agent 权限"
        actionId="agent.composer.workspace-permissions"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        disabled={isSaving}
        onClick={open}
      />
      <Menu
        open={isOpen}
        onClose={() => setOpen(false)}
        anchor={anchor}
        label="Agent 权限"
        align="start"
        entries={APPROVAL_OPTIONS.map(({ value, label }) => ({
          id: value,
          label,
          checked: access?.commandApproval === value,
          disabled: !access || isSaving,
          actionId: `agent-workspace-${value}`,
          onSelect: () => choose(value),
        }))}
      />
    </>
  );
}
