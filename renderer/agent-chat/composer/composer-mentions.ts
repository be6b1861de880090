// What opens the list above the field while one types: "@" for what is in the project, "/" and "$" for skills.
import type { EditorState } from 'prosemirror-state';

export interface MentionTrigger {
  readonly prefix: '@' | '/' | '$';
  readonly query: string;
  /** In the document: the prefix begins there, the caret stands at the end. */
  readonly from: number;
  readonly to: number;
  /** Nothing was written before it. */
  readonly atStart: boolean;
}

const CHIP = '\u200B';
const COMMAND = /(?:^|[\s\u200B])([/$])([^\s@/$\u200B]*)$/;
const MENTION = /(@)([^\s@\u200B]*)$/;

export function detectMentionTrigger({ selection, doc }: EditorState): MentionTrigger | undefined {
  const { $from: caret, empty } = selection;
  if (!empty || !caret.parent.isTextblock) return undefined;
  const before = caret.parent.textBetween(0, caret.parentOffset, undefined, ({ type }) =>
    type.name === 'hardBreak' ? '\n' : CHIP,
  );
  const [, prefix, query] = COMMAND.exec(before) ?? MENTION.exec(before) ?? [];
  if (prefix === undefined || query === undefined) return undefined;
  const length = prefix.length + query.length;
  const isFirst = caret.index(0) === 0 && doc.firstChild === caret.parent;
  return {
    prefix: prefix as MentionTrigger['prefix'],
    query,
    from: caret.pos - length,
    to: caret.pos,
    atStart: isFirst && before.slice(0, -length).trim() === '' && !before.includes(CHIP),
  };
}

export type MenuMove = 'pass' | 'close' | 'select' | { to: number };

export function menuMoveFor(key: string, active: number, count: number): MenuMove {
  if (key === 'Escape') return 'close';
  if (count === 0) return 'pass';
  if (key === 'ArrowDown') return { to: (active + 1) % count };
  if (key === 'ArrowUp') return { to: (active - 1 + count) % count };
  return key === 'Enter' || key === 'Tab' ? 'select' : 'pass';
}
