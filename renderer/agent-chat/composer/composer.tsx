/*
 * Draws the composer: the field, the list above it, the notices and the tools below, around an
 * editor that React does not render itself. A layout effect builds that editor with
 * createComposerText. Its words go to the composer store through onTokens and come back through
 * syncEditorWithTokens when a store changes. The editor reports chips and the mention trigger into
 * React state; useComposerMenu turns the trigger into items, and pick writes the chosen one back
 * through the editor. Sending passes through send, which submits at once or remembers the words
 * until the conversation is ready and a provider is chosen.
 */
import { ArrowUp, Paperclip, RotateCw, Square, X } from 'lucide-react';
import {
  type ChangeEvent,
  type KeyboardEvent as PressedKey,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { useStore } from 'zustand';
import { callerText, finding } from '../../../config/contracts/failure.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';
import type { AgentService } from '../../agent/agentService.ts';
import { humanizeAgentFailureText } from '../../agent/answers/humanized-failure.ts';
import type { ChosenProvider } from '../../agent/turns/agent-transport.ts';
import { APPLICATION_MENU } from '../../chat/application-menu.ts';
import { takesAwaitedFocus } from '../../chat/awaited-field.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { focusableElements } from '../../ui/surfaces/focus.ts';
import { SaidText } from '../../ui/text/said-text.tsx';
import './composer.css';
import { ContextMeter } from '../context-meter.tsx';
import { PermissionMenu } from '../permission-menu.tsx';
import { readChosenProvider } from '../provider-choice.ts';
import { ComposerAnnotations } from './composer-annotations.tsx';
import { type MentionTrigger, menuMoveFor } from './composer-mentions.ts';
import { isWritten, MENU_ID, type MentionItem, MentionSuggestionList, optionId } from './composer-menu.tsx';
import { ReferenceChip } from './composer-reference-chip.tsx';
import { AnswerSelectionAction } from './composer-selection.tsx';
import { ComposerSkills } from './composer-skills.tsx';
import { type ComposerText, createComposerText, type ShownChip } from './composer-text.ts';
import { useComposerMenu } from './use-composer-menu.ts';

export interface ComposerProps {
  service: AgentService;
  projectId: string;
  /** Nobody can answer while it is absent. */
  chosen: ChosenProvider | undefined;
  /** Another conversation was chosen: what is written until that is there isn't meant for this one. */
  isLeft: boolean;
}

/** The field in which one writes to the agent, with what goes along. */
export function Composer({ service, projectId, chosen, isLeft }: ComposerProps) {
  const t = useTranslate();
  const { composer } = service;
  const { isAnswering } = useStore(service.state);
  const { importing, unattached, problem, annotations } = useStore(composer.state);
  // Following the tokens also draws the component again when they change. composer.isBlank() below
  // is a plain call during render and subscribes to nothing itself.
  const draft = useStore(service.conversation.state, ({ conversation }) => conversation?.composerTokens);
  const status = useStore(service.conversation.state, (state) => state.status);
  const [chips, setChips] = useState<readonly ShownChip[]>([]);
  const [trigger, setTrigger] = useState<MentionTrigger>();
  const [active, setActive] = useState(0);
  const found = useComposerMenu(service, trigger);
  const host = useRef<HTMLDivElement>(null);
  const files = useRef<HTMLInputElement>(null);
  const editor = useRef<ComposerText>(undefined);
  const label = t('写给 Agent');
  const canSend = chosen !== undefined && status === 'ready';

  // This can stay true after a provider is chosen, so the notice below also checks that chosen is
  // absent.
  const [asksForModel, askForModel] = useState(false);
  // Turned into a string so that what is written at two moments compares by value and not by
  // object identity.
  const wordsNow = () => JSON.stringify(composer.content());
  /** Sent before the conversation, or who may answer, was known: it goes once both are, unless its user writes on. */
  const early = useRef<{ words: string; isNow: boolean }>(undefined);
  // Submits when a provider is there and the conversation is ready. Otherwise the words are
  // remembered in early, and the effect below sends them. Each call first forgets the earlier one,
  // so at most one send is waiting.
  const send = (isNow: boolean) => {
    early.current = undefined;
    if (chosen && canSend) return void service.submit(chosen, isNow);
    early.current = { words: wordsNow(), isNow };
    if (chosen) return;
    // The provider read here isn't used to send; it only settles whether waiting makes sense. If
    // there is none, the remembered words are dropped and the notice appears. If there is one, the
    // send waits until it arrives as the chosen prop.
    void readChosenProvider().then((found) => {
      if (!found) early.current = undefined;
      askForModel(!found);
    });
  };
  // Without a dependency list this runs after each render, so it notices the first one in which
  // both conditions hold. The ref is emptied before submitting, or the next render would send
  // again.
  useEffect(() => {
    const { words, isNow = false } = early.current ?? {};
    if (!words || !chosen || !canSend) return;
    early.current = undefined;
    // Words changed meanwhile cancel the send: if "fix" was sent early and the field holds "fix
    // it" by now, the strings differ and nothing goes out.
    if (words === wordsNow()) void service.submit(chosen, isNow);
  });
  // Written items replace the trigger as text with a blank behind them: the command "/goal"
  // becomes "/goal ", and a skill with the id "plan" becomes "$plan ". Any other item becomes a
  // chip, and only if composer.hold accepts it.
  const pick = (item: MentionItem) => {
    if (!trigger) return;
    if (isWritten(item)) editor.current?.pick(trigger, `${item.kind === 'skill' ? '$' : ''}${item.id} `);
    else if (composer.hold(item)) editor.current?.pick(trigger, item);
    // Closes the list even where hold refused the item. It comes after the editor's pick, whose
    // own transaction reports a trigger through onTrigger, so this value is the one that stays.
    setTrigger(undefined);
  };
  // True tells the editor that the key is used up. False lets it go on, so an Enter that the list
  // passes on gets as far as onSend.
  const onMenuKey = ({ key }: KeyboardEvent): boolean => {
    if (!trigger) return false;
    // What is still being looked for is chosen once it is there: half a word isn't sent.
    if (!found && (key === 'Enter' || key === 'Tab')) {
      // The key is swallowed now and made good by the effect below, once the items are there.
      isAwaited.current = true;
      return true;
    }
    const move = menuMoveFor(key, active, found?.length ?? 0);
    if (move === 'pass') return false;
    // Closing lasts until the editor's next transaction, which reports the trigger anew if the
    // caret still stands at one. When selecting, an index without an item falls back to the first.
    if (move === 'close') setTrigger(undefined);
    else if (move === 'select') pick(found![active] ?? found![0]!);
    else setActive(move.to);
    return true;
  };
  const isAwaited = useRef(false);
  // Settles an Enter or Tab that came before the items: the first item is picked, or the message
  // is sent if nothing fits. The wait ends with that, and also when the trigger goes away before
  // anything was found.
  useEffect(() => {
    if (found && isAwaited.current) {
      if (found[0]) pick(found[0]);
      else send(false);
    }
    if (found || !trigger) isAwaited.current = false;
  });
  // The editor outlives the render that created it. Through this ref its callbacks reach the
  // functions of the latest render; held directly, they would keep seeing the old trigger, items
  // and provider.
  const latest = useRef({ send, onMenuKey });
  latest.current = { send, onMenuKey };

  // The dependencies are few because each change of one destroys the editor and builds another.
  // The words survive, as they are read from composer.content() again, but the undo history and
  // the caret's place are lost.
  useLayoutEffect(() => {
    // Several members of composer are handed over as bare functions, so they have to work without
    // composer as their "this".
    const created = createComposerText(host.current!, {
      content: composer.content(),
      attributes: {
        class: 'chat-composer-text',
        role: 'textbox',
        'aria-multiline': 'true',
        'aria-label': label,
      },
      stored: composer.content,
      onTokens: composer.write,
      onChips: setChips,
      onTrigger(next) {
        // The editor reports after each transaction. Returning the former object while place and
        // query are the same leaves the state unchanged, so mere repeats don't count as a new
        // trigger.
        setTrigger((before) =>
          before?.from === next?.from && before?.query === next?.query ? before : next,
        );
        setActive(0);
      },
      onMenuKey: (event) => latest.current.onMenuKey(event),
      onSend: (isNow) => latest.current.send(isNow),
      onFiles: (dropped, offset) => void composer.importComposerFiles(dropped, offset),
      onReference: composer.addReference,
      referenceOf: composer.reference,
    });
    editor.current = created;
    if (takesAwaitedFocus()) created.writeOn();
    // Compares the tokens by identity, so a change of status or of another part of the
    // conversation doesn't touch the editor.
    const unfollow = service.conversation.state.subscribe(({ conversation }, before) => {
      if (conversation?.composerTokens !== before.conversation?.composerTokens)
        created.syncEditorWithTokens();
    });
    // What goes out leaves the field at once, and the conversation keeps it until it is taken.
    const unfollowDeparted = composer.state.subscribe(() => void created.syncEditorWithTokens());
    // The subscriptions end first, so that no store change reaches a destroyed view.
    return () => {
      unfollow();
      unfollowDeparted();
      created.destroy();
    };
  }, [label, service, composer]);
  const isOpen = trigger !== undefined;
  // Runs after the effect that sets editor.current, because it is declared behind it. describe
  // starts from the fixed attributes each time, so an empty object takes both of these away again.
  useLayoutEffect(
    () =>
      editor.current?.describe(
        isOpen ? { 'aria-controls': MENU_ID, 'aria-activedescendant': optionId(active) } : {},
      ),
    [isOpen, active],
  );

  const onChosen = ({ target }: ChangeEvent<HTMLInputElement>) => {
    // The files are copied into an array before the input is cleared below, since clearing it
    // empties its list.
    void composer.importComposerFiles([...(target.files ?? [])], editor.current?.offset());
    // Without this, choosing the same file again would raise no change event.
    target.value = '';
  };
  const isBlank = composer.isBlank();
  return (
    <div className="chat-composer" inert={isLeft} data-draft={draft === undefined ? undefined : ''}>
      <AnswerSelectionAction composer={composer} />
      {trigger && (
        <MentionSuggestionList projectId={projectId} items={found} activeIndex={active} onPick={pick} />
      )}
      {asksForModel && !chosen && (
        <p className="chat-note" data-trouble="" role="alert">
          <span>
            <SaidText said={finding('AGENT_MODEL_MISSING')} section="agentModels" />
          </span>
        </p>
      )}
      {problem && problem.code !== 'AGENT_CONVERSATION_ELSEWHERE' && (
        <p className="chat-note" data-trouble="" role="alert">
          <span>
            <SaidText
              said={hasMessage(problem) ? problem : humanizeAgentFailureText(callerText(problem))}
              section="agentModels"
            />
          </span>
        </p>
      )}
      {unattached.length > 0 && (
        <p className="chat-note">
          <span className="chat-composer-space">{unattached.map(({ name }) => name).join(', ')}</span>
          <IconButton icon={RotateCw} label="重试" onClick={() => void composer.attachForSending()} />
          <IconButton icon={X} label="移除" onClick={composer.dropUnattached} />
        </p>
      )}
      {annotations.length > 0 && <ComposerAnnotations composer={composer} />}
      <div ref={host} className="chat-composer-field" data-empty={isBlank || undefined} data-hint={label} />
      {chips.map((chip, index) =>
        createPortal(
          <ReferenceChip
            projectId={projectId}
            reference={{
              id: chip.referenceId,
              kind: chip.kind,
              label: chip.label,
              description: composer.reference(chip.referenceId)?.description,
            }}
            onRemove={chip.remove ?? (() => composer.removeReference(chip.referenceId))}
          />,
          chip.dom,
          // One thing may be named twice.
          String(index),
        ),
      )}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only where Tab leads from its last control */}
      <div className="chat-composer-tools" onKeyDown={(event) => handOverToMenu(event, t(APPLICATION_MENU))}>
        <input ref={files} type="file" multiple hidden onChange={onChosen} data-testid="chat-files" />
        <IconButton
          icon={Paperclip}
          label="添加附件"
          actionId="chat.attach"
          disabled={status !== 'ready'}
          onClick={() => files.current?.click()}
        />
        <ComposerSkills onPick={(name) => editor.current?.insertSkillCommand(name)} />
        <PermissionMenu />
        {importing > 0 && (
          <span className="chat-note" role="status">
            <Spinner />
            {t('正在导入附件…')}
          </span>
        )}
        <span className="chat-composer-space" />
        {chosen && <ContextMeter service={service} chosen={chosen} />}
        {isAnswering && isBlank ? (
          <IconButton
            icon={Square}
            label="停止"
            actionId="chat.stop"
            onClick={() => {
              // A failure to stop is dropped here, and the focus moves without waiting for the
              // outcome.
              void service.stop().catch(() => {});
              // The button goes with the answer.
              editor.current?.focus();
            }}
          />
        ) : (
          <IconButton
            icon={ArrowUp}
            label="发送"
            actionId="chat.send"
            disabled={isBlank || !canSend}
            onClick={() => send(false)}
          />
        )}
      </div>
    </div>
  );
}

/** Behind the last control of the chat the page begins anew, with its menu. */
function handOverToMenu(event: PressedKey<HTMLElement>, menuLabel: string): void {
  const { key, shiftKey, currentTarget, target } = event;
  // Shift+Tab and keys pressed inside a popover keep their usual course.
  if (key !== 'Tab' || shiftKey || (target as Element).closest('.composer-popover')) return;
  // Controls without a box, such as the hidden file input, have no client rects and can't count as
  // the last one.
  const last = focusableElements(currentTarget).findLast((each) => each.getClientRects().length > 0);
  const menu = document.querySelector<HTMLElement>(`[aria-label="${CSS.escape(menuLabel)}"]`);
  if (target !== last || !menu) return;
  // Otherwise the browser would carry out its own Tab as well and move on from the menu.
  event.preventDefault();
  menu.focus();
}
