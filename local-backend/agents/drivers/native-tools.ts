// How tools are called towards a provider, and which one it means when it answers. A name that can't be told for sure is no
// tool's.
import { hash } from 'node:crypto';
import type { DeclaredTool } from '../../../config/contracts/agents/run-request.ts';
import { isNonBlank, type JsonObject } from '../../../config/contracts/json-values.ts';
import { businessSchema, nativeToolInputSchema } from './action-description.ts';

export interface NativeToolCatalog {
  readonly definitions: readonly JsonObject[];
  readonly byProviderName: ReadonlyMap<string, string>;
  readonly schemaByProviderName: ReadonlyMap<string, JsonObject>;
}

const PREFIX = 'fb_';
const MAX_STEM = 44;
const DIGEST_LENGTH = 10;
const DIGEST = new RegExp(`_[0-9a-f]{${DIGEST_LENGTH}}$`);
/** What may follow a name that a gateway has changed: another digest, or the end of its own markup. */
const CHANGED_END = /^(?:|_[A-Za-z0-9-]{1,64}|\s*<\/tool_call>[\s\S]*)$/;

const plainName = (method: string) => method.replaceAll(/[^A-Za-z0-9_-]+/g, '_').replaceAll(/^_+|_+$/g, '');

export function providerToolName(method: string): string {
  const stem = plainName(method).slice(0, MAX_STEM) || 'tool';
  return `${PREFIX}${stem}_${hash('sha256', method).slice(0, DIGEST_LENGTH)}`;
}

/** In brief a call says nothing to the user. */
export function buildNativeToolCatalog(
  tools: readonly DeclaredTool[] = [],
  isBrief = false,
): NativeToolCatalog {
  const named = tools
    .filter(({ method }) => isNonBlank(method))
    .map((tool) => ({ ...tool, method: tool.method.trim() }))
    .map((tool) => ({ ...tool, name: providerToolName(tool.method) }));
  return {
    definitions: named.map(({ name, method, description, inputSchema }) => ({
      type: 'function',
      function: {
        name,
        description: description || method,
        parameters: nativeToolInputSchema(inputSchema, isBrief),
      },
    })),
    byProviderName: new Map(named.map(({ name, method }) => [name, method])),
    schemaByProviderName: new Map(named.map(({ name, inputSchema }) => [name, businessSchema(inputSchema)])),
  };
}

/** The declared name that a returned one stands for, or the returned one. */
export function declaredProviderToolName(raw: string, { byProviderName }: NativeToolCatalog): string {
  if (byProviderName.has(raw)) return raw;
  const declared = [...byProviderName];
  const sameMethod = declared.filter(([, method]) => method === raw);
  if (sameMethod.length === 1) return sameMethod[0]![0];
  const whole = raw.startsWith(PREFIX) ? raw.slice(PREFIX.length) : undefined;
  const aliases = declared.filter(([, method]) => whole !== undefined && plainName(method) === whole);
  if (aliases.length > 0) return aliases.length === 1 ? aliases[0]![0] : raw;
  const names = declared.map(([name]) => name);
  const [embedded] = furthestRight(names.map((name) => ({ name, at: raw.lastIndexOf(name) })));
  if (embedded) return embedded;
  const alike = names.flatMap((name) => {
    const stem = name.replace(DIGEST, '');
    const at = raw.lastIndexOf(stem);
    return at >= 0 && CHANGED_END.test(raw.slice(at + stem.length)) ? [{ name, at }] : [];
  });
  const nearest = furthestRight(alike);
  return nearest.length === 1 ? nearest[0]! : raw;
}

function furthestRight(found: readonly { name: string; at: number }[]): string[] {
  const last = Math.max(0, ...found.map(({ at }) => at));
  return found.filter(({ at }) => at === last && at >= 0).map(({ name }) => name);
}
