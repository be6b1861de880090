// What the page says when a project can't be begun, or a list can't be shown.
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';

export type CatalogKind = 'showcase' | 'projects' | 'skills' | 'workflows' | 'models';

/**
 * The order decides: the first pattern that matches gives the sentence, so 'ENOSPC: permission' is
 * told as a full disk and not as missing rights.
 */
const CREATION: readonly (readonly [RegExp, string])[] = [
  [/operation_unavailable|不支持/i, '当前运行时不支持新建项目，请重启应用后重试。'],
  [/ENOSPC|no space/i, '磁盘空间不足，请清理空间后重试；已有项目不受影响。'],
  [/EACCES|EPERM|permission/i, '没有写入项目位置的权限，请更换项目目录或检查目录权限后重试。'],
  [
    /ENOTDIR|ENOENT|not a directory|no such file/i,
    '项目保存位置不可用，请在设置中检查项目目录后重试；已有项目不受影响。',
  ],
];
const CREATION_OTHERWISE = '创建项目失败，请稍后重试；已有项目不受影响。';
/**
 * Tested against the bare message and without regard to case; an empty message matches nothing
 * here and gets the sentence with the label.
 */
const AWAY = /fetch|ECONNREFUSED|ENOTFOUND|bridge|network|socket|timeout|abort/i;
const LABELS: Readonly<Record<CatalogKind, string>> = {
  showcase: '精选',
  projects: '项目',
  skills: 'Skill',
  workflows: '工作流',
  models: '本地模型',
};

export function projectCreateErrorMessage(error: unknown): string {
  // What kept it from standing may lie further down.
  const message = `${messageOf(error)} ${JSON.stringify(failureOf(error))}`;
  // Message and serialized failure are searched as one text, so a code that stands only in the
  // failure still finds its sentence.
  return CREATION.find(([pattern]) => pattern.test(message))?.[1] ?? CREATION_OTHERWISE;
}

export function catalogErrorMessage(
  kind: CatalogKind,
  message = '',
  translate: (text: string) => string = (text) => text,
): string {
  if (AWAY.test(message)) return translate('本地服务暂时没有响应，请确认应用服务已启动后重试。');
  // The skills label goes out untranslated, while the other labels pass through translate.
  const label = kind === 'skills' ? LABELS.skills : translate(LABELS[kind]);
  return label + translate('目录暂时不可用，请稍后重试。');
}
