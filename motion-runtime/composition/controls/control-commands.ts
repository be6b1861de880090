// What the buttons of a composition do to the project's document, one command after another.
import { isObject, isText } from '../../../config/contracts/json-values.ts';
import type { MotionProDocument } from '../../../config/contracts/motion/pro-document.ts';
import type { Command, CommandContext, ControlCommand } from './command-context.ts';
import { effects } from './effect-commands.ts';
import { geometry } from './geometry-command.ts';
import { keyframeSelection } from './keyframe-selection.ts';
import { list, sequence } from './list-commands.ts';
import { edit, parameterKeyframe, reset, stagger, timing } from './parameter-commands.ts';
import { table } from './table-command.ts';
import { remapKeyframe, retimeRemap, setRemap, stretchRemap } from './time-remap-commands.ts';

/**
 * A batch of exactly 128 passes; with 129 it is refused before its first command runs.
 */
const MAX_COMMANDS = 128;

/**
 * The four keyframe commands share this switch. A channel of `time-remap` leads to the keyframes
 * of the remap; another channel, or none, leads to those of a parameter.
 */
const keyframe: Command = (command, tools) =>
  (command.channel === 'time-remap' ? remapKeyframe : parameterKeyframe)(command, tools);

/**
 * Found by `type`. The command is handed on whole, so a function that serves several types can
 * still tell them apart.
 */
const COMMANDS: Readonly<Record<string, Command>> = {
  edit,
  'keyframe/set': keyframe,
  'keyframe/edit': keyframe,
  'keyframe/remove': keyframe,
  'keyframe/loop': keyframe,
  'keyframes/selection': keyframeSelection,
  reset,
  stagger,
  timing,
  'time-remap': setRemap,
  'time-remap/stretch': stretchRemap,
  'time-remap/retime': retimeRemap,
  list,
  effects,
  table,
  sequence,
  geometry,
};

/** Changes the document it is given; one that fails leaves it half changed, to be thrown away. */
export function applyControlCommands(
  document: MotionProDocument,
  batch: unknown,
  context: CommandContext,
): void {
  if (!Array.isArray(batch) || batch.length > MAX_COMMANDS) throw new Error('控件命令需要一个有效的批次。');
  for (const command of batch) {
    if (!isObject(command) || !isText(command.type)) throw new Error('控件命令无效。');
    // Looks at own members alone, so a type such as `toString` is refused and not taken from the
    // prototype.
    if (!Object.hasOwn(COMMANDS, command.type)) throw new Error(`控件命令类型无效 ${command.type}`);
    // Every command gets the same document, so order matters: a later one works on what the
    // earlier ones left.
    COMMANDS[command.type]!(command as ControlCommand, { ...context, document });
  }
}
