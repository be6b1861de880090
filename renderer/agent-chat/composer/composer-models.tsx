/*
 * Puts a button with the current chat model in the composer and opens a popover for choosing it or
 * a default route for image, video or audio. The open state and the tab live in the menu
 * component; the header only reports a change of tab. Chat rows hand the chosen model to the
 * caller, while media rows turn an option into a route and store it through the settings module,
 * or lead to the settings if the option is not ready. Both lists are drawn by the same row
 * component, which ends in a link to the matching settings.
 */
import { Bot, Cloud, HardDrive, type LucideIcon, Settings2 } from 'lucide-react';
import { type ReactNode, useRef, useState } from 'react';
import type { CloudMediaKind } from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { validateMediaRoutes } from '../../model-routes/media-route-rules.ts';
import { mediaRouteFromOption, modelOptionMatchesRoute } from '../../model-routes/media-routes.ts';
import { useGenerationModelOptions } from '../../model-routes/use-generation-model-options.ts';
import { chooseMediaRoute } from '../../settings/chosen-media-routes.ts';
import { openLanguageModels } from '../../settings/open-model-settings.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Tabs } from '../../ui/controls/tabs.tsx';
import { showToast } from '../../ui/notices/toasts.ts';
import { moveInMenu } from '../../ui/surfaces/menu.tsx';
import { MenuRow, type MenuRowProps } from '../../ui/surfaces/menu-row.tsx';
import { Popover } from '../../ui/surfaces/popover.tsx';
import { useRowsInPlace } from '../../ui/surfaces/rows-in-place.ts';
import { openSettings } from '../../ui/text/said-text.tsx';
import { agentModelPresentation, shortenModelLabel } from '../agent-models.ts';
import './composer-models.css';
import type { OfferedModel } from '../provider-choice.ts';

/**
 * The three media keys are passed on unchanged as the category to filter by and as the key of the
 * stored route, so they have to stay equal to the contract's kinds.
 */
type ModelTab = 'chat' | CloudMediaKind;

const TABS: readonly { key: ModelTab; label: string }[] = [
  { key: 'chat', label: '对话' },
  { key: 'image', label: '图片' },
  { key: 'video', label: '视频' },
  { key: 'audio', label: '音频' },
];
/**
 * A glyph name that is not listed here ends up with the HardDrive icon through the fallback in
 * glyphOf.
 */
const GLYPHS: Readonly<Record<string, LucideIcon>> = { remote: Cloud, local: HardDrive };
const WIDTH = 440;
/**
 * One object outside the component, so that every render passes the same reference to the options
 * hook.
 */
const NO_SETTINGS = {};

const glyphOf = (model: OfferedModel) =>
  GLYPHS[agentModelPresentation({ id: model.provider, ...model }).glyph] ?? HardDrive;

export interface ModelMenuProps {
  offered: readonly OfferedModel[];
  chosen: OfferedModel;
  onChoose: (model: OfferedModel) => void;
}

/** Who answers, and what makes the media that he is asked for. */
export function ModelMenu({ offered, chosen, onChoose }: ModelMenuProps) {
  const trigger = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  // Image, video and audio share one component, keyed by the tab, so going from one to another
  // mounts it anew and carries no state across.
  const [tab, setTab] = useState<ModelTab>('chat');
  const close = () => setOpen(false);
  return (
    <>
      <Button
        ref={trigger}
        look="quiet"
        size="s"
        icon={glyphOf(chosen)}
        actionId="chat.model"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => {
          // Every press starts again at the chat tab, whose model is the one named on the button.
          setTab('chat');
          setOpen(!isOpen);
        }}
      >
        {shortenModelLabel(chosen).model}
      </Button>
      <Popover
        open={isOpen}
        onClose={close}
        anchor={trigger}
        label="选择模型"
        align="end"
        width={WIDTH}
        className="composer-popover composer-model-popover"
      >
        <ModelPickerHeader tab={tab} onTabChange={setTab}>
          {tab === 'chat' ? (
            <ChatModels {...{ offered, chosen, onChoose, close }} />
          ) : (
            <MediaModels key={tab} kind={tab} close={close} />
          )}
        </ModelPickerHeader>
      </Popover>
    </>
  );
}

/**
 * Keeps no tab of its own: the owner passes the current one and swaps the children when told of a
 * change. The cast below holds because the tab values are built from the keys of TABS.
 */
export function ModelPickerHeader({
  tab,
  onTabChange,
  children,
}: {
  tab: ModelTab;
  onTabChange: (tab: ModelTab) => void;
  children: ReactNode;
}) {
  const t = useTranslate();
  return (
    <>
      <header data-shared-capability-menu="model">
        <Icon icon={Bot} />
        <strong>{t('选择模型')}</strong>
      </header>
      <Tabs
        label="模型"
        actionId="shared-model-tabs"
        items={TABS.map(({ key, label }) => ({ value: key, label, actionId: `shared-model-tab-${key}` }))}
        value={tab}
        onChange={(next) => onTabChange(next as ModelTab)}
      />
      {children}
    </>
  );
}

