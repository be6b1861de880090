/*
 * Lays out what a media card generates from: prompt, connected inputs, model menu, settings and
 * send button. It holds no generation data: text, model and order go up through the callbacks, and
 * the state here is about the view, such as font size, expansion and the open model menu.
 * `MediaComposer` works out whether sending is possible or a model has to be chosen first, and the
 * button and the prompt's shortcut both follow that. `ModelChoice` and `FoldedSettings` each hang
 * a surface on a `FoldButton`.
 */
import type { LucideIcon } from 'lucide-react';
import { ArrowUp, ChevronDown } from 'lucide-react';
import { type ReactNode, type Ref, useContext, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import type { Said } from '../../../config/contracts/messages/said.ts';
import {
  ConnectedInputAttachments,
  type ConnectedNodeInputs,
  type ConnectedReference,
  DockedComposerLayout,
} from '../../canvas-view/cards/connected-inputs.tsx';
import { NodeToolbarScopeContexts } from '../../canvas-view/cards/node-toolbar-scope.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { GenerationModelOption } from '../../media-actions/generation-model-option.ts';
import { useComfySearch } from '../../model-routes/catalog/use-model-catalog.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { useCopyFeedback } from '../../ui/notices/copy-feedback.ts';
import { Menu, type MenuEntry } from '../../ui/surfaces/menu.tsx';
import { Popover } from '../../ui/surfaces/popover.tsx';
import type { PopoverSide } from '../../ui/surfaces/popover-placement.ts';
import { useRowsInPlace } from '../../ui/surfaces/rows-in-place.ts';
import { openSettings } from '../../ui/text/said-text.tsx';
import { CompactCardContext } from './compact-card-scope.ts';
import { ComposerCounterTools } from './composer-counter-tools.tsx';
import { ComposerPromptInput } from './composer-prompt-input.tsx';
import { MediaInputExpandButton } from './media-input-expand-button.tsx';
import { SEND_SHORTCUT } from './send-shortcut.ts';
import { useEarlyOrder } from './use-early-order.ts';
import { useModelOfSettings } from './use-model-of-settings.ts';
import { waysToMoreModels } from './ways-to-models.ts';
import './composer.css';

/**
 * Just the fields that the menu and the checks read, so a caller without full generation options
 * can use the composer.
 */
export type ComposerModelOption = Pick<
  GenerationModelOption,
  'id' | 'label' | 'detail' | 'origin' | 'missingBytes' | 'lacksComfy'
>;

export interface MediaComposerProps {
  /**
   * Becomes part of the action ids, as in `canvas.image-node.prompt`, and decides which ways to
   * more models the menu offers.
   */
  kind: string;
  modelId: string;
  modelLabel: Said;
  modelOptions: readonly ComposerModelOption[];
  /** More are still to come: who chose now would press what moves away. */
  isReadingModels?: boolean;
  /** Draws the menu in place of the plain list. */
  renderModelMenu?: (close: () => void) => ReactNode;
  prompt: string;
  promptPlaceholder?: string;
  promptLabel: string;
  /** In place of the plain field, with the most that it takes. */
  promptField?: ReactNode;
  /**
   * Read just for the count beside a `promptField`, as in 120 / 500. That count takes `length`,
   * where an emoji can be 2; the plain field counts code points, where the same one is 1.
   */
  promptLimit?: number;
  /** Above the words: what they are for. */
  purpose?: ReactNode;
  connectedInputs?: ConnectedNodeInputs;
  /** Says what a connected medium is used for. */
  referenceControl?: (reference: ConnectedReference) => ReactNode;
  /** Stands for the settings while they are folded. */
  settingsSummary?: string;
  settings?: ReactNode;
  /**
   * Puts the settings openly below the layout instead of behind a fold button; `settingsSummary`
   * is then unused.
   */
  inlineSettings?: boolean;
  /** Beside the model: what else one chooses before anything. */
  choices?: ReactNode;
  /** Below everything: what stands in the way, once there is a ComfyUI for the model. */
  children?: ReactNode;
  disabled?: boolean;
  /**
   * Together with an empty `modelId` this doesn't grey out the button where there is a menu: it
   * then opens that menu.
   */
  sendDisabled?: boolean;
  /** A generation is under way. */
  busy?: boolean;
  /** What is under way, where no model generates. */
  busyLabel?: string;
  sendLabel?: string;
  /** Spoken, where several composers stand below one another. */
  sendName?: string;
  sendIcon?: LucideIcon;
  /** The accessible name of the composer. */
  label?: string;
  onModelChange: (modelId: string) => void;
  onPromptChange: (text: string) => void;
  onPromptBlur?: () => void;
  onSend: () => void;
}

/**
 * The state holds an index into these, and the font button steps through them in a circle: after
 * index 2 comes (2 + 1) % 3 = 0.
 */
const FONT_SCALES = [1, 1.25, 1.5];
const SETTINGS_WIDTH = 320;

/** What a card generates from: a model, its settings and a prompt. */
export function MediaComposer(props: MediaComposerProps) {
  const { kind, prompt, promptLabel, connectedInputs, settings, disabled = false, busy = false } = props;
  const t = useTranslate();
  const [font, setFont] = useState(0);
  const [isExpanded, setExpanded] = useState(false);
  const { copied, copy } = useCopyFeedback();
  const prefix = `canvas.${kind}-node`;
  const sendLabel = t(props.sendLabel ?? '生成');
  const cannotSend = disabled || busy || props.sendDisabled === true;
  // A caller's own menu counts even without options, as it may say how to get a model.
  const hasModelMenu = props.modelOptions.length > 0 || props.renderModelMenu !== undefined;
  // Looks at the chosen model alone; others in the list that need ComfyUI don't matter here.
  const lacksComfy = props.modelOptions.some(({ id, lacksComfy }) => lacksComfy && id === props.modelId);
  // Sending gives way to choosing a model in two cases: the chosen one has no ComfyUI to run on,
  // or sending is disabled and none is chosen. It also takes a menu to open, and a composer that
  // is neither disabled, busy nor still reading models. The button then stays enabled although
  // `cannotSend` may be true.
  const lacksModel =
    (lacksComfy || (props.sendDisabled === true && props.modelId === '')) &&
    hasModelMenu &&
    !(disabled || busy || props.isReadingModels);
  // Kept here and not in `ModelChoice`, because the send button, the prompt's shortcut and the
  // ComfyUI notice open the menu too.
  const [isChoosingModel, setChoosingModel] = useState(false);
  // The shortcut doesn't pass through the button and its disabled state, so it gets no action at
  // all while sending is impossible.
  const send = cannotSend ? undefined : props.onSend;
  // The flag is true just while models are being read and that may be what holds sending up, not a
  // lock or a running generation. During the reading `lacksModel` is false, so the action is
  // `send`, which stays undefined until sending is possible.
  const order = useEarlyOrder(
    prompt,
    props.isReadingModels === true && cannotSend && !(disabled || busy),
    lacksModel ? () => setChoosingModel(true) : send,
  );
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for a form's own fields
    <div
      className="media-composer"
      role="group"
      aria-label={t(props.label ?? '生成设置')}
      data-action-ui-id={`${prefix}.composer`}
    >
      {props.purpose}
      <DockedComposerLayout
        references={
          hasInputs(connectedInputs) && (
            <ConnectedInputAttachments inputs={connectedInputs} referenceControl={props.referenceControl} />
          )
        }
        input={
          props.promptField ?? (
            <ComposerPromptInput
              aria-label={t(promptLabel)}
              placeholder={props.promptPlaceholder}
              value={prompt}
              readOnly={disabled}
              fontScale={FONT_SCALES[font]}
              data-action-ui-id={`${prefix}.prompt`}
              data-expanded={isExpanded || undefined}
              onChange={({ target }) => props.onPromptChange(target.value)}
              onBlur={props.onPromptBlur}
              onGenerate={order}
            />
          )
        }
        controls={
          <>
            <InModelPlace>
              <ModelChoice
                {...props}
                actionId={`${prefix}.model`}
                isOpen={isChoosingModel}
                onOpen={setChoosingModel}
              />
            </InModelPlace>
            {props.choices}
            {settings && !props.inlineSettings && (
              <FoldedSettings summary={props.settingsSummary ?? '设置'} actionId={`${prefix}.settings`}>
                {settings}
              </FoldedSettings>
            )}
            <span className="composer-space" />
            {prompt !== '' && (
              <span className="composer-counter">
                {props.promptField ? (
                  <span className="composer-count">{`${prompt.length} / ${props.promptLimit}`}</span>
                ) : (
                  <>
                    <ComposerCounterTools
                      prefix={prefix}
                      copied={copied}
                      count={[...prompt].length}
                      expand={isExpanded}
                      onCopy={() => void copy(prompt)}
                      onAdjustFont={() => setFont((font + 1) % FONT_SCALES.length)}
                    />
                    <MediaInputExpandButton
                      expanded={isExpanded}
                      actionId={`${prefix}.composer-expand`}
                      onClick={() => setExpanded(!isExpanded)}
                    />
                  </>
                )}
              </span>
            )}
            <Button
              look="primary"
              size="s"
              icon={props.sendIcon ?? ArrowUp}
              aria-label={props.sendName}
              busy={busy}
              disabled={cannotSend && !lacksModel}
              data-hover-label={lacksModel ? t('选择模型') : `${sendLabel} ${SEND_SHORTCUT}`}
              actionId={`${prefix}.${lacksModel ? 'first-model' : 'generate'}`}
              onClick={lacksModel ? () => setChoosingModel(true) : props.onSend}
            >
              {busy ? t(props.busyLabel ?? '生成中') : sendLabel}
            </Button>
          </>
        }
      />
      {settings && props.inlineSettings && <div className="composer-settings">{settings}</div>}
      {lacksComfy ? <MissingComfy onOther={() => setChoosingModel(true)} /> : props.children}
    </div>
  );
}

