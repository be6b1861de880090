// What is being written in one conversation: words, references, notes on earlier answers, files that are coming in. It belongs to
// the conversation, so that whatever arrives late arrives where it was asked for.
import { createStore, type StoreApi } from 'zustand/vanilla';
import {
  type ComposerReference,
  composerReferencesOf,
  MAX_REFERENCES,
} from '../../../config/contracts/agents/composer-references.ts';
import {
  type ComposerState,
  type ComposerToken,
  draftOf,
  isBlankMessage,
  messagePromptTokens,
  normalizeComposerTokens,
  reboundTokens,
  referenceIdsIn,
  textToken,
  withoutReference,
  withReference,
} from '../../../config/contracts/agents/composer-tokens.ts';
import {
  MAX_ANNOTATIONS,
  MAX_QUOTE,
  type ResponseAnnotation,
} from '../../../config/contracts/agents/response-annotation.ts';
import { callerText, type Failure, failureOf, finding } from '../../../config/contracts/failure.ts';
import { isNonBlank, textOf } from '../../../config/contracts/json-values.ts';
import { noteLeft } from '../../chat/user-writing.ts';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import { SENDING } from './composer-quit-guard.ts';
import type { AgentConversationStore } from './conversation-store.ts';
import { DRAFT_KEYS } from './merged-conversation.ts';
import { type ImportFiles, importChatAttachments, requireAttachable } from './references/attachments.ts';
import { goneReferences } from './references/reference-checks.ts';

export interface ComposerSessionState {
  readonly annotations: readonly ResponseAnnotation[];
  /** How many files are coming in. */
  readonly importing: number;
  /** Files that could not come in. They are tried again with the message. */
  readonly unattached: readonly File[];
  /** What the last wish met with. */
  readonly problem: Failure | undefined;
}

export interface ComposerContent extends ComposerState {
  readonly annotations: readonly ResponseAnnotation[];
}

/** A message on its way: out of the field, and kept until it is taken. */
export interface DepartedMessage {
  readonly content: ComposerContent;
  /** One that wasn't taken stands in the field again, before what was written meanwhile. */
  settle(isTaken: boolean): void;
}

export interface ComposerSession {
  readonly state: StoreApi<ComposerSessionState>;
  content(): ComposerContent;
  isBlank(): boolean;
  /** As it reads in the field. */
  write(tokens: readonly ComposerToken[]): void;
  /** Behind the words when no place is given. False when there is no room for it. */
  addReference(reference: ComposerReference, offset?: number): boolean;
  /** Before the field itself takes it in. False when there is no room for it. */
  hold(reference: ComposerReference): boolean;
  removeReference(referenceId: string): void;
  /** One that is named among the words, or was. */
  reference(referenceId: string): ComposerReference | undefined;
  /** What follows is taken as something to reach, however many steps it takes. */
  beginGoal(): void;
  /** Other parts of the page have something to say. */
  append(text: string): void;
  /** All of them, or none. */
  importComposerFiles(
    files: readonly File[],
    offset?: number,
    motionStyleExamples?: boolean,
  ): Promise<boolean>;
  /** What the message needs before it can be sent: the given files, or those that could not come in before. */
  attachForSending(files?: readonly File[]): Promise<boolean>;
  dropUnattached(): void;
  annotate(quote: string, targetMessageId: string): void;
  changeAnnotations(change: (known: readonly ResponseAnnotation[]) => readonly ResponseAnnotation[]): void;
  /** What is written from here on belongs to the next message. */
  depart(): DepartedMessage;
  restore(content: ComposerContent): void;
  report(problem: unknown): void;
  /** What kept the message from being sent. What it names and is no longer there is taken out. */
  reportUnsent(problem: unknown): void;
}

const GOAL = /^\s*\/(?:goal|loop)\b/i;

const NOTHING: ComposerState = { tokens: [], references: [] };

