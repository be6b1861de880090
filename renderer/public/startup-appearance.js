// Paints the window in the saved theme, and tells its language, before any style sheet or module loads. A file of its own, because
// the page's security policy allows no inline script; plain JavaScript, because it is served as it is.
(function applyStartupAppearance() {
  const root = document.documentElement;
  let theme = 'light';
  try {
    const saved = JSON.parse(localStorage.getItem('fabrio:appearance:v1') || '{}');
    // As `system-language.ts` has it.
    const system = navigator.languages.map((tag) => tag.slice(0, 2).toLowerCase());
    const language = saved.language || system.find((tag) => tag === 'zh' || tag === 'en') || 'en';
    if (language === 'en') root.lang = 'en';
    if (saved.theme === 'dark') theme = 'dark';
    if (saved.theme === 'system' && matchMedia('(prefers-color-scheme: dark)').matches) theme = 'dark';
  } catch {
    theme = 'light';
  }
  root.dataset.startupTheme = theme;
  root.classList.toggle('dark', theme === 'dark');
  root.style.setProperty('color-scheme', theme);
  const style = document.createElement('style');
  style.id = 'startup-appearance';
  const [background, color] = theme === 'dark' ? ['#101113', '#f2f2f3'] : ['#fafafa', '#000'];
  style.textContent = `html,body,#root{background:${background};color:${color}}`;
  try {
    // The outlines that the window had, as `remembered-frame.ts` keeps them.
    const frame = localStorage.getItem('fabrio:frame:v1');
    root.toggleAttribute('data-frame-remembered', frame !== null);
    style.textContent += frame ?? '';
  } catch {
    // They come with the application.
  }
  document.head.append(style);
})();
