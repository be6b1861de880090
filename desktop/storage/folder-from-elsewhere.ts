// A projects folder that was last used on another computer: its user says once whether it is his.
import {
  isFolderKnown,
  signFolder,
  takeFolderAsOwn,
} from '../../local-backend/repositories/projects/known-folder.ts';
import { type Speaking, saidOver } from '../app/dialog-texts.ts';
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts';

/** Before anything is opened in it. */
export async function askWhoseFolder(
  { app, dialogs }: Pick<DesktopRuntime, 'app' | 'dialogs'>,
  reader: Speaking,
  projectsRoot: string,
): Promise<void> {
  // Without a display nobody could answer, so the folder is neither taken nor signed here and the
  // question stays open.
  if (isFolderKnown(projectsRoot) || !app.hasDisplay) return;
  const said = (zh: string, en: string) => saidOver(reader, [zh, en]);
  const title = said('项目文件夹里的内容都是你自己的吗？', 'Is everything in your projects folder your own?');
  // The first argument is null: the question belongs to no window. The start waits here for the
  // answer, since the choice has to be recorded before projects are opened.
  const answer = await dialogs.message(null, {
    type: 'folder',
    title: 'Fabrio',
    message: title,
    detail: said(
      `这个文件夹上次是在另一台电脑或另一个位置使用的：\n${projectsRoot}\n\n都是你自己的：连接器、Skill、记忆和工作流会像以前一样工作。\n有他人给的项目：不是在这台电脑上设置的会保持关闭，由你逐个开启。\n\n两种情况下，项目都能打开。`,
      `It was last used on another computer, or in another place:\n${projectsRoot}\n\nIf it is all yours, connectors, skills, memories and workflows work as they did there.\nIf it holds projects that somebody gave you, what was not set up on this computer stays off until you switch it on.\n\nThe projects open either way.`,
    ),
    buttons: [said('都是我自己的', 'All mine'), said('有他人给的', 'Not all mine')],
    defaultId: 1,
    cancelId: 1,
  });
  // Only the first button, index 0, takes the folder as the user's own. Index 1 is both default
  // and cancel, so dismissing the question counts as "Not all mine".
  if (answer === 0) takeFolderAsOwn(projectsRoot);
  else signFolder(projectsRoot);
}
