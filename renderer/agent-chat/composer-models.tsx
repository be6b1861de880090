/*
 * Builds the menu in which the user picks the model that answers. Offered models are split by
 * kind, shortened to readable names and turned into rows, each of which hands its own model to
 * onChoose. The button shows the chosen model in the same short form.
 */
import { Cloud, HardDrive, type LucideIcon, Settings2 } from 'lucide-react';
import { useTranslate } from '../i18n/language.tsx';
import { MenuButton, type MenuEntry } from '../ui/surfaces/menu.tsx';
import { agentModelPresentation, shortenModelLabel } from './agent-models.ts';
import type { OfferedModel } from './provider-choice.ts';

/**
 * Other glyphs have no icon here: such a row goes without, while the button falls back to the
 * drive.
 */
const GLYPHS: Readonly<Record<string, LucideIcon>> = { remote: Cloud, local: HardDrive };

/** Who answers: services of the cloud first, then what runs on this machine. */
export function ModelMenu({
  offered,
  chosen,
  onChoose,
}: {
  offered: readonly OfferedModel[];
  chosen: OfferedModel;
  onChoose: (model: OfferedModel) => void;
}) {
  const t = useTranslate();
  const isRemote = ({ kind }: OfferedModel) => kind === 'cloud-api';
  // Provider and model together make the id and the check mark, since one provider may offer
  // several models.
  const rowOf = (each: OfferedModel) => {
    const { provider, model } = shortenModelLabel(each);
    return {
      id: `${each.provider} ${each.model}`,
      label: model,
      detail: t(provider),
      icon: GLYPHS[agentModelPresentation({ id: each.provider, ...each }).glyph],
      checked: each.provider === chosen.provider && each.model === chosen.model,
      onSelect: () => onChoose(each),
    };
  };
  const [remote, local] = [offered.filter(isRemote), offered.filter((each) => !isRemote(each))];
  const groups = [remote, local].filter(({ length }) => length > 0);
  // Each group that isn't empty brings a separator after it, so the settings stand apart; without
  // any models they stand alone.
  const entries: MenuEntry[] = [
    ...groups.flatMap((group) => [...group.map(rowOf), '-' as const]),
    {
      id: 'settings',
      label: '语言模型设置…',
      icon: Settings2,
      // An event on the window spares this menu a reference to whatever opens the settings.
      onSelect: () => window.dispatchEvent(new Event('quillion:open-language-model-settings')),
    },
  ];
  return (
    <MenuButton
      label={shortenModelLabel(chosen).model}
      icon={GLYPHS[agentModelPresentation({ id: chosen.provider, ...chosen }).glyph] ?? HardDrive}
      look="quiet"
      size="s"
      align="end"
      actionId="chat.model"
      entries={entries}
    />
  );
}
