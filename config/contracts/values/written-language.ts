// In which language a few lines are written: enough to tell the versions of one film apart.

const SCRIPTS: readonly (readonly [language: string, letters: RegExp])[] = [
  ['ja', /[\p{Script=Hiragana}\p{Script=Katakana}]/u],
  ['ko', /\p{Script=Hangul}/u],
  ['zh', /\p{Script=Han}/u],
  ['ru', /\p{Script=Cyrillic}/u],
  ['ar', /\p{Script=Arabic}/u],
  ['hi', /\p{Script=Devanagari}/u],
  ['th', /\p{Script=Thai}/u],
  ['el', /\p{Script=Greek}/u],
  ['he', /\p{Script=Hebrew}/u],
];
/** Short ones that nearly every line has, and what people say to each other. */
const WORDS: Readonly<Record<string, string>> = {
  en: 'the and of to is are was it that you we they my your this what with for have not good morning hello thank yes',
  de: 'der die das und ist sind war es ich du wir sie mein dein dies was mit für nicht guten morgen hallo danke ja ein',
  fr: 'le la les et est sont je tu nous vous il elle mon ton ce que avec pour pas bonjour merci oui un une des',
  es: 'el la los las y es son yo tú nosotros mi tu esto que con para no buenos días hola gracias sí un una',
  it: 'il la gli e è sono io tu noi mio tuo questo che con per non buongiorno ciao grazie sì un una di',
  pt: 'o a os as e é são eu tu nós meu seu isto que com para não bom dia olá obrigado sim um uma',
};

/** Its code; nothing where the lines don't tell. */
export function writtenLanguage(text: string): string | undefined {
  const script = SCRIPTS.find(([, letters]) => letters.test(text));
  if (script) return script[0];
  const words = text.toLowerCase().match(/\p{Letter}+/gu) ?? [];
  const [first, second] = Object.entries(WORDS)
    .map(([language, known]) => {
      const own = new Set(known.split(' '));
      return { language, count: words.filter((word) => own.has(word)).length };
    })
    .toSorted((one, other) => other.count - one.count);
  return first!.count > second!.count ? first!.language : undefined;
}
