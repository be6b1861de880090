// What the ending of a code tells by itself. It does for faults that people hardly ever meet: whoever adds one that they will
// meet gives it a sentence of its own, which says what was wrong and what leads on.
import type { Sentence } from './message-table.ts';

/**
 * The order of the rows decides, since the first that matches wins: already_exists fits
 * already_\w+ here and exists in the last row, and so is told as work in progress. The last row
 * stays last because \w*invalid\w* takes in whatever surrounds that word, even INVALID_PARAMS.
 * Each sentence is Chinese first, then English. The alternatives are pieces of a pattern in a
 * string, which is why their backslashes are doubled.
 */
const ENDINGS: readonly (readonly [endings: string, Sentence])[] = [
  ['cancelled|aborted', ['操作已取消。', 'This was cancelled.']],
  [
    'unavailable|not_ready|unsupported|not_supported|disabled|not_configured|not_installed|closed|disposed|shutdown|exited|stopped|root_inactive|load_failed',
    ['这项功能现在不可用。请重启 Fabrio 后重试。', 'This isn’t available now. Restart Fabrio and try again.'],
  ],
  [
    'missing|not_found|gone|removed|deleted|disappeared|not_indexed|not_selected',
    ['所需内容已不存在。请重新选择后重试。', 'What this needs is no longer there. Choose it again.'],
  ],
  [
    'changed|changed_during_\\w+|changed_before_\\w+|conflict|mismatch|stale|superseded|not_current|outdated|drift|identity_taken',
    ['内容刚刚发生变化。请核对后重试。', 'This has just changed. Look at it and try again.'],
  ],
  ['timeout|timed_out|expired', ['没有及时完成，请稍后重试。', 'This took too long. Try again in a moment.']],
  [
    'busy|running|in_progress|already_\\w+|active|locked|pending|importing|occupied',
    [
      '这里已有操作在进行。请等它结束后重试。',
      'Something else is at work here. Wait until it has ended, then try again.',
    ],
  ],
  [
    'too_large|too_many|too_many_\\w+|too_long|limit|limit_exceeded|exceeded|overflow|exhausted|full',
    ['内容太多或太大。请减少后重试。', 'This is too much at once. Try again with less.'],
  ],
  [
    'corrupt|corrupted|truncated|unreadable|undecodable|collision|malformed|incomplete|interrupted|(?:integrity|migration|readback|decode|scan)_failed|orphaned|overlap_or_gap|unmapped|unbound|dangling_connection|not_serializable',
    ['内容不完整或已损坏。请换一份后重试。', 'This is incomplete or damaged. Try again with another copy.'],
  ],
  [
    'unconfirmed|unverified|not_confirmed|unproven|unsettled',
    [
      '无法确认操作是否完成。请先查看结果，再决定是否重试。',
      'Nobody can tell whether this was done. Look at the result before you try again.',
    ],
  ],
  [
    'forbidden|denied|unauthorized|refused|rejected|not_allowed|protected|reserved|immutable|uncontrolled|escape|outside_\\w+|not_declared|undeclared|path_outside|audit_action|reused|regressed|nested|recovery_depth|is_agent_bridge|turn_settled',
    [
      '这里不允许这项操作。请检查权限和位置。',
      'This isn’t allowed here. Check its place and your permissions.',
    ],
  ],
  [
    '\\w*invalid\\w*|required|requires_\\w+|must_be_\\w+|unknown|unexpected|duplicate\\w*|empty|ambiguous|exists|taken|not_registered|unsafe|incompatible|cycle|not_unique|not_file|not_a_file|not_connected|\\w+_only',
    [
      '内容不完整或不符合要求。请检查后重试。',
      'Something in this is incomplete or doesn’t fit. Check it and try again.',
    ],
  ],
];
/**
 * The inner group holds the alternatives together; without it the boundary would bind only the
 * first of them and $ only the last. The boundary wants the start of the code, _ or - before an
 * ending, so blocked doesn’t count as locked. Without the g flag, test keeps no position between
 * calls, and the patterns can be shared.
 */
const KNOWN = ENDINGS.map(
  ([endings, sentence]) => [new RegExp(`(?:^|[_-])(?:${endings})$`, 'i'), sentence] as const,
);

/**
 * project_not_found gets the sentence of the row with not_found, in capitals too. A code that no
 * row fits, such as one ending in a bare _failed, gives undefined, which callers must handle.
 */
export const sentenceByEnding = (code: string): Sentence | undefined =>
  KNOWN.find(([ending]) => ending.test(code))?.[1];
