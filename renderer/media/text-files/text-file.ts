// A text file of the project while somebody edits it. What was typed stays until the file holds it, whatever goes wrong, and
// only what was read is ever written over.
import { createStore } from 'zustand/vanilla';
import type { FileContent } from '../../../config/contracts/asset-operations.ts';
import { callerText, failureOf, thrown } from '../../../config/contracts/failure.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';

export interface TextFileState {
  /** Nothing can be typed before the file is read. */
  isRead: boolean;
  draft: string;
  savedText: string;
  isDirty: boolean;
  isSaving: boolean;
  /** What went wrong last. */
  message: Said | null;
}

export interface TextFileHost {
  read(): Promise<Pick<FileContent, 'content' | 'sha256'>>;
  /** Makes one write of the store; `expectedSha256` is of the content that it takes the place of. */
  write(content: string, expectedSha256: string): Promise<unknown>;
  isReadOnly(): boolean;
  failureText(error: unknown): Said;
  /** Shows what has taken the place of a text right after that was written, as an undone step does; else it is a failure. */
  followsAtOnce?: boolean;
}

/** What whoever reads the file flushes first; its editor is registered under it. */
export const textFileResource = (assetId: string): string => `asset:${assetId}`;

export type TextFile = ReturnType<typeof createTextFile>;

export function createTextFile(host: TextFileHost) {
  const { read, write, isReadOnly, failureText, followsAtOnce = false } = host;
  const state = createStore<TextFileState>(() => ({
    isRead: false,
    draft: '',
    savedText: '',
    isDirty: false,
    isSaving: false,
    message: null,
  }));
  /** As it was last read. */
  let known = { content: '', sha256: '' };
  /** Sent, and maybe written although nothing confirmed it. */
  let unanswered: string | undefined;
  let pending = 0;
  let queue: Promise<unknown> = Promise.resolve();

  /** One after the other: what is read while the file is written would be taken for newer than it is. */
  function inTurn<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const done = queue.then(work);
    queue = done;
    return done;
  }

  function take({ content, sha256 }: Pick<FileContent, 'content' | 'sha256'>): void {
    known = { content, sha256 };
    state.setState({ isRead: true, draft: content, savedText: content, isDirty: false, message: null });
  }

  /** Whoever goes back to the saved text may have to write it again. */
  const isUnsaved = (draft: string): boolean =>
    draft !== state.getState().savedText || unanswered !== undefined;

  /** Whatever was typed gives way: `before` is the last moment to put it aside. */
  const open = (before?: () => void): Promise<void> =>
    inTurn(async () => {
      try {
        const found = await read();
        if (state.getState().isDirty) before?.();
        take(found);
      } catch (error) {
        state.setState({ message: failureText(error) });
      }
    });

  async function store(text: string): Promise<boolean> {
    try {
      if (unanswered !== undefined) {
        const { content, sha256 } = await read();
        if (content === unanswered) known = { content, sha256 };
        unanswered = undefined;
      }
      // An earlier write may have stored it already.
      if (text !== known.content) {
        unanswered = text;
        await write(text, known.sha256);
        const found = await read();
        const isOvertaken = found.content !== text;
        if (isOvertaken && !(followsAtOnce && state.getState().draft === text)) {
          throw new Error('file_content_changed');
        }
        unanswered = undefined;
        if (isOvertaken) {
          take(found);
          return true;
        }
        known = { content: found.content, sha256: found.sha256 };
      }
      state.setState(({ draft }) => ({ savedText: text, isDirty: draft !== text, message: null }));
      return true;
    } catch (error) {
      state.setState(({ draft }) => ({ isDirty: isUnsaved(draft), message: failureText(error) }));
      return false;
    } finally {
      pending -= 1;
      state.setState({ isSaving: pending > 0 });
    }
  }

  /** Each write stands on what the one before has left. */
  function save(): Promise<boolean> {
    const { draft } = state.getState();
    pending += 1;
    state.setState({ isSaving: true });
    return inTurn(() => store(draft));
  }

  /** The file may have changed under a draft. */
  let isBehind = false;
  /** Somebody else may have written the file, or a step was taken back. */
  const follow = (): Promise<void> =>
    inTurn(async () => {
      const isFree = () => pending === 0 && !state.getState().isDirty;
      isBehind = !isFree();
      if (isBehind) return;
      const now = await read().catch(() => null);
      isBehind = !isFree();
      if (!isBehind && now && now.sha256 !== known.sha256) take(now);
    });

  let isKeepingUp = false;
  /** Saves what is written faster than it can be stored: of the texts that wait, only the newest counts. */
  async function keepUp(): Promise<void> {
    if (isKeepingUp) return;
    isKeepingUp = true;
    while (state.getState().isDirty && (await save()));
    isKeepingUp = false;
  }

  return Object.freeze({
    state,
    open,
    save,
    keepUp,
    write(draft: string): void {
      const isDirty = isUnsaved(draft);
      state.setState({ draft, isDirty });
      if (isBehind && !isDirty) void follow();
    },
    follow,
    /** Tries again what could not be written. */
    async settle(): Promise<void> {
      await queue;
      if (state.getState().isDirty && !isReadOnly() && !(await save()))
        throw thrown(state.getState().message);
    },
    isUnsettled: () => pending > 0 || state.getState().isDirty,
    /** Of the file as it was last read. */
    sha256: () => known.sha256,
  });
}

const CHINESE = /[\u4e00-\u9fff]/;
/** Nobody knows whether the file was written. */
const BROKEN_OFF = 'ECONNRESET';

/** What the editor of a file says of a failure: the first row whose words it has, else its own sentence. */
export function fileFailure(
  error: unknown,
  rows: readonly (readonly [words: RegExp, text: string])[],
  otherwise: string,
): Said {
  const failed = failureOf(error);
  const words = `${failed.code} ${callerText(failed)}`;
  const [, row] = rows.find(([pattern]) => pattern.test(words)) ?? [];
  if (row) return row;
  if (hasMessage(failed)) return failed.code === BROKEN_OFF ? otherwise : failed;
  const text = callerText(failed);
  return CHINESE.test(text) ? text : otherwise;
}
