// Agents may have written a program that their user adds, or changed it while it was off: whoever lets it run reads it first.
import { isNonBlank, type JsonObject } from '../../../../config/contracts/json-values.ts';
import { filesStartedWith } from '../../../backend/workspace-files.ts';
import { confirmAction } from '../../../ui/notices/alerts.ts';

/** Nobody is asked where there is nothing that he may not have read. `isChanged`: by somebody else. */
export async function agreesToProgram({ command, args }: JsonObject, isChanged = false): Promise<boolean> {
  if (!isNonBlank(command)) return true;
  const files = await filesStartedWith(undefined, { command, args }, !isChanged);
  if (files.length === 0) return true;
  return confirmAction({
    title: '运行这个程序？',
    text: '以下内容由 Agent 或其他人写入，启用后会在这台电脑上运行。',
    quoted: files.join('\n\n'),
    confirmLabel: '启用',
  });
}
