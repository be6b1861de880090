import { useTranslate } from '../../i18n/language.tsx';

/** For a section whose service isn't there. */
export function UnsupportedSection({ text }: { text: string }) {
  const t = useTranslate();
  return <p className="settings-hint">{t(text)}</p>;
}
