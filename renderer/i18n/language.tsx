import { createContext, type ReactNode, useCallback, useContext } from 'react';
import type { Language } from '../../config/contracts/messages/message-table.ts';
import { type Translate, translateList, translateText } from './translate.ts';

const LanguageContext = createContext<Language>('zh');

export function LanguageProvider({ value, children }: { value: Language; children: ReactNode }) {
  return <LanguageContext value={value}>{children}</LanguageContext>;
}

export function useLanguage(): Language {
  return useContext(LanguageContext);
}

/** For the names of lists. */
export function useListName(): (name: string) => string {
  const language = useLanguage();
  return (name) => translateList(language, name);
}

/** Stable while the language stays, so that it may stand among an effect's dependencies. */
export function useTranslate(): Translate {
  const language = useLanguage();
  return useCallback((said, values) => translateText(language, said, values), [language]);
}
