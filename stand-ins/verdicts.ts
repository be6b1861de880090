// Whoever plays a model is also asked whether a request was done. Without another word it accepts what was claimed.

/** What is to be judged, where a verdict is asked for. */
export const reviewIn = (texts: readonly unknown[]): string | undefined =>
  texts.map(String).find((text) => text.includes('Evidence summary: ') && text.includes('index facts: '));

export function acceptedVerdict(review: string): string {
  const [, claim = '{}'] = /Recorded claim: (.*)/.exec(review) ?? [];
  const [, facts = '{}'] = /index facts: (.*)/.exec(review) ?? [];
  const { succeededReceiptIndexes = [], unresolvedFailureIndexes = [] } = JSON.parse(facts);
  return JSON.stringify({
    kind: 'final',
    outcome: 'completed',
    verified: true,
    text: JSON.parse(claim).summary || 'Done.',
    evidenceIndexes: succeededReceiptIndexes,
    acknowledgedFailureIndexes: unresolvedFailureIndexes,
  });
}
