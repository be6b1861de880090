// The folders in which this machine's models lie. The first one is where new ones go.
import type { ModelCatalogView } from '../../../config/contracts/models/catalog-view.ts';
import { LocalModelScannerState } from '../../model-routes/catalog/local-model-scanner.ts';
import { MODEL_CATALOG_CHANGED_EVENT } from '../../settings/model-catalog-event.ts';
import type { SettingsController } from '../settings-controller.ts';
import {
  type FolderText,
  foldersIn,
  foldersToSave,
  isTyped,
  storedFolders,
  withRead,
} from './folder-text.ts';

/**
 * Keeps two pieces of state for as long as the settings live: the number of the latest job and the
 * folder text last known to be in use. The draft itself stays in the settings controller. Calling
 * this has an effect at once, as it registers isUnsaved and save through lookAfter.
 */
export function createModelFolders(settings: SettingsController) {
  /** Only what was started last may answer. */
  let started = 0;
  const say = (text: string, values?: Parameters<typeof settings.say>[2]) =>
    settings.say('modelFolders', text, values);
  const draft = () => settings.state.getState().draft.localModelDirectory ?? '';
  const draftFolders = () => foldersIn(draft());
  /** The folders in use, as far as they were read. */
  let known: string | undefined;
  const text = (): FolderText => ({ read: known ?? '', typed: draft() });
  // Before the first read known is undefined and nothing counts as unsaved, so saving settings
  // whose folder page was not opened sends no folders.
  const isUnsaved = () => known !== undefined && isTyped(text());

  // Makes a catalog the current state: the stored copy of the models, the listeners, known and the
  // text field. The folders given are used only where the catalog names no roots of its own.
  function take(catalog: ModelCatalogView, folders: readonly string[]): void {
    const { models, config } = catalog;
    const roots = config?.roots ?? folders;
    try {
      LocalModelScannerState.replaceModels(models, roots.join(';'));
    } catch (error) {
      // A large catalogue outgrows the page's storage; its copy there is only a spare.
      console.warn('The copy of the local models could not be stored', error);
    }
    // Listeners run at once, before known is set below. readRoots can cope with that, because it
    // awaits the stored folders before it looks at known.
    window.dispatchEvent(new CustomEvent(MODEL_CATALOG_CHANGED_EVENT, { detail: { models, roots } }));
    // known and the draft receive the same joined text, so nothing is left that would count as
    // typed.
    known = roots.join(';');
    settings.patchDraft({ localModelDirectory: known });
  }

  /** Answers whether it is done. */
  async function run(work: (isCurrent: () => boolean) => Promise<void>, failed: string): Promise<boolean> {
    // Each job takes the next number, which silences the ones before it. If a scan is 1 and a
    // refresh becomes 2, the scan's request still runs to its end, but 1 no longer equals started,
    // so its result is dropped.
    started += 1;
    const own = started;
    // Closing the settings silences a job as well, as there is no page left to tell.
    const isCurrent = () => own === started && settings.isOpen();
    try {
      await work(isCurrent);
      // False therefore also covers a job that was overtaken, even where the backend did its work.
      return isCurrent();
    } catch (error) {
      if (isCurrent()) settings.sayFailure('modelFolders', failed, error);
      return false;
    }
  }

  async function configureLocalDirectories(
    wanted: readonly string[] | Promise<readonly string[]>,
    busy: string,
    failed: string,
  ): Promise<boolean> {
    const { offers, modelCatalogConfigure: configure } = settings.backend();
    if (!offers('modelCatalogConfigure')) return false;
    // wanted may still be a promise. It is awaited within run, so that the busy text shows
    // meanwhile and a failure to work out the folders is reported like a failed request.
    return run(async (isCurrent) => {
      say(busy);
      const folders = await wanted;
      const catalog = (await configure({ roots: folders })) as ModelCatalogView;
      if (!isCurrent()) return;
      take(catalog, folders);
      say('模型目录已更新并完成索引：发现 {count} 个模型文件；未加载模型。', {
        count: catalog.models.length,
      });
    }, failed);
  }

  // What the backend has stored goes before the draft; the draft serves only where the backend has
  // no answer.
  const currentFolders = async () => (await storedFolders(settings.backend())) ?? draftFolders();

  /** Looks for models in the folders that are typed. Answers whether they are in use from now on. */
  async function scanLocalModelDirectories(): Promise<boolean> {
    const { offers, scanModelDirectory } = settings.backend();
    const folders = draftFolders();
    const [first] = folders;
    const refuse = (text: string) => {
      say(text);
      return false;
    };
    if (!first) return refuse('请输入本机模型目录的绝对路径。');
    const busy = '正在递归扫描模型文件…';
    if (offers('modelCatalogConfigure')) {
      // The typed folders are merged with those stored since the last read, so a scan doesn't undo
      // what the dialog of model files has saved. The list sent may thus be longer than the one
      // typed.
      const wanted = foldersToSave(settings.backend(), text());
      return configureLocalDirectories(wanted, busy, '扫描失败：{reason}');
    }
    // Without modelCatalogConfigure the backend can only be asked to scan, and only the first
    // folder is given to it. The whole list is then noted as known, so that it no longer counts as
    // unsaved.
    if (!offers('scanModelDirectory')) return refuse('当前运行时没有可验证的模型目录权限。');
    return run(async (isCurrent) => {
      say(busy);
      const models = (await scanModelDirectory(first)) as unknown as ModelCatalogView['models'];
      if (!isCurrent()) return;
      LocalModelScannerState.replaceModels(models, first);
      known = folders.join(';');
      say('扫描完成：发现 {count} 个模型。', { count: models.length });
    }, '扫描失败：{reason}');
  }

  settings.lookAfter({
    isUnsaved,
    // True lets the saving go on. On failure the page of the folders is brought up, since the
    // reason stands there and the user may be looking at another page.
    async save() {
      if (!isUnsaved()) return true;
      const isInUse = await scanLocalModelDirectories();
      if (!isInUse) settings.show('generationModels');
      return isInUse;
    },
  });

  return Object.freeze({
    scanLocalModelDirectories,
    async readRoots(): Promise<void> {
      // On the first read known is still undefined, and the draft as it stood before the wait
      // takes its place. If it was '/a' and the user types '/a;/b' while waiting, '/b' is then
      // recognised as typed and not as already read.
      const before = draft();
      // A failed read counts as an empty list here, so opening the page raises no error.
      const roots = await currentFolders().catch(() => []);
      const { read, typed } = withRead({ read: known ?? before, typed: draft() }, roots);
      known = read;
      if (typed !== draft()) settings.patchDraft({ localModelDirectory: typed });
    },
    refreshModelCatalog: () =>
      run(async (isCurrent) => {
        const { offers, modelCatalog } = settings.backend();
        if (!offers('modelCatalog')) return say('当前运行时没有文件系统模型目录权限。');
        const catalog = await modelCatalog();
        if (!isCurrent()) return;
        // The draft's folders are only the fallback for a catalog without roots; otherwise the
        // roots it names replace the text in the field.
        take(catalog, draftFolders());
        say('刷新完成：发现 {count} 个模型。', { count: catalog.models.length });
      }, '刷新失败：{reason}'),

    async addModelDirectory(mode: 'append' | 'replace-default', path?: string): Promise<void> {
      const { offers, selectModelDirectory } = settings.backend();
      if (!path?.trim() && !offers('selectModelDirectory')) return say('当前运行时不支持系统文件夹选择器。');
      const failed = '选择目录失败：{reason}';
      try {
        // A path that is given skips the chooser. An answer that is no string means that nothing
        // was chosen, and ends the call without a message.
        const folder = path?.trim() || (await selectModelDirectory());
        if (typeof folder !== 'string') return;
        const current = await currentFolders();
        const others = current.filter((each) => each !== folder);
        const [, ...extra] = current;
        // Appending a folder that is already there leaves the list as it is. Replacing drops the
        // old default and moves the new one to the front: with ['/a', '/b', '/c'] and '/c' the
        // result is ['/c', '/b'].
        const next =
          mode === 'append'
            ? [...current, ...(current.includes(folder) ? [] : [folder])]
            : [folder, ...extra.filter((each) => others.includes(each))];
        // Where the backend cannot store folders, the choice goes into the draft and waits there
        // for the settings to be saved.
        if (!offers('modelCatalogConfigure')) {
          settings.patchDraft({ localModelDirectory: next.join(';') });
          return say('已选择目录；保存设置后再扫描。');
        }
        const busy = mode === 'append' ? '正在添加模型目录…' : '正在更改默认模型目录…';
        await configureLocalDirectories(next, busy, failed);
      } catch (error) {
        // Reached when the chooser or the reading of the stored folders fails. Errors of the
        // configuring itself are already reported by run.
        settings.sayFailure('modelFolders', failed, error);
      }
    },

    async removeModelDirectory(folder: string): Promise<void> {
      const failed = '移除目录失败：{reason}';
      try {
        const current = await currentFolders();
        // The default can't be removed, and neither can the last folder, so the list sent below
        // has at least the default in it.
        if (current.length <= 1 || current[0] === folder) {
          return say('默认模型目录不能删除；请先更改默认目录。');
        }
        const rest = current.filter((each) => each !== folder);
        await configureLocalDirectories(rest, '正在移除附加模型目录…', failed);
      } catch (error) {
        settings.sayFailure('modelFolders', failed, error);
      }
    },
  });
}
