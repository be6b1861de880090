// The tools of one message: what the model is offered at each turn, and what it may not use whatever it is offered.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { DeclaredTool } from '../../../config/contracts/agents/run-request.ts';
import { maskRequestQuotedContent } from './quoted-content.ts';
import { forbidsToolUse, isInspectionOnlyRequest } from './tool-refusals.ts';
import { type CardsInSight, type CatalogTool, selectTools, toolsAfter } from './tool-selection.ts';

export interface RequestTools {
  /** Whether the request leaves room for any. */
  readonly allowsTools: boolean;
  /** A conversation with this provider keeps the tools that it began with. */
  readonly keepsTools: boolean;
  isRead(method: string): boolean;
  /** With a run, what has served it stays at hand; `work` is what there is to do now, where that is a part of the request. */
  offered(run?: AgentControllerRun, work?: string): readonly DeclaredTool[];
  /** What a call has found is offered from the next turn on. */
  noteResult(method: string, result: unknown): void;
  /** The request with all that the user has added to it: his last word counts. */
  noteRequest(userText: string): void;
  /** Whether it belongs to this work at all. */
  isVisible(method: string): boolean;
  /** Why a call isn't carried out, though the model knows the tool. */
  refusalOf(method: string): { readonly code: string; readonly message: string } | undefined;
}

export interface ToolRequest {
  readonly userText: string;
  /** What was said before: "go on" asks for the same tools again. */
  readonly earlierText?: string;
  readonly cards?: CardsInSight;
  readonly provider: string;
}

const READ_ONLY = { code: 'AGENT_USER_MUTATION_FORBIDDEN', message: '本次用户要求只读，不能执行修改。' };
const NO_TOOLS = { code: 'AGENT_TOOLS_FORBIDDEN', message: '本次用户要求不使用工具。' };
const KEEPS_TOOLS = ['codex-cli'];
const MAX_KNOWN = 24;

/** What a run has worked with, whichever window it began in. */
function servedBy({ toolResults, providerToolNames }: AgentControllerRun): string[] {
  return [...(providerToolNames ?? []), ...(toolResults ?? []).flatMap(({ method }) => method ?? [])];
}

/** What was found or used stays known for the conversation. */
export function createRequestTools(catalogNow: () => readonly CatalogTool[]) {
  const known = new Set<string>();

  return ({ userText: first, earlierText = '', cards, provider }: ToolRequest): RequestTools => {
    let userText = first;
    let isWithout = forbidsToolUse(first);
    let isOnlyRead = isInspectionOnlyRequest(first);
    /** At the turns before this one: what a model has begun to work with stays. */
    let served: readonly string[] = [];
    const keepsTools = KEEPS_TOOLS.includes(provider);
    const isRead = (method: string) => catalogNow().find((tool) => tool.method === method)?.nature === 'read';

    function refusalOf(method: string) {
      if (isWithout) return NO_TOOLS;
      return isOnlyRead && isInspectionOnlyRequest(userText, method, !isRead(method)) ? READ_ONLY : undefined;
    }

    function offeredNow(run?: AgentControllerRun, work = ''): readonly CatalogTool[] {
      // What is quoted, or only handed over, asks for no tool.
      const said = [work, userText, earlierText].map(maskRequestQuotedContent).filter(Boolean);
      const [text = '', ...earlier] = said;
      const fresh = selectTools(
        { text, earlierText: earlier.join('\n'), ...(cards && { cards }), known: [...known] },
        catalogNow(),
      );
      const names = new Set([...fresh.map(({ method }) => method), ...(run ? servedBy(run) : []), ...served]);
      const tools = [...names].flatMap((name) => catalogNow().find(({ method }) => method === name) ?? []);
      served = tools.map(({ method }) => method);
      return tools.filter(({ method }) => !refusalOf(method));
    }

    return {
      get allowsTools() {
        return !isWithout;
      },
      keepsTools,
      isRead,
      offered: (run, work) =>
        (keepsTools ? catalogNow() : offeredNow(run, work)).map(({ method, description, inputSchema }) => ({
          method,
          description,
          inputSchema,
        })),
      noteResult(method, result) {
        for (const each of toolsAfter(method, result, catalogNow())) {
          known.delete(each);
          known.add(each);
        }
        for (const oldest of [...known].slice(0, -MAX_KNOWN)) known.delete(oldest);
      },
      noteRequest(text) {
        if (text === userText) return;
        userText = text;
        isWithout = forbidsToolUse(text);
        isOnlyRead = isInspectionOnlyRequest(text);
      },
      isVisible: () => true,
      refusalOf,
    };
  };
}

/** For work of the workspace's own: what it names, and nothing else. */
export function createTaskTools(
  catalogNow: () => readonly CatalogTool[],
  provider: string,
  methods: readonly string[],
): RequestTools {
  const isOwn = (method: string) => methods.includes(method);
  return {
    allowsTools: true,
    keepsTools: KEEPS_TOOLS.includes(provider),
    isRead: (method) => catalogNow().find((tool) => tool.method === method)?.nature === 'read',
    offered: () =>
      catalogNow()
        .filter(({ method }) => isOwn(method))
        .map(({ method, description, inputSchema }) => ({ method, description, inputSchema })),
    noteResult() {},
    noteRequest() {},
    isVisible: isOwn,
    refusalOf: () => undefined,
  };
}
