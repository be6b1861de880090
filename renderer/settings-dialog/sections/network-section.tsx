/*
 * Sets the proxy mode and, on request, tests whether the configured service addresses can be
 * reached. A test gathers addresses from three places: the settings draft, the agent provider
 * settings and the media provider settings. It sends them to the backend in one call and reports
 * the tally on the network line, where progress and failures appear too.
 */
import { useState } from 'react';
import { isNonEmptyText, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { readSharedAgentProviderSettings } from '../../settings/agent-provider-settings.ts';
import { Button } from '../../ui/controls/button.tsx';
import { SettingsSelect } from '../../ui/controls/select.tsx';
import { SettingsFeedback, useSettings, useSettingsDraft } from '../settings-context.tsx';
import type { SettingsDraft } from '../settings-controller.ts';
import { SettingsGroup, SettingsRow } from '../widgets.tsx';

const PROXY_MODES = [
  { value: 'auto', label: '自动' },
  { value: 'direct', label: '不使用代理' },
  { value: 'system', label: '使用系统代理' },
];

/** The way to the network, and whether the services at its end answer. */
export function NetworkSection() {
  const t = useTranslate();
  const { set, backend, say, sayFailure } = useSettings();
  const draft = useSettingsDraft();
  const [isProbing, setProbing] = useState(false);

  async function probeConfiguredServices(): Promise<void> {
    const { offers, probeNetworkServices, mediaProviderSettings } = backend();
    // Returns before the busy flag is set, so nothing has to be undone.
    if (!offers('probeNetworkServices')) return say('network', '当前 Web 运行环境不支持桌面服务探测。');
    setProbing(true);
    try {
      // This and the next read run inside the try, so a failure of either ends the test with the
      // failure message.
      const known = objectOf(await mediaProviderSettings()).providerBaseUrls;
      const { providers } = objectOf(await readSharedAgentProviderSettings(false));
      // Of the agent providers only the one chosen in the draft is tested. If none matches, its
      // address is undefined and drops out in the filter below.
      const spoken = listOf(providers)
        .map(objectOf)
        .find(({ id }) => id === draft.agentProvider);
      // Unset and empty addresses are removed here. The same address from two sources stays in
      // twice and counts twice.
      const urls = [draft.localComfyUrl, spoken?.baseUrl, ...Object.values(objectOf(known))].filter(
        isNonEmptyText,
      );
      // The finally below also runs on this early return and ends the busy state.
      if (urls.length === 0) return say('network', '没有可检测的服务地址。');
      say('network', '正在检测已配置服务…');
      const results = listOf(await probeNetworkServices({ urls }));
      // Only an exact true counts. The total is the number of results, not of addresses sent:
      // three results with two reachable read 2/3.
      const reachable = results.filter((result) => objectOf(result).reachable === true).length;
      say('network', '检测完成：{reachable}/{count} 个服务地址可达。', { reachable, count: results.length });
    } catch (error) {
      sayFailure('network', '服务检测失败：{reason}', error);
    } finally {
      setProbing(false);
    }
  }

  return (
    <SettingsGroup title="网络">
      <SettingsRow label="代理" of="proxyMode">
        <SettingsSelect
          label="代理"
          value={draft.proxyMode}
          options={PROXY_MODES}
          actionUiId="settings-network-proxyMode"
          onChange={(value) => set('proxyMode', value as SettingsDraft['proxyMode'])}
        />
      </SettingsRow>
      <SettingsRow label="已配置的服务" description="检查服务地址是否可达。">
        <Button
          size="s"
          busy={isProbing}
          actionId="settings-network-probe"
          onClick={() => void probeConfiguredServices()}
        >
          {t('检测服务')}
        </Button>
      </SettingsRow>
      <SettingsFeedback line="network" />
    </SettingsGroup>
  );
}
