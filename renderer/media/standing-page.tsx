import { useTranslate } from '../i18n/language.tsx';
import { Button } from '../ui/controls/button.tsx';
import './standing-page.css';

interface StandingPageProps {
  isPdf?: boolean;
  onRun(): void;
}

/** Below a page that an agent or somebody else has written, until its user has it run. */
export function StandingPage({ isPdf = false, onRun }: StandingPageProps) {
  const t = useTranslate();
  return (
    <p className="standing-page" role="status">
      {t(
        isPdf
          ? 'Agent 写的 PDF，点按可能打开外部网址，暂不响应操作。'
          : '网页来自 Agent 或他人。运行前，它是静止的，也不会联网。',
      )}
      <Button size="s" onClick={onRun} actionId="web-page.run">
        {t(isPdf ? '允许操作' : '运行网页')}
      </Button>
    </p>
  );
}
