import {
  Blocks,
  Bot,
  Boxes,
  Brain,
  Database,
  Download,
  Globe,
  type LucideIcon,
  MonitorCog,
  Save,
  SlidersHorizontal,
  Sparkles,
} from 'lucide-react';

export type SettingsSection = { id: string; label: string; icon: LucideIcon };

/** The settings pages, in order. */
export const SETTINGS_SECTIONS = [
  { id: 'general', label: '通用', icon: SlidersHorizontal },
  { id: 'save', label: '保存', icon: Save },
  { id: 'storage', label: '存储', icon: Database },
  { id: 'network', label: '网络', icon: Globe },
  { id: 'generationModels', label: '模型接入', icon: Sparkles },
  { id: 'agentModels', label: '语言模型', icon: Bot },
  { id: 'memory', label: '记忆', icon: Brain },
  { id: 'assetCenter', label: '资产', icon: Boxes },
  { id: 'comfyui', label: 'ComfyUI', icon: Blocks },
  { id: 'hostApps', label: '宿主软件', icon: MonitorCog },
  { id: 'softwareUpdate', label: '软件更新', icon: Download },
] as const satisfies readonly SettingsSection[];
export type SettingsSectionId = (typeof SETTINGS_SECTIONS)[number]['id'];

/** Where the settings open. */
export interface SettingsOpening {
  category?: SettingsSectionId;
  mediaKind?: string;
  /** Somebody comes for a model from there. */
  mediaSource?: 'cloud';
  /** Somebody has no language model yet, and comes for one. */
  languageSource?: 'cloud';
}
