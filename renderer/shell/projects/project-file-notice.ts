// What a person reads once a project is a file: that it is done, and what the file leaves out.
import { type Failure, finding } from '../../../config/contracts/failure.ts';
import type { ProjectFileExport } from '../../../config/contracts/project-answers.ts';

export function projectFileNotice(
  done: Failure,
  withoutMedia: string,
  file: Pick<ProjectFileExport, 'missingAssetCount' | 'omittedChatCount' | 'unreadableChatCount'>,
): Failure {
  const { missingAssetCount, omittedChatCount = 0, unreadableChatCount = 0 } = file;
  const perhaps = (count: number, code: string) => (count > 0 ? finding(code, { count }) : '');
  return finding('project_file_notice', {
    done,
    chats: perhaps(omittedChatCount, 'project_file_without_older_chats'),
    damaged: perhaps(unreadableChatCount, 'project_file_without_damaged_chats'),
    media: perhaps(missingAssetCount, withoutMedia),
  });
}
