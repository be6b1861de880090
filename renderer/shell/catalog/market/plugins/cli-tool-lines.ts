// The tools of a program as a person types them: a line each, "name | read/write | description".
import { failure } from '../../../../../config/contracts/failure.ts';

export interface CliTool {
  name: string;
  description: string;
  mutates: boolean;
  requiresApproval: boolean;
  inputSchema: { type: 'object'; additionalProperties: true };
}

/**
 * A name needs a dot between two parts that each begin with a letter: 'text.count' passes, 'text'
 * does not.
 */
const NAME = /^[a-z][a-z0-9_-]*\.[a-z][a-z0-9_.-]*$/i;
const READS = /^(?:读|只读|read)$/i;
const WRITES = /^(?:写|修改|write)$/i;

export function parseCliToolLines(text: string): CliTool[] {
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  const tools = lines.map((line, index) => {
    const [name = '', permission = '', ...rest] = line.split('|').map((part) => part.trim());
    const description = rest.join(' | ');
    // Blank lines are already gone, so the number counts filled lines from 1.
    const number = index + 1;
    if (!NAME.test(name) || !description) throw failure('cli_tool_line_invalid', { number });
    // Anything but a known read or write word is refused, so the test for WRITES below can treat
    // the rest as reading.
    if (!READS.test(permission) && !WRITES.test(permission)) {
      throw failure('cli_tool_permission_invalid', { number });
    }
    const mutates = WRITES.test(permission);
    const inputSchema = { type: 'object', additionalProperties: true } as const;
    // Each writing tool requires approval; reading tools do not.
    return { name, description, mutates, requiresApproval: mutates, inputSchema };
  });
  if (tools.length === 0) throw new Error('cli_tools_missing');
  // A set drops repeated names, so a smaller size means at least one duplicate.
  if (new Set(tools.map(({ name }) => name)).size < tools.length) throw new Error('cli_tools_alike');
  return tools;
}
