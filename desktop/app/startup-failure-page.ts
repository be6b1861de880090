// The page a user sees when the workspace could not start. It stands alone: nothing else may be loadable.

export function startupFailurePage(code: string, detail: string): string {
  const shownCode = code.replace(/[<>&"']/g, '') || 'E_RENDERER_STARTUP';
  const page = `<!doctype html>
<html lang="zh-CN">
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
  <h1>Fabrio启动失败</h1>
  <p>错误码：<code>${shownCode}</code></p>
  <p>${escapeMarkup(detail.slice(0, 800))}</p>
  <p>请重新安装，或从设置/用户数据目录导出 runtime-diagnostics 后反馈。</p>
</main>
</html>`;
  return `data:text/html;charset=utf-8,${encodeURIComponent(page)}`;
}

const REFERENCES: Record<string, string> = {
  '<': '&lt;',
  '>': '&gt;',
  '&': '&amp;',
  '"': '&quot;',
  "'": '&#39;',
};

function escapeMarkup(text: string): string {
  return text.replace(/[<>&"']/g, (mark) => REFERENCES[mark] ?? '');
}