/**
 * The id serves as React key, so it has to be unique within one list.
 */
type Row = MenuRowProps & { id: string };

/**
 * The settings row stands outside the placed rows, so it can be reached even when there is no
 * model to offer.
 */
function ModelRows({ label, rows, settings }: { label: string; rows: readonly Row[]; settings: Row }) {
  const t = useTranslate();
  // The result may hold '-' entries between rows; they are skipped when drawing, as this list has
  // no separators of its own there.
  const placed = useRowsInPlace(rows.length > 0, rows);
  return (
    <div
      role="menu"
      tabIndex={-1}
      className="composer-model-list"
      aria-label={t(label)}
      onKeyDown={moveInMenu}
    >
      {placed.map((row) => row !== '-' && <MenuRow {...row} key={row.id} />)}
      {rows.length === 0 && <p>{t('还没有可用的模型')}</p>}
      <hr className="ui-menu-line" />
      <MenuRow {...settings} />
    </div>
  );
}

/** Services of the cloud first, then what runs on this machine. */
function ChatModels({ offered, chosen, onChoose, close }: ModelMenuProps & { close: () => void }) {
  const t = useTranslate();
  const isRemote = ({ kind }: OfferedModel) => kind === 'cloud-api';
  // Two filters keep the given order within each group: local A, cloud B, local C becomes B, A, C.
  const sorted = [...offered.filter(isRemote), ...offered.filter((each) => !isRemote(each))];
  return (
    <ModelRows
      label="对话"
      rows={sorted.map((each) => {
        // The short names are only for show. Identity below rests on provider and model together,
        // since two providers may offer a model of the same name.
        const { provider, model } = shortenModelLabel(each);
        return {
          id: `${each.provider} ${each.model}`,
          label: model,
          detail: t(provider),
          icon: glyphOf(each),
          checked: each.provider === chosen.provider && each.model === chosen.model,
          // The menu is closed before the choice is handed over, so it is gone whatever the caller
          // does with it.
          onClick: () => {
            close();
            onChoose(each);
          },
        };
      })}
      settings={{
        id: 'settings',
        label: '语言模型设置…',
        icon: Settings2,
        onClick: () => {
          close();
          openLanguageModels();
        },
      }}
    />
  );
}

/** What new cards of this kind begin with, whoever adds them. */
function MediaModels({ kind, close }: { kind: CloudMediaKind; close: () => void }) {
  const { generationModelOptions, lastUsedMediaRoutes } = useGenerationModelOptions(NO_SETTINGS);
  // Only options of the open tab remain, and the same narrowed list is later used to decide which
  // of them is chosen.
  const options = generationModelOptions.filter(({ category }) => category === kind);
  // Closes the popover first, then opens the given section; without an argument that is the one
  // for generation models.
  const toSettings = (section = 'generationModels') => {
    close();
    openSettings(section);
  };
  // The checks run from the most specific obstacle to the general one, and a route is stored only
  // when all are passed. A press on an unready option therefore changes no default.
  const choose = (option: GenerationModelOption) => {
    // This comes before the route is built, because the remedy lies in another settings section
    // than for the cases below.
    if (option.lacksComfy) return toSettings('comfyui');
    const route = mediaRouteFromOption(option);
    // Its files have to be fetched first, or it wants to know more.
    const isReady =
      option.missingBytes === undefined &&
      validateMediaRoutes({ mediaRoutes: { [kind]: route } }).length === 0;
    // An option with any missingBytes value, even 0, counts as unready here, as does a route for
    // which the rules report at least one problem.
    if (!isReady) return toSettings();
    close();
    // By now the popover is closed, so a failed save is told in a toast instead of in the list.
    chooseMediaRoute(kind, route).catch((error: unknown) => showToast(failureOf(error), { tone: 'error' }));
  };
  return (
    <ModelRows
      label="模型"
      rows={options.map((option) => {
        const isChosen = modelOptionMatchesRoute(option, lastUsedMediaRoutes[kind], options);
        return {
          id: `${option.providerId} ${option.id}`,
          label: option.label,
          ...(option.detail && { detail: option.detail }),
          icon: option.origin === 'local' ? HardDrive : Cloud,
          checked: isChosen,
          // A press on the option already in use only closes the menu; it neither checks nor
          // stores the route again.
          onClick: () => (isChosen ? close() : choose(option)),
        };
      })}
      settings={{ id: 'settings', label: '生成模型设置…', icon: Settings2, onClick: () => toSettings() }}
    />
  );
}