function MissingComfy({ onOther }: { onOther: () => void }) {
  const t = useTranslate();
  // A compact card leaves out the way to the settings; choosing another model remains.
  const isCompact = useContext(CompactCardContext);
  return (
    <div className="composer-notice">
      <p role="status">{t('这个模型需要 ComfyUI，但没有找到它。')}</p>
      <div className="composer-notice-ways">
        {!isCompact && (
          <Button size="s" actionId="canvas.composer.missing-comfyui" onClick={() => openSettings('comfyui')}>
            {t('设置 ComfyUI…')}
          </Button>
        )}
        <Button size="s" actionId="canvas.composer.other-model" onClick={onOther}>
          {t('换一个模型')}
        </Button>
      </div>
    </div>
  );
}

function InModelPlace({ children }: { children: ReactNode }) {
  const place = useContext(NodeToolbarScopeContexts.modelPicker);
  // The toolbar can provide a place for the model button. A portal moves just the DOM nodes:
  // state, context and callbacks stay those of the composer. Without a place the button stays
  // among the controls.
  return place ? createPortal(children, place) : children;
}

/**
 * Undefined and empty inputs both give false, and the layout then gets no references. As a type
 * guard it also spares the caller a second check.
 */
const hasInputs = (inputs: ConnectedNodeInputs | undefined): inputs is ConnectedNodeInputs =>
  inputs !== undefined && inputs.attachments.length + inputs.references.length > 0;