function inLines(parts: readonly ComposerState[]): ComposerState {
  const [first = NOTHING, ...others] = parts.filter(({ tokens }) => !isBlankMessage(tokens));
  if (others.length === 0) return parts.length === 1 ? parts[0]! : first;
  const references = new Map(
    [first, ...others].flatMap((part) => part.references.map((each) => [each.id, each])),
  );
  const tokens = [...first.tokens, ...others.flatMap((part) => [textToken('\n'), ...part.tokens])];
  return { tokens: normalizeComposerTokens(tokens), references: [...references.values()] };
}

/** The message waits for its files. */
const unsentFor = (reason: Failure): Failure =>
  finding('HOME_REFERENCE_IMPORT_FAILED', { text: `HOME_REFERENCE_IMPORT_FAILED:${callerText(reason)}` });

export function createComposerSession(
  conversation: AgentConversationStore,
  projectId: string,
  importFiles: ImportFiles | undefined,
): ComposerSession {
  const state = createStore<ComposerSessionState>(() => ({
    annotations: [],
    importing: 0,
    unattached: [],
    problem: undefined,
  }));
  /** A chip that was deleted may come back by an undo. */
  const seen = new Map<string, ComposerReference>();
  /** The project keeps them with what is written behind them: a window that ends now loses nothing. */
  let departed: readonly ComposerState[] = [];
  let writtenSince: ComposerState = NOTHING;

  function read(): ComposerState {
    return departed.length > 0 ? writtenSince : readStored();
  }

  function readStored(): ComposerState {
    const stored = conversation.state.getState().conversation;
    const references = composerReferencesOf(stored?.composerReferences, projectId);
    for (const reference of references) seen.set(reference.id, reference);
    const draft = textOf(stored?.draft);
    const tokens = reboundTokens(stored?.composerTokens, references);
    const promptTokens = draftOf(tokens) === draft ? tokens : [];
    return {
      references,
      tokens: messagePromptTokens({ commandText: draft, references, promptTokens, draft }),
    };
  }

  function store(written: ComposerState): void {
    writtenSince = written;
    const { tokens, references } = inLines([...departed, written]);
    const ids = new Set(referenceIdsIn(tokens));
    noteLeft(draftOf(tokens), textOf(conversation.state.getState().conversation?.draft));
    conversation.edit(
      tokens.length === 0
        ? Object.fromEntries(DRAFT_KEYS.map((name) => [name, undefined]))
        : {
            draft: draftOf(tokens),
            composerTokens: tokens,
            composerReferences: references.filter(({ id }) => ids.has(id)),
          },
    );
  }

  function keep(written: ComposerState): void {
    store(written);
    if (state.getState().problem) state.setState({ problem: undefined });
  }

  const report = (problem: unknown) => state.setState({ problem: failureOf(problem) });

  function addReference(reference: ComposerReference, offset?: number): boolean {
    const known = read();
    if (reference.projectId !== projectId) {
      report(finding('CROSS_PROJECT_REFERENCE'));
      return false;
    }
    const next = withReference(known, reference, offset ?? draftOf(known.tokens).length);
    if (next) keep(next);
    else report(finding('REFERENCE_LIMIT_EXCEEDED', { limit: MAX_REFERENCES }));
    return next !== undefined;
  }

  async function importComposerFiles(
    files: readonly File[],
    offset?: number,
    motionStyleExamples = false,
    faultOf = (reason: Failure): Failure => finding('CHAT_ATTACHMENT_IMPORT_FAILED', { reason }),
  ): Promise<boolean> {
    if (files.length === 0) return true;
    const held = read().references.length + state.getState().importing;
    try {
      requireAttachable(files, held);
    } catch (error) {
      report(error);
      return false;
    }
    const at = offset ?? draftOf(read().tokens).length;
    state.setState(({ importing }) => ({ importing: importing + files.length, problem: undefined }));
    let release = () => {};
    try {
      release = registerExitGuard(SENDING);
      const references = await importChatAttachments({ projectId, files, importFiles, motionStyleExamples });
      return references.every((reference) => addReference(reference, at));
    } catch (error) {
      state.setState(({ unattached }) => ({ unattached: [...unattached, ...files] }));
      report(faultOf(failureOf(error)));
      return false;
    } finally {
      release();
      state.setState(({ importing }) => ({ importing: importing - files.length }));
    }
  }

  const session: ComposerSession = Object.freeze({
    state,
    content: () => ({ ...read(), annotations: state.getState().annotations }),
    isBlank() {
      const { annotations, unattached } = state.getState();
      const isSilent = annotations.every(({ note }) => !isNonBlank(note));
      return isBlankMessage(read().tokens) && isSilent && unattached.length === 0;
    },
    write(tokens: readonly ComposerToken[]) {
      const { references } = read();
      for (const reference of references) seen.set(reference.id, reference);
      keep({ tokens, references: [...new Set(referenceIdsIn(tokens))].flatMap((id) => seen.get(id) ?? []) });
    },
    addReference,
    hold(reference: ComposerReference) {
      const { references } = read();
      const hasRoom = references.length < MAX_REFERENCES || references.some(({ id }) => id === reference.id);
      if (hasRoom) seen.set(reference.id, reference);
      else report(finding('REFERENCE_LIMIT_EXCEEDED', { limit: MAX_REFERENCES }));
      return hasRoom;
    },
    removeReference: (referenceId: string) => keep(withoutReference(read(), referenceId)),
    reference: (referenceId: string) => seen.get(referenceId),
    beginGoal() {
      const { tokens, references } = read();
      if (!GOAL.test(draftOf(tokens))) keep({ references, tokens: [textToken('/goal '), ...tokens] });
    },
    append(text: string) {
      const { tokens, references } = read();
      const draft = draftOf(tokens);
      const added = draft.trim() === '' ? text : `\n\n${text}`;
      keep({ references, tokens: [...tokens, textToken(added)] });
    },
    importComposerFiles,
    async attachForSending(files: readonly File[] = state.getState().unattached) {
      state.setState({ unattached: [] });
      return importComposerFiles(files, undefined, false, unsentFor);
    },
    dropUnattached: () => state.setState({ unattached: [], problem: undefined }),
    annotate(quote: string, targetMessageId: string) {
      const { annotations } = state.getState();
      if (annotations.length >= MAX_ANNOTATIONS) return;
      const id = `annotation_${Date.now()}_${annotations.length}`;
      const added = { id, quote: quote.slice(0, MAX_QUOTE), note: '', targetMessageId };
      state.setState({ annotations: [...annotations, added] });
    },
    changeAnnotations: (change: Parameters<ComposerSession['changeAnnotations']>[0]) =>
      state.setState(({ annotations }) => ({ annotations: change(annotations) })),
    depart() {
      const content = session.content();
      departed = [...departed, content];
      store(NOTHING);
      state.setState({ annotations: [], problem: undefined });
      return {
        content,
        settle(isTaken: boolean) {
          if (!departed.includes(content)) return;
          const written = read();
          departed = departed.filter((each) => each !== content);
          store(isTaken ? written : inLines([content, written]));
          if (isTaken) return;
          state.setState(({ annotations }) => ({ annotations: [...content.annotations, ...annotations] }));
        },
      };
    },
    restore({ annotations, ...content }: ComposerContent) {
      keep(content);
      state.setState(({ annotations: own }) => ({ annotations: [...annotations, ...own] }));
    },
    report,
    reportUnsent(problem: unknown) {
      const gone = goneReferences(problem);
      if (gone.length > 0) keep(gone.reduce(withoutReference, read()));
      report(gone.length > 0 ? finding('REFERENCES_REMOVED', { count: gone.length }) : problem);
    },
  });
  return session;
}
