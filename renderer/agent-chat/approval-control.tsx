/*
 * Offers the answers to an approval in one menu and passes the chosen one to onDecision, without
 * remembering anything itself.
 */
import { ChevronDown, ShieldCheck } from 'lucide-react';
import type { ApprovalChoice } from '../agent/actions/approval-questions.ts';
import { MenuButton, type MenuEntry } from '../ui/surfaces/menu.tsx';

export interface ApprovalControlProps {
  label?: string;
  onDecision(choice: ApprovalChoice): void;
  disabled?: boolean;
  /** Whether all of its kind can be allowed until the request ends. */
  allowRequestApproval?: boolean;
  /**
   * The wording of 'always' alone. A caller whose 'always' outlasts the request has to replace it,
   * because the choice that is passed on is the same.
   */
  rememberLabel?: string;
}

/** How far the user's word reaches. */
export function ApprovalControl({
  label = '批量操作审批',
  onDecision,
  disabled = false,
  allowRequestApproval = true,
  rememberLabel = '全部通过（本次请求同类操作）',
}: ApprovalControlProps) {
  // The id is both the choice handed to onDecision and the end of the action id, so the two can't
  // drift apart.
  const entry = (id: ApprovalChoice, text: string): MenuEntry => ({
    id,
    label: text,
    actionId: `agent-approval-${id}`,
    onSelect: () => onDecision(id),
  });
  return (
    <span data-approval-scope="current-request-category">
      <MenuButton
        label={label}
        icon={ChevronDown}
        disabled={disabled}
        actionId="agent-approval-trigger"
        entries={[
          entry('once', '仅本次通过'),
          entry('deny', '不通过'),
          ...(allowRequestApproval ? [entry('always', rememberLabel)] : []),
        ]}
      />
    </span>
  );
}

export const ApprovalIcon = ShieldCheck;
