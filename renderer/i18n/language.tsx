import { createContext, type ReactNode, useCallback, useContext } from 'react';
import { availabilityReasonLabel, type Language, type Translate, translateShown } from './translate.ts';

const LanguageContext = createContext<Language>('zh');

export function LanguageProvider({ value, children }: { value: Language; children: ReactNode }) {
  return <LanguageContext value={value}>{children}</LanguageContext>;
}

export function useLanguage(): Language {
  return useContext(LanguageContext);
}

/** Stable while the language stays, so that it may stand among an effect's dependencies. */
export function useTranslate(): Translate {
  const language = useLanguage();
  return useCallback((text) => translateShown(language, text), [language]);
}

export function useAvailabilityReasonLabel(): (reason: unknown, fallback?: string) => string {
  const t = useTranslate();
  return useCallback((reason, fallback) => t(availabilityReasonLabel(reason, fallback)), [t]);
}
