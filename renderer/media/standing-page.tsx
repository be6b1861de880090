import { useTranslate } from '../i18n/language.tsx';
import { Button } from '../ui/controls/button.tsx';
import './standing-page.css';

/** Below a page that an agent has written, until its user has it run. */
export function StandingPage({ onRun }: { onRun(): void }) {
  const t = useTranslate();
  return (
    <p className="standing-page" role="status">
      {t('Agent 写的网页，脚本和外部内容尚未运行。')}
      <Button size="s" onClick={onRun} actionId="web-page.run">
        {t('运行网页')}
      </Button>
    </p>
  );
}
