/*
 * Shows the request limit from the settings draft as text and, once the field settles, turns the
 * text back into a policy for the draft, or into undefined when it is empty.
 */
import { MAX_REQUESTS } from '../../settings/application-settings.ts';
import { SettledTextField } from '../sections/settled-text-field.tsx';
import { useSettings, useSettingsDraft } from '../settings-context.tsx';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';

/** What one task may cost at most. A reply that can't be used isn't asked for again then. */
export function TaskLimit() {
  const settings = useSettings();
  const { agentDispatchBudgetPolicy: policy } = useSettingsDraft();
  const settle = (text: string) => {
    // Keeps the number whole and between 1 and MAX_REQUESTS: 2.6 becomes 3, -5 becomes 1, and 0 or
    // text that is no number falls to 1 through the ||.
    const providerHttp = Math.min(MAX_REQUESTS, Math.max(1, Math.round(Number(text)) || 1));
    const next = { providerHttp, automaticRetries: 0, auxiliaryProviderRequests: 0 } as const;
    // The empty text is checked apart, because the line above would turn it into a limit of 1.
    settings.set('agentDispatchBudgetPolicy', text === '' ? undefined : next);
  };
  return (
    <SettingsGroup title="任务用量">
      <SettingsRow
        label="每个任务最多请求模型的次数"
        description="达到上限后任务会停下，已有结果会保留；留空则不限制"
        of="agentDispatchBudgetPolicy"
      >
        <SettledTextField
          label="每个任务最多请求模型的次数"
          hideLabel
          type="number"
          min={1}
          max={MAX_REQUESTS}
          step={1}
          placeholder="不限制"
          value={policy ? String(policy.providerHttp) : ''}
          actionId="settings.agent-model.task-limit"
          onSettle={settle}
        />
      </SettingsRow>
    </SettingsGroup>
  );
}
