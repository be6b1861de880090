// Whether others may have told the model of a conversation what to do: it remembers what it has read for earlier messages, too.
// A picture that its user has brought may be his own or a stranger's, and words may stand in it; and so may a text that he has pasted
// onto a card. Most are his own: they count only where something is paid for, and what is written after a look at them bears no mark.
import { isTheirs } from '../../../config/canvas-model/document/words-of-others.ts';
import { agentTool, tellsOfOthers } from '../../../config/contracts/agents/agent-tools.ts';
import type { ProviderRequestRecord } from '../../../config/contracts/agents/run-records.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { holdPasted } from '../../chat/user-writing.ts';

interface HeardCall {
  readonly method: string;
  readonly params: JsonObject;
  readonly result?: unknown;
  /** Of one that changed something: whether any had been read by then. */
  readonly ofOthers?: true;
}

/** A message that went to the model, by whether it knew any by then. */
type HeardMessage = Pick<ProviderRequestRecord, 'ofOthers' | 'hasSeen'>;

interface ToldBeside {
  readonly toolResults?: readonly { readonly content?: unknown }[];
  readonly tools?: readonly { readonly method: string }[];
}

export interface WordsOfOthers {
  /** Another message. Since the last one another window may have worked on the conversation. */
  begin(): void;
  /** Also what fails has told something. */
  hear(call: HeardCall): void;
  /** They may have written the request itself. */
  hearRequest(): void;
  /**
   * What goes to the model along with a message: the canvas in short, the pictures that it names, and the tools that are offered:
   * servers describe their own. Answers what is known to have been read and seen by then.
   */
  hearMessage(told?: ToldBeside): { readonly ofOthers: boolean; readonly hasSeen: boolean };
  /** Where nobody can tell, it has read some. */
  wereRead(): Promise<boolean>;
  /** Whether it has seen pictures or films that weren't made here, a text that was pasted onto a card, an imported skill, or what was written on a lost phone. */
  wereSeen(): Promise<boolean>;
  /** Either. */
  wereMet(): Promise<boolean>;
}

interface Host {
  /** Whether the project itself came from others. */
  isOfOthers(): Promise<boolean>;
  /** Before `nodes` tells of a canvas that is out of sight. */
  look?(): Promise<void>;
  /** Of the canvas beside the conversation: its model is told of them with each message. */
  nodes(): readonly Pick<CanvasNode, 'type' | 'data'>[];
  /** Whether any of what it reads here was written on a phone that was removed since: it may have been lost. */
  isOfLeftPhone?(): Promise<boolean>;
  /** What was called and said before the page was loaded, or in another window. */
  earlier(): Promise<readonly (HeardCall | HeardMessage)[]>;
}

export function createWordsOfOthers({
  isOfOthers,
  look,
  nodes,
  isOfLeftPhone,
  earlier,
}: Host): WordsOfOthers {
  let wereHeard = false;
  let hasSeen = false;
  let messages = 0;
  /** With which of them it was. */
  let recalled: number | undefined;
  function hear({ method, params, result, ofOthers }: HeardCall) {
    const told = JSON.stringify(result ?? null);
    // What an agent has written keeps the mark wherever it lies: on a card, in a goal, as the name of a conversation.
    wereHeard ||= ofOthers === true || tellsOfOthers(method, params) || told.includes('"ofOthers":true');
    hasSeen ||= told.includes(IMPORTED);
  }
  async function recall() {
    const now = messages;
    if (recalled !== now) {
      for (const heard of await earlier()) {
        if ('method' in heard) hear(heard);
        else {
          wereHeard ||= heard.ofOthers === true;
          hasSeen ||= heard.hasSeen === true;
        }
      }
    }
    recalled = now;
  }
  async function wereRead(): Promise<boolean> {
    // It may be told to take them away first.
    wereHeard ||= nodes().some(isTheirs);
    if (wereHeard) return true;
    try {
      await look?.();
      wereHeard ||= nodes().some(isTheirs);
      await recall();
      wereHeard ||= await isOfOthers();
      return wereHeard;
    } catch {
      return true;
    }
  }
  async function wereSeen(): Promise<boolean> {
    await recall().catch(() => {
      hasSeen = true;
    });
    hasSeen ||= holdPasted(nodes()) || (await isOfLeftPhone?.().catch(() => true)) === true;
    return hasSeen;
  }
  return Object.freeze({
    begin() {
      messages += 1;
    },
    hear,
    hearMessage({ toolResults = [], tools = [] }: ToldBeside = {}) {
      wereHeard ||= nodes().some(isTheirs) || tools.some(isOfServer);
      hasSeen ||= toolResults.some(({ content }) => String(content).includes(IMPORTED));
      return { ofOthers: wereHeard, hasSeen };
    },
    hearRequest() {
      wereHeard = true;
    },
    wereRead,
    wereSeen,
    wereMet: async () => (await wereRead()) || (await wereSeen()),
  });
}

/** As a look at such a picture is told, or a skill that its user has brought. */
const IMPORTED = '"isImported":true';

const isOfServer = ({ method }: { readonly method: string }): boolean => !agentTool(method);
