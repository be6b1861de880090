// What a model reads of a canvas that was tidied: how many cards have moved, and what is still amiss.
import {
  isFiniteNumber,
  type JsonObject,
  listOf,
  objectOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';

const MAX_CHANGED = 20;
const MAX_LISTED = 8;

/**
 * The count is of all that changed, while the list is cut: 25 changed ids give changedNodeCount 25
 * and the first 20 of them.
 */
export function canvasArrangementProjection(data: unknown): JsonObject {
  const { ok, validateOnly, strategy, code, message, changedNodeIds, diagnostics } = objectOf(data);
  const changed = listOf(changedNodeIds);
  const { errors, warnings, layout } = objectOf(objectOf(diagnostics).after);
  const { issues, issueCount } = objectOf(layout);
  // Where issueCount is no finite number, the length of this list stands in, taken before it is
  // cut.
  const left = listOf(issues).map(objectOf);
  // Gives undefined for an empty list, so that withoutAbsent drops the member instead of showing
  // [].
  const listed = (list: unknown) => (listOf(list).length > 0 ? listOf(list).slice(0, MAX_LISTED) : undefined);
  return withoutAbsent({
    ok,
    validateOnly,
    strategy,
    code,
    message,
    changedNodeCount: changed.length,
    changedNodeIds: changed.slice(0, MAX_CHANGED),
    errors: listed(errors),
    warnings: listed(warnings),
    ...(left.length > 0 && {
      issueCount: isFiniteNumber(issueCount) ? issueCount : left.length,
      issues: left
        .slice(0, MAX_LISTED)
        .map(({ code: issue, nodeIds, groupId }) =>
          withoutAbsent({ code: issue, nodeIds: listOf(nodeIds).slice(0, MAX_LISTED), groupId }),
        ),
    }),
  });
}
