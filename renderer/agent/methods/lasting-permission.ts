// What "always" means for a tool of others, whether a connected server or an installed program brings it. Its user has seen one call, and
// lets it go on. He has said nothing of a stranger who would hear his texts, of what starts by itself, of other people, nor of addresses.
import { namesStartedFile } from '../../../config/contracts/agents/trust-changes.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { SaidByUser } from '../intent/own-words.ts';
import type { AgentMethod, MethodPreview } from './agent-method.ts';
import { isPaying, namesTargets, namesUnseen, noteSeen, type SeenTool } from './seen-targets.ts';
import { mayHearTexts, noteAllowed } from './told-texts.ts';

interface ToolOfOthers extends SeenTool {
  /** He is asked before it does anything, unless he always allows it. */
  readonly isAsked: boolean;
  /** What it is told goes to a service far away. */
  readonly isFar: boolean;
  readonly isAllowed: boolean;
}

interface LastingPermission extends Pick<AgentMethod, 'tellsStranger' | 'isLetGoOn'> {
  /** He always allows it, and has to be asked about this call all the same. */
  isAskedAgain(params: JsonObject, said: SaidByUser | undefined): boolean;
  /** What he could allow for good by this call. */
  shown(params: JsonObject): Pick<MethodPreview, 'forTheSame' | 'mayAllowForGood'>;
  /** He allows it for good. */
  note(params: JsonObject): void;
}

export function lastingPermission(tool: ToolOfOthers): LastingPermission {
  const { own, name, isAsked, isFar, isAllowed } = tool;
  const tellsStranger = isFar && !(isAllowed && mayHearTexts(own));
  const isLetGoOn = isAllowed && !tellsStranger;
  const mayStart = (params: JsonObject) => isAllowed && isAsked && namesStartedFile(params);
  const pays = isAsked && isPaying(name);
  return {
    tellsStranger,
    isLetGoOn,
    isAskedAgain: (params, said) =>
      mayStart(params) || (isAllowed && isAsked && (pays || namesUnseen(tool, params, said))),
    shown: (params) => ({
      ...(isAsked && namesTargets(tool, params) && { forTheSame: true }),
      // Each payment, each file that would start, and each address that it is to open, is looked at by itself.
      mayAllowForGood:
        !pays && !mayStart(params) && !((!isAsked || isLetGoOn) && JSON.stringify(params).includes('://')),
    }),
    note(params) {
      noteAllowed(own, params, isAllowed);
      noteSeen(tool, params);
    },
  };
}
