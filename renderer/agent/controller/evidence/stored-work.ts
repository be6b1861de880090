// Work that nobody has to judge: said in words, or done in one go and stored by the project just as it was asked of it. A check
// would only read the same once more. What takes a look, several steps, or went wrong on the way is checked.
import { isChange } from '../../../../config/contracts/agents/agent-tools.ts';
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../../config/contracts/agents/controller-runs.ts';
import { selectCommittedDrawing } from '../../../../config/contracts/agents/drawing-readback.ts';
import { effectiveControllerUserText } from '../../../../config/contracts/agents/steering.ts';
import { listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { begunCalls } from '../../actions/begun-calls.ts';
import { isDoneInWords } from '../../intent/request-engine.ts';
import { unresolvedFailures } from './receipt-facts.ts';

/** Of texts, cards, files, timelines and stages it is known to the letter what they are now. */
const EXACT =
  /^(?:canvas\.(?:edit|apply_text_edits|arrange|history|split-script)|(?:project|scene)\.(?:edit|history)|project\.export|plugin\.instantiate|workspace\.(?:write|apply_patch|mkdir|move|remove)|file\.content\.write|asset\.import)$/;
/** A tool of this machine does to a picture what its settings say, and no more. */
const isExactEdit = ({ method, data }: ControllerToolResult): boolean =>
  method === 'image.edit' && objectOf(data).backend === 'native-runtime';

export function isStoredAsAsked(run: AgentControllerRun): boolean {
  const { goalLoop, plan, requestedSkillId, creativeSkill, route, toolResults = [] } = run;
  const isPlain = !goalLoop && !plan && !requestedSkillId && !creativeSkill?.skillId && !isWriting(route);
  if (!isPlain || unresolvedFailures(toolResults).length > 0) return false;
  const changes = toolResults.filter(({ method, status }) => isChange(method) && status !== 'failed');
  if (changes.length === 0) return isDoneInWords(effectiveControllerUserText(run));
  // What was seen goes into words and pictures; where cards are only put elsewhere it has told which ones are meant.
  const isJudged = toolResults.some(({ method }) => method === 'media.inspect') && !isOnlyPlacing(run);
  return !isJudged && !selectCommittedDrawing(run) && changes.every(isExact) && roundsWithChanges(run) <= 1;
}

const isExact = (receipt: ControllerToolResult): boolean =>
  receipt.status === 'succeeded' && (EXACT.test(receipt.method) || isExactEdit(receipt));

const PLACING: readonly unknown[] = ['moveNode', 'resizeNode', 'setParent', 'deleteNode'];

const isOnlyPlacing = ({ events }: AgentControllerRun): boolean =>
  begunCalls(events)
    .filter(({ method }) => isChange(method))
    .every(({ params }) =>
      listOf(objectOf(params).operations ?? [{}]).every((each) => PLACING.includes(objectOf(each).op)),
    );

const isWriting = (route: AgentControllerRun['route']): boolean =>
  ['text.planning', 'short-video-plan'].includes(route?.artifact ?? '');

/** It only makes room for the work. */
const EDITOR = 'plugin.instantiate';

/** How many replies of its model have changed something. */
function roundsWithChanges({ events }: AgentControllerRun): number {
  const replies = events.filter(({ type }) => type === 'provider.turn.completed');
  const made = begunCalls(events).filter(
    (call) => isChange(call.method) && call.method !== EDITOR && call.heard?.status === 'succeeded',
  );
  return new Set(made.map(({ sequence }) => replies.findIndex((reply) => reply.sequence > sequence))).size;
}