interface ModelChoiceProps extends MediaComposerProps {
  actionId: string;
  /**
   * Owned by `MediaComposer`; the menu asks for a change through `onOpen`.
   */
  isOpen: boolean;
  onOpen: (isOpen: boolean) => void;
}

function ModelChoice({ actionId, isOpen, onOpen, ...props }: ModelChoiceProps) {
  const { kind, modelId, modelOptions, isReadingModels, renderModelMenu, onModelChange } = props;
  const t = useTranslate();
  const isCompact = useContext(CompactCardContext);
  // Both kinds of menu are anchored to the button, wherever `InModelPlace` has put it.
  const trigger = useRef<HTMLButtonElement>(null);
  const close = () => onOpen(false);
  const offered = modelEntries(modelOptions, modelId, isCompact, onModelChange);
  const lacking = modelOptions.filter(({ lacksComfy }) => lacksComfy);
  // The hook has to run in each render, so the condition goes in as its argument: some model lacks
  // ComfyUI, and either the menu is open or the chosen model is the one affected.
  useComfySearch(lacking.length > 0 && (isOpen || lacking.some(({ id }) => id === modelId)));
  const awaitModel = useModelOfSettings(kind, modelOptions, onModelChange);
  // Rows that lead to more models, such as those for settings. A compact card has none, which is
  // why `modelEntries` shows it the models without ComfyUI one by one.
  const ways = (isCompact ? [] : waysToMoreModels(kind, modelOptions)).map((way) => ({
    ...way,
    // Replaces the way's own handler from the spread, which is still called at the end. The
    // waiting starts before that, so it is in place when the way leads off.
    onSelect() {
      // A card without a model takes the one that was chosen last by itself.
      if (modelId !== '') awaitModel();
      way.onSelect();
    },
  }));
  // The line separates, so it needs rows on both sides of it.
  const line: MenuEntry[] = offered.length > 0 && ways.length > 0 ? ['-'] : [];
  const entries = useRowsInPlace(isOpen, [...offered, ...line, ...ways]);
  // A model that is already chosen keeps its name during the reading; the button is disabled
  // either way.
  const modelLabel = isReadingModels && modelId === '' ? '正在读取模型…' : props.modelLabel;
  // Shared by the popover and the plain menu, so both open, close and are named alike.
  const surface = {
    open: isOpen,
    anchor: trigger,
    label: '模型',
    onClose: close,
    actionId: `${actionId}-menu`,
  };
  return (
    <>
      <FoldButton
        ref={trigger}
        label={t(modelLabel)}
        name={`${t('模型')} ${t(modelLabel)}`}
        popup={renderModelMenu ? 'dialog' : 'menu'}
        isOpen={isOpen}
        disabled={props.disabled || isReadingModels || (!renderModelMenu && modelOptions.length === 0)}
        actionId={actionId}
        onClick={() => onOpen(!isOpen)}
      />
      {renderModelMenu ? (
        <Popover {...surface}>{renderModelMenu(close)}</Popover>
      ) : (
        <Menu {...surface} className="composer-models" entries={entries} />
      )}
    </>
  );
}

