// Two hundred plain wishes in both languages, each with what its model has to be offered and what must not happen.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { AGENT_CATALOG } from '../methods/agent-methods.ts';
import { directMediaCall } from './direct-media.ts';
import { createRequestTools } from './request-tools.ts';
import { decideAgentRoute } from './route-decision.ts';

interface Canvas {
  readonly selected: readonly string[];
  readonly cards: readonly { readonly title: string; readonly kind: string }[];
}

/**
 * One wish of the JSON file. Its canvas is a key of the canvases there, and the entries of never
 * are the keys of the happens record below.
 */
interface Wish {
  readonly say: string;
  readonly language: 'en' | 'zh';
  readonly canvas: string;
  readonly after?: readonly { readonly say: string; readonly tools: readonly string[] }[];
  /**
   * Every inner list has to be met, and one usable method out of it is enough.
   */
  readonly needs: readonly (readonly string[])[];
  readonly never: readonly string[];
  /**
   * A direct media call then stands in for all the needs.
   */
  readonly atOnce?: boolean;
}

const file = new URL('everyday-requests.json', import.meta.url);
const { canvases, requests } = JSON.parse(readFileSync(file, 'utf8')) as {
  canvases: Readonly<Record<string, Canvas>>;
  requests: readonly Wish[];
};
/**
 * A method that the catalogue lacks counts as not reading.
 */
const isRead = (name: string) => AGENT_CATALOG.find(({ method }) => method === name)?.nature === 'read';

/**
 * Splits the kinds of the cards by whether their title is selected. Cards are told apart by title
 * alone, so two with the same title are chosen together.
 */
function cardsOf({ selected, cards }: Canvas) {
  const kindsOf = (isChosen: boolean) =>
    cards.filter(({ title }) => selected.includes(title) === isChosen).map(({ kind }) => kind);
  return { chosen: kindsOf(true), others: kindsOf(false) };
}

function outcomeOf({ say, canvas, after = [], needs, never, atOnce = false }: Wish) {
  // One instance serves the earlier messages and the wish itself, so that results noted on the way
  // can bear on what is offered at the end.
  const toolsFor = createRequestTools(() => AGENT_CATALOG);
  const cards = cardsOf(canvases[canvas]!);
  let earlierText = '';
  for (const before of after) {
    const tools = toolsFor({ userText: before.say, earlierText, cards, provider: 'endpoint' });
    for (const method of before.tools) tools.noteResult(method, {});
    // Replaced and not appended: each message sees just the one before it.
    earlierText = before.say;
  }
  const tools = toolsFor({ userText: say, earlierText, cards, provider: 'endpoint' });
  const offered = tools.offered().map(({ method }) => method);
  const decision = decideAgentRoute({ userText: say });
  const artifact = decision.kind === 'owned-route' ? decision.route.artifact : '';
  const isOrdered = directMediaCall(artifact, say) !== undefined;
  // A tool may be offered and still be refused. Needs and prohibitions go by what is usable, while
  // the count below takes all that is offered.
  const usable = offered.filter((method) => !tools.refusalOf(method));
  // With nothing usable, read-only holds as well, since every is true of an empty list.
  const happens: Readonly<Record<string, boolean>> = {
    'read-only': usable.every(isRead),
    'orders-media-at-once': isOrdered,
    'canvas-changed': usable.some((method) => method.startsWith('canvas.') && !isRead(method)),
  };
  return {
    say,
    count: offered.length,
    missing: isOrdered && atOnce ? [] : needs.filter((any) => !any.some((method) => usable.includes(method))),
    forbidden: never.filter((what) => happens[what]),
  };
}

test('everyday wishes get their tools, few others, and nothing that they forbid', (context) => {
  const outcomes = requests.map(outcomeOf);
  const lacking = outcomes.filter(({ missing }) => missing.length > 0);
  const forbidden = outcomes.filter((outcome) => outcome.forbidden.length > 0);
  const counts = outcomes.map(({ count }) => count).toSorted((one, other) => one - other);
  // For an even number this is the upper of the two middle values: of 200 counts it takes index
  // 100, the 101st.
  const median = counts[Math.floor(counts.length / 2)]!;
  // Written before the assertions, so that a failing run still names the wishes behind it.
  for (const { say, missing } of lacking) context.diagnostic(`lacks ${missing.join(' and ')}: ${say}`);
  for (const outcome of forbidden) context.diagnostic(`${outcome.forbidden.join(', ')}: ${outcome.say}`);
  context.diagnostic(`${requests.length - lacking.length} of ${requests.length}; ${median} tools`);
  assert.deepEqual(forbidden, []);
  // Two in a hundred may lack a tool, which is 4 of 200, but not one may do what it forbids.
  assert.ok(lacking.length <= requests.length * 0.02);
  assert.ok(median <= 20);
});
