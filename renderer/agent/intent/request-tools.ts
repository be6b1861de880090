// The tools of one message: what the model is offered at each turn, and what it may not use whatever it is offered.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { DeclaredTool } from '../../../config/contracts/agents/run-request.ts';
import { listOf } from '../../../config/contracts/json-values.ts';
import { nativeToolSelection, providerToolDescriptors } from './native-tools.ts';
import { maskRequestQuotedContent } from './quoted-content.ts';
import { decideAgentRoute } from './route-decision.ts';
import { isOutsideRoute, toolVisibleForRoute } from './route-scope.ts';
import { forbidsToolUse, isInspectionOnlyRequest } from './tool-refusals.ts';
import { type CatalogTool, toolSearchResultMethods } from './tool-selection.ts';
import { selectToolSurface } from './tool-surface.ts';

export interface RequestTools {
  /** Whether the request leaves room for any. */
  readonly allowsTools: boolean;
  /** A conversation with this provider keeps the tools that it began with. */
  readonly keepsTools: boolean;
  isRead(method: string): boolean;
  /** With a run, what has served it stays at hand. */
  offered(run?: AgentControllerRun): readonly DeclaredTool[];
  /** What a call has found is offered from the next turn on. */
  noteResult(method: string, result: unknown): void;
  /** The request with all that the user has added to it: his last word counts. */
  noteRequest(userText: string): void;
  /** Whether it belongs to the way of a request. What was looked for on purpose does. */
  isVisible(method: string, route: AgentControllerRun['route']): boolean;
  /** Why a call isn't carried out, though the model knows the tool. */
  refusalOf(method: string): { readonly code: string; readonly message: string } | undefined;
}

export interface ToolRequest {
  readonly userText: string;
  /** What was said before: "go on" asks for the same tools again. */
  readonly earlierText?: string;
  readonly provider: string;
}

const READ_ONLY = { code: 'AGENT_USER_MUTATION_FORBIDDEN', message: '本次用户要求只读，不能执行修改。' };
const NO_TOOLS = { code: 'AGENT_TOOLS_FORBIDDEN', message: '本次用户要求不使用工具。' };
const OTHER_TASK = {
  code: 'AGENT_TASK_TOOL_FORBIDDEN',
  message:
    'This request is about settings or models, and this tool changes something else. Where the user has asked for that too, find the tool with tool.search first.',
};
const KEEPS_TOOLS = ['codex-cli'];
const MAX_DISCOVERED = 24;

function artifactOf(userText: string): string | undefined {
  const decision = decideAgentRoute({ userText });
  return decision.kind === 'owned-route' ? decision.route.artifact : undefined;
}

/** What was found stays known for the conversation. */
export function createRequestTools(catalogNow: () => readonly CatalogTool[]) {
  const discovered = new Set<string>();
  const declared = ({ method, description, inputSchema }: DeclaredTool): DeclaredTool => ({
    method,
    ...(description !== undefined && { description }),
    inputSchema,
  });

  return ({ userText: first, earlierText = '', provider }: ToolRequest): RequestTools => {
    let userText = first;
    let isWithout = forbidsToolUse(userText);
    let artifact = artifactOf(userText);
    /** By the turns before this one. */
    let served: readonly string[] = [];
    // What is quoted, or only handed over, asks for no tool.
    const query = () => [userText, earlierText].map(maskRequestQuotedContent).join('\n').trim();
    const keepsTools = KEEPS_TOOLS.includes(provider);
    const isRead = (method: string) => catalogNow().find((tool) => tool.method === method)?.nature === 'read';

    function offeredTo(run: AgentControllerRun): DeclaredTool[] {
      const catalog = catalogNow();
      const registered = catalog.map(({ method, description, inputSchema, nature }) => ({
        name: method,
        description,
        inputSchema,
        mutates: nature !== 'read',
      }));
      const searched = { searchText: query(), requestText: userText };
      return providerToolDescriptors({
        provider,
        registered,
        selected: nativeToolSelection({ run, registered, catalog, ...searched }),
        extra: ['agent.question', ...discovered],
        withholdsTools: isWithout,
        isReadOnly: isInspectionOnlyRequest(userText),
      });
    }

    /** What a model has begun to work with stays, however much it finds or hears meanwhile. */
    function surfaceOf(): CatalogTool[] {
      const catalog = catalogNow();
      const surface = { query: query(), userText, discovered: [...discovered] };
      const fresh = selectToolSurface(surface, catalog);
      const explicit = [...new Set([...served, ...fresh.map(({ method }) => method)])];
      const tools =
        explicit.length > fresh.length ? selectToolSurface({ ...surface, explicit }, catalog) : fresh;
      served = tools.map(({ method }) => method);
      return tools;
    }

    return {
      get allowsTools() {
        return !isWithout;
      },
      keepsTools,
      isRead,
      offered(run) {
        if (keepsTools) return catalogNow().map(declared);
        return (run ? offeredTo(run) : surfaceOf()).map(declared);
      },
      noteResult(method, result) {
        if (method !== 'tool.search') return;
        for (const found of toolSearchResultMethods(result, catalogNow())) {
          discovered.delete(found);
          discovered.add(found);
        }
        for (const oldest of [...discovered].slice(0, -MAX_DISCOVERED)) discovered.delete(oldest);
      },
      noteRequest(text) {
        if (text === userText) return;
        // What is added may be about something else.
        artifact = artifactOf(text.startsWith(userText) ? text.slice(userText.length) : text);
        userText = text;
        isWithout = forbidsToolUse(text);
      },
      isVisible(method, route) {
        const { requiredCapabilities, artifact = 'general' } = route ?? {};
        return discovered.has(method) || toolVisibleForRoute(method, listOf(requiredCapabilities), artifact);
      },
      refusalOf(method) {
        if (isWithout) return NO_TOOLS;
        const mutates = !isRead(method);
        if (isInspectionOnlyRequest(userText, method, mutates)) return READ_ONLY;
        const isOther = !discovered.has(method) && isOutsideRoute(method, mutates, artifact);
        return isOther ? OTHER_TASK : undefined;
      },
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