/** Those of this machine first, but at the end what has to be fetched. Without ComfyUI, one row leads to all that it runs. */
function modelEntries(
  options: readonly ComposerModelOption[],
  chosen: string,
  isCompact: boolean,
  onChoose: (modelId: string) => void,
): MenuEntry[] {
  // What has to be fetched counts as missing wherever it comes from. The test is for undefined, so
  // an option with 0 missing bytes belongs there as well.
  const placeOf = ({ origin, missingBytes }: ComposerModelOption) =>
    missingBytes !== undefined ? 'missing' : origin;
  // The order of the places is the order in the menu; within a place the options keep theirs. A
  // model without ComfyUI is dropped unless the card is compact or it is the chosen one, and where
  // it stays it is disabled.
  const groups = (['local', 'configured', 'missing'] as const).map((place) =>
    options
      .filter((option) => placeOf(option) === place)
      .filter(({ id, lacksComfy }) => !lacksComfy || isCompact || id === chosen)
      .map(({ id, label, detail, lacksComfy }) => ({
        id,
        label,
        detail,
        checked: id === chosen,
        disabled: lacksComfy,
        actionId: 'canvas.composer.model',
        onSelect: () => onChoose(id),
      })),
  );
  // Empty groups go first, so that index 0 is the first group with rows and no line stands at the
  // top. Two local models, none configured and one missing give: row, row, line, row.
  return groups
    .filter((group) => group.length > 0)
    .flatMap((group, index) => (index ? ['-', ...group] : group));
}

function FoldedSettings(props: { summary: string; actionId: string; children: ReactNode }) {
  const { summary, actionId, children } = props;
  const t = useTranslate();
  const trigger = useRef<HTMLButtonElement>(null);
  // One state for two things: null is closed, and a side is open towards it. The side is measured
  // on the click and stays while the panel is open, even if the card moves.
  const [side, setSide] = useState<PopoverSide | null>(null);
  const isOpen = side !== null;
  return (
    <>
      <FoldButton
        ref={trigger}
        label={t(summary)}
        name={`${t('设置')} ${t(summary)}`}
        popup="dialog"
        isOpen={isOpen}
        actionId={actionId}
        onClick={() => setSide(isOpen ? null : roomierSide(trigger.current!))}
      />
      <Popover
        open={isOpen}
        anchor={trigger}
        label="生成设置"
        side={side ?? undefined}
        width={SETTINGS_WIDTH}
        actionId={`${actionId}-panel`}
        onClose={() => setSide(null)}
      >
        <div className="composer-settings">{children}</div>
      </Popover>
    </>
  );
}

/** The list is long: it opens to where more of it is seen. */
function roomierSide(trigger: HTMLElement): PopoverSide {
  const { top, bottom } = trigger.getBoundingClientRect();
  // Compares the room above the button with the room below. In a window 900 high, a button from
  // 600 to 630 has 600 above and 270 below, so the panel opens to the top. Equal room goes to the
  // bottom.
  return top > innerHeight - bottom ? 'top' : 'bottom';
}

export interface FoldButtonProps {
  ref: Ref<HTMLButtonElement>;
  /**
   * The visible text, which is already translated: `FoldButton` doesn't translate.
   */
  label: string;
  /** Spoken. */
  name: string;
  /**
   * Tells assistive technology what opens, so it has to fit the surface: 'menu' for the plain
   * list, 'dialog' for a popover.
   */
  popup: 'menu' | 'dialog';
  isOpen: boolean;
  disabled?: boolean;
  actionId: string;
  onClick: () => void;
}

/**
 * Keeps no state: whether it is open comes in as `isOpen`, and a click just reports. The ref goes
 * to the button itself, which its callers use as an anchor and for measuring.
 */
export const FoldButton = ({
  ref,
  label,
  name,
  popup,
  isOpen,
  disabled,
  actionId,
  onClick,
}: FoldButtonProps) => (
  <button
    ref={ref}
    type="button"
    className="composer-fold"
    aria-label={name}
    aria-haspopup={popup}
    aria-expanded={isOpen}
    disabled={disabled}
    data-action-ui-id={actionId}
    onClick={onClick}
  >
    <span>{label}</span>
    <Icon icon={ChevronDown} size="menu" />
  </button>
);
