// Pages that models know by heart, and whose owners tell nobody who reads them: an agent opens them without a question.

const KNOWN =
  /^(?:[\w.-]+\.wiki[pm]edia\.org|developer\.mozilla\.org|(?:docs|www)\.python\.org|(?:docs\.)?github\.com|raw\.githubusercontent\.com|huggingface\.co|(?:www|baike)\.baidu\.com)$/;
/** But how often one of these is fetched, everybody sees there, its maker among them: files that go with a release or a model, pages of a person. */
const COUNTED = /\/releases\/.*download\/|huggingface\.co\/.*\/(?:resolve|raw)\/|(?:\/wiki\/|title=)[^/&]*:/i;

export const isUnheard = (address: string): boolean =>
  KNOWN.test(URL.parse(address)?.hostname ?? '') && !COUNTED.test(decoded(address));

function decoded(words: string): string {
  try {
    return decodeURIComponent(words);
  } catch {
    return words;
  }
}
