// The tools of one message: what the model is offered at each turn, and what it may not use whatever it is offered.
import type { DeclaredTool } from '../../../config/contracts/agents/run-request.ts';
import { forbidsToolUse, isInspectionOnlyRequest } from './tool-refusals.ts';
import { type CatalogTool, toolSearchResultMethods } from './tool-selection.ts';
import { selectToolSurface } from './tool-surface.ts';

export interface RequestTools {
  /** Whether the request leaves room for any. */
  readonly allowsTools: boolean;
  /** A conversation with this provider keeps the tools that it began with. */
  readonly keepsTools: boolean;
  isRead(method: string): boolean;
  offered(): readonly DeclaredTool[];
  /** What a call has found is offered from the next turn on. */
  noteResult(method: string, result: unknown): void;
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
const KEEPS_TOOLS = ['codex-cli'];
const MAX_DISCOVERED = 24;

/** What was found stays known for the conversation. */
export function createRequestTools(catalogNow: () => readonly CatalogTool[]) {
  const discovered = new Set<string>();
  const declared = ({ method, description, inputSchema }: CatalogTool) => ({
    method,
    description,
    inputSchema,
  });

  return ({ userText, earlierText = '', provider }: ToolRequest): RequestTools => {
    const isWithout = forbidsToolUse(userText);

    const query = `${userText}\n${earlierText}`.trim();
    const keepsTools = KEEPS_TOOLS.includes(provider);
    const isRead = (method: string) => catalogNow().find((tool) => tool.method === method)?.nature === 'read';
    return {
      allowsTools: !isWithout,
      keepsTools,
      isRead,
      offered() {
        const catalog = catalogNow();
        if (keepsTools) return catalog.map(declared);
        return selectToolSurface({ query, userText, discovered: [...discovered] }, catalog).map(declared);
      },
      noteResult(method, result) {
        if (method !== 'tool.search') return;
        for (const found of toolSearchResultMethods(result, catalogNow())) {
          discovered.delete(found);
          discovered.add(found);
        }
        for (const oldest of [...discovered].slice(0, -MAX_DISCOVERED)) discovered.delete(oldest);
      },
      refusalOf(method) {
        if (isWithout) return NO_TOOLS;
        return isInspectionOnlyRequest(userText, method, !isRead(method)) ? READ_ONLY : undefined;
      },
    };
  };
}
