/*
 * Gives gallery components a function that turns Chinese sample text into the language in use.
 * When that language is English, the map of gallery wording is tried first; a text it lacks, and
 * any other language, goes to the page's own translateText. The Chinese text is itself the key, so
 * callers pass the words to show and not an identifier.
 */
import { useLanguage } from '../i18n/language.tsx';
import { translateText } from '../i18n/translate.ts';

/** What only the gallery says stays out of the page's own dictionary. */
const SAMPLES = new Map([
  ['画布颜色', 'Canvas colours'],
  ['选择', 'Choices'],
  ['按钮与输入', 'Buttons and fields'],
  ['反馈', 'Feedback'],
  ['浮层', 'Surfaces'],
  ['素材', 'Assets'],
  ['图片', 'Images'],
  ['视频', 'Videos'],
  ['音频', 'Audio'],
  ['按设定的间隔把工程写入备份目录。', 'Writes the project to the backup folder at the chosen interval.'],
  ['完成提示音', 'Completion sound'],
  ['任务结束时播放两声短音。', 'Plays two short notes when a task ends.'],
  ['画面比例', 'Aspect ratio'],
  ['显示名称', 'Show names'],
  ['固定', 'Pin'],
  ['锁定', 'Lock'],
  ['强度', 'Strength'],
  ['音量', 'Volume'],
  ['海边的清晨', 'Morning by the sea'],
  ['海边的清晨.png', 'morning-by-the-sea.png'],
  ['播放', 'Play'],
  ['工具', 'Tools'],
  ['无法保存的名称', 'A name that fails'],
  ['输入名称', 'Enter a name'],
  ['最多 120 个字符', 'At most 120 characters'],
  ['端口', 'Port'],
  ['端口须在 1 到 65535 之间', 'The port must be between 1 and 65535'],
  ['目录', 'Folder'],
  ['提示词', 'Prompt'],
  ['清晨的海边，薄雾，远处一艘小船。', 'The sea in the early morning, a thin mist, a small boat far out.'],
  ['旁白', 'Narration'],
  ['还没有素材', 'No assets yet'],
  ['把文件拖到这里，或从画布上生成第一张图片。', 'Drop files here, or make the first picture on the canvas.'],
  ['素材读取失败', 'The asset could not be read'],
  ['文件已被移动或删除。', 'The file was moved or deleted.'],
  ['复制到剪贴板', 'Copy to the clipboard'],
  ['详细信息', 'Details'],
  ['删除画布？', 'Delete the canvas?'],
  [
    '画布上的节点会一起删除，且无法恢复。',
    'The nodes on the canvas are deleted with it and can’t be brought back.',
  ],
  [
    '项目目录无法写入，画布修改仍保留在本窗口。',
    'The project folder can’t be written. Your changes are kept in this window.',
  ],
  ['无法连接本地服务', 'The local service can’t be reached'],
  ['连接', 'Connect'],
  ['格式', 'Format'],
  ['Agent 对话', 'Talking with the agent'],
  ['Agent 组件', 'Pieces of a conversation'],
  ['插件节点 · 已挂载', 'Plug-in card'],
  ['ComfyUI 工作流', 'ComfyUI workflow'],
  ['3D 导演台', '3D stage'],
  ['写出三场戏', 'Write three scenes'],
  ['开场的文字已经改好。', 'The words of the opening are better now.'],
  ['成片用什么画面比例？', 'What shape shall the film have?'],
]);

/**
 * Has to be called like any hook, at the top of a component, because it reads the language through
 * useLanguage. The function it returns is plain and may be called in loops, conditions and
 * handlers.
 */
export function useSampleText(): (text: string) => string {
  const language = useLanguage();
  // With 'en', '固定' gives 'Pin' from the map, while '保存' is no key there: get returns undefined
  // and the || goes on to translateText.
  return (text) => (language === 'en' && SAMPLES.get(text)) || translateText(language, text);
}
