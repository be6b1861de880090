// The page a user sees when the workspace could not start. It stands alone: nothing else may be loadable.
import { languageOf, type Speaking, saidOver } from './dialog-texts.ts';

/**
 * Returns the whole page as a data address, so showing it needs no file or server. The detail is
 * cut to 800 characters before it is escaped, so no character reference is cut in half.
 */
export function startupFailurePage(code: string, detail: string, reader?: Speaking): string {
  const said = (...sentence: [zh: string, en: string]) => saidOver(reader, sentence);
  // Markup characters are dropped here, not escaped: "<b>" becomes "b", and a code with nothing
  // left gets the general one.
  const shownCode = code.replace(/[<>&"']/g, '') || 'E_RENDERER_STARTUP';
  const page = `<!doctype html>
<html lang="${languageOf(reader) === 'en' ? 'en' : 'zh-CN'}">
<meta charset="utf-8">
<title>Fabrio</title>
<style>
  html { height: 100%; background: #101113; color: #f2f2f3; }
  body { display: grid; place-content: center; min-height: 100%; margin: 0; padding: 48px; box-sizing: border-box;
    font: 13px/1.65 "Noto Sans SC", "PingFang SC", "Microsoft YaHei", system-ui, sans-serif; }
  main { max-width: 680px; }
  h1 { margin: 0 0 16px; font-size: 24px; font-weight: 600; line-height: 1.3; }
  p { margin: 0 0 8px; color: #bcbec6; overflow-wrap: anywhere; }
  code { color: #f2f2f3; font: 13px ui-monospace, Consolas, "Noto Sans Mono", monospace; }
</style>
<main>
  <h1>${said('Fabrio启动失败', 'Fabrio can’t start')}</h1>
  <p>${said('错误码：', 'Error code: ')}<code>${shownCode}</code></p>
  <p>${escapeMarkup(detail.slice(0, 800))}</p>
  <p>${said(
    '请重新安装，或从设置/用户数据目录导出 runtime-diagnostics 后反馈。',
    'Install it again, or report this with the folder runtime-diagnostics of your user data.',
  )}</p>
</main>
</html>`;
  // Encoded because the colours contain "#", which would otherwise end the page and begin a
  // fragment.
  return `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
}

const REFERENCES: Record<string, string> = {
  '<': '&lt;',
  '>': '&gt;',
  '&': '&amp;',
  '"': '&quot;',
  "'": '&#39;',
};

/**
 * Replaces in a single pass, so the "&" of a new reference is not escaped again: "<&" becomes
 * "&lt;&amp;".
 */
function escapeMarkup(text: string): string {
  return text.replace(/[<>&"']/g, (mark) => REFERENCES[mark] ?? '');
}
