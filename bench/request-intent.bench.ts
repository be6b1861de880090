// Finds out what a long request wants, and which tools it gets: twice the text has to take about twice the time, also for texts
// that are made to hold patterns up.

import { createRequestTools } from '../renderer/agent/intent/request-tools.ts';
import { decideAgentRoute } from '../renderer/agent/intent/route-decision.ts';
import { AGENT_CATALOG } from '../renderer/agent/methods/agent-methods.ts';

const LENGTH = 12_000;
const ROUNDS = 5;
const TEXTS = {
  'a long brief':
    '第三场：海边的清晨，女孩捡起一只瓶子，里面有一张旧照片。The camera follows her along the pier, slowly. ',
  'one endless clause': '海边的清晨女孩捡起一只瓶子里面有一张旧照片',
  'verbs without an object': '生成',
  'objects without a verb': '把图片',
  'marks that never close': '“「《"`',
  'blank lines': '\n',
  blanks: ' ',
  slashes: '/',
  refusals: '不要生成图片',
  'words of English': 'generate a the an ',
  'one word': 'a',
};

const toolsFor = createRequestTools(() => AGENT_CATALOG);

const median = (times: number[]) => times.sort((one, other) => one - other)[times.length >> 1]!;

function measure(text: string): number {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const started = performance.now();
    decideAgentRoute({ userText: text });
    toolsFor({ userText: text, provider: 'endpoint' }).offered();
    times.push(performance.now() - started);
  }
  return median(times);
}

for (const [name, piece] of Object.entries(TEXTS)) {
  const text = (length: number) => `请${piece.repeat(Math.ceil(length / piece.length)).slice(0, length)}吧`;
  const [short, long] = [measure(text(LENGTH)), measure(text(2 * LENGTH))];
  console.log(
    `${name}: ${short.toFixed(1)} ms, twice as long ${long.toFixed(1)} ms, ratio ${(long / short).toFixed(2)}`,
  );
}
console.log('aim 2.5');
