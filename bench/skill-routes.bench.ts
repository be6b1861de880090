// Finds the skill for a request and checks the prompt of a film: ten times the text has to take about ten times the time, also
// for texts that almost match, over and over.
import { nimbraPromptFormatIssue } from '../config/contracts/nimbra/prompt-format.ts';
import { routeCreativeSkill } from '../renderer/agent/skills/skill-routes.ts';

const LENGTH = 10_000;
const ROUNDS = 25;
const FIELDS = (text: string) =>
  `integrated_multimodal_description: ${text}\noverall_soundscape: Rain.\nnon_diegetic_music: None.`;
const TEXTS = {
  'a long brief':
    '海边的清晨，女孩捡起一只瓶子，里面有一张旧照片。The camera follows her along the pier, slowly. ',
  'almost a cleanup': '去除图片里的去除',
  'almost a cleanup of a film': '视频去除',
  'almost a prototype': 'prototype of a ',
  'almost a motion': 'ui 界面 logo 复刻 ',
  'opened tags': '<d>',
  'opened quotes': '"',
  'lips that never close': 'says in an off-screen voiceover lips remain ',
  'fields without a colon': '\n overall_soundscape ',
  'marks of speakers': '(S1,S2',
  blanks: ' ',
  commands: ' /a-b!',
};

/** The best of all rounds: the others tell of this machine. */
function measure(text: string): number {
  const prompt = FIELDS(text);
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const started = performance.now();
    routeCreativeSkill(text);
    nimbraPromptFormatIssue(prompt, 'base');
    times.push(performance.now() - started);
  }
  return Math.min(...times);
}

for (const [name, piece] of Object.entries(TEXTS)) {
  const text = (length: number) => piece.repeat(Math.ceil(length / piece.length)).slice(0, length);
  const [short, long] = [measure(text(LENGTH)), measure(text(10 * LENGTH))];
  console.log(
    `${name}: ${short.toFixed(2)} ms, ten times as long ${long.toFixed(2)} ms, ratio ${(long / short).toFixed(1)}`,
  );
}
console.log('aim 12');
