/*
 * Shows the controls for choosing: tabs, switches, selects, checkboxes, layout buttons and
 * sliders. Several of them share one piece of state on purpose, so that using one moves the others
 * and both positions are in view at the same time. The layout buttons work on a layout state of
 * their own that the section holds and hands down through a context.
 */
import { useState } from 'react';
import { SettingsGroup, SettingsRow } from '../settings-dialog/widgets.tsx';
import { useWorkspaceLayout, WorkspaceLayoutContext } from '../shell/layout/use-workspace-layout.ts';
import { WorkspaceLayoutMenu, WorkspacePaneToggle } from '../shell/stage/workspace-controls.tsx';
import { CanvasParameterSlider } from '../ui/controls/parameter-slider.tsx';
import { SettingsSelect } from '../ui/controls/select.tsx';
import { SettingsCheckbox, SettingsSwitch } from '../ui/controls/switch.tsx';
import { Tabs } from '../ui/controls/tabs.tsx';
import { useSampleText } from './sample-text.ts';
import { Row, Section } from './section.tsx';

/**
 * One ratio is disabled, so that an option which can't be picked is seen next to those that can.
 * Both selects use this list and the same value.
 */
const RATIOS = [
  { value: 'auto', label: '自动' },
  { value: '16:9', label: '16:9' },
  { value: '4:3', label: '4:3', disabled: true },
  { value: '1:1', label: '1:1' },
  { value: '9:16', label: '9:16' },
];

export function Choices() {
  const t = useSampleText();
  // Drives two switches and two checkboxes. One of each shows the opposite value and turns it
  // round again on change, so switching 完成提示音 on sets this to false and switches 自动保存 off. The
  // disabled controls stay checked whatever this holds.
  const [on, setOn] = useState(true);
  const [ratio, setRatio] = useState('16:9');
  // Runs from 0 to 1 in steps of 0.05 and belongs to the first slider. The second slider is
  // disabled and keeps its fixed 30 out of 100.
  const [strength, setStrength] = useState(0.5);
  const [tab, setTab] = useState('image');
  // The hook supplies state and dispatch, while the controls want a state and an onChange; the
  // object below turns one into the other.
  const { state, dispatch } = useWorkspaceLayout();
  // Given to the toggles through the context, whereas the menu gets the same state and handler as
  // props. All three therefore act on one layout.
  const layout = {
    state,
    compact: false,
    // Borrows the parameter type of changeTo, so the list of layouts is written down only once.
    onChange: (id: Parameters<typeof changeTo>[0]) => dispatch(changeTo(id)),
  };
  return (
    <Section title={t('选择')}>
      <Tabs
        label={t('素材')}
        items={[
          { value: 'image', label: t('图片'), count: 128 },
          { value: 'video', label: t('视频'), count: 12 },
          { value: 'audio', label: t('音频'), count: 0 },
        ]}
        value={tab}
        onChange={setTab}
      />
      <SettingsGroup title={t('保存')}>
        <SettingsRow label={t('自动保存')} description={t('按设定的间隔把工程写入备份目录。')}>
          <SettingsSwitch label={t('自动保存')} checked={on} onChange={setOn} />
        </SettingsRow>
        <SettingsRow label={t('完成提示音')} description={t('任务结束时播放两声短音。')}>
          <SettingsSwitch label={t('完成提示音')} checked={!on} onChange={(value) => setOn(!value)} />
        </SettingsRow>
        <SettingsRow label={t('画面比例')}>
          <SettingsSelect label={t('画面比例')} value={ratio} options={RATIOS} onChange={setRatio} />
        </SettingsRow>
        <SettingsRow label={t('网络')}>
          <SettingsSwitch label={t('网络')} checked disabled onChange={setOn} />
        </SettingsRow>
      </SettingsGroup>
      <Row>
        <SettingsCheckbox label={t('显示名称')} checked={on} onChange={setOn} />
        <SettingsCheckbox label={t('固定')} checked={!on} onChange={(value) => setOn(!value)} />
        <SettingsCheckbox label={t('锁定')} checked disabled onChange={setOn} />
        <SettingsSelect compact label={t('画面比例')} value={ratio} options={RATIOS} onChange={setRatio} />
        <WorkspaceLayoutContext value={layout}>
          <WorkspacePaneToggle target="board" />
          <WorkspacePaneToggle target="conversation" />
          <WorkspaceLayoutMenu state={state} onChange={layout.onChange} />
        </WorkspaceLayoutContext>
      </Row>
      <CanvasParameterSlider
        label={t('强度')}
        value={strength}
        min={0}
        max={1}
        step={0.05}
        editableValue
        valueActionId="gallery.strength"
        onChange={setStrength}
      />
      <CanvasParameterSlider label={t('音量')} value={30} min={0} max={100} disabled onChange={setStrength} />
    </Section>
  );
}

/**
 * Builds the action for the reducer. Without the const assertion its type field would widen to
 * string and no longer match the action that dispatch expects.
 */
function changeTo(layout: 'conversation-board' | 'board-conversation' | 'board-only' | 'conversation-only') {
  return { type: 'layout/set', layout } as const;
}
