// Sentences that hold a name or a reason, so that no dictionary can know them whole.

type Part = (text: string) => string;

/** The labels of a numbered version. */
const VERSION = /^(取消置顶|置顶|重命名|删除|从)?版本 (\d+)( 标题| 创建新文本节点)?$/;
/**
 * Keys are the prefixes that VERSION can capture. A label without a prefix has no entry here and
 * falls back to plain “Version”.
 */
const VERSION_ACTIONS: Readonly<Record<string, string>> = {
  取消置顶: 'Unpin version',
  置顶: 'Pin version',
  重命名: 'Rename version',
  删除: 'Delete version',
  从: 'New text node from version',
};

/**
 * Tried from the top, and the first match wins. Captured groups become the arguments after `t`, in
 * order, so a new group in a pattern shifts them.
 */
const SENTENCES: readonly [RegExp, (t: Part, ...parts: (string | undefined)[]) => string][] = [
  [/^画布更改尚未保存。(.+)$/s, (t, reason = '') => `The canvas is not saved yet. ${t(reason)}`],
  [
    /^当前画布写入失败，修改仍保留。(?:原因：(.+))?$/s,
    (_, reason) =>
      `The canvas could not be saved. Your changes are kept.${reason ? ` The reason: ${reason}` : ''}`,
  ],
  [
    /^(?:(节点|连线)「(.+)」|画布)的(.+)有两份不同修改。当前修改仍保留。$/s,
    (t, kind, name, field = '') =>
      `${subject(kind, name)} was changed here and elsewhere (${t(field)}). Your changes are kept.`,
  ],
  [
    /^(?:(节点|连线)「(.+)」|画布)的变更有冲突。当前修改仍保留。$/s,
    (_, kind, name) => `${subject(kind, name)} was changed here and elsewhere. Your changes are kept.`,
  ],
];

export function composedInEnglish(text: string, translate: Part): string | undefined {
  const version = VERSION.exec(text);
  if (version) {
    const [, action = '', number, rest] = version;
    // “重命名版本 3” gives “Rename version 3”, and “版本 3 标题” gives “Title of version 3”.
    return rest === ' 标题'
      ? `Title of version ${number}`
      : `${VERSION_ACTIONS[action] ?? 'Version'} ${number}`;
  }
  // Every pattern in SENTENCES needs a “。”, so other texts skip them. A sentence added without one
  // would never be reached.
  if (!text.includes('。')) return undefined;
  for (const [pattern, say] of SENTENCES) {
    const found = pattern.exec(text);
    if (found) return say(translate, ...found.slice(1));
  }
  return undefined;
}

/**
 * `kind` is undefined when the pattern matched its bare 画布 branch, which captures neither kind nor
 * name.
 */
function subject(kind: string | undefined, name: string | undefined): string {
  if (!kind) return 'The canvas';
  return kind === '节点' ? `The node “${name}”` : `The link “${name}”`;
}
