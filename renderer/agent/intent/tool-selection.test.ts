/*
 * Checks which tools a request is offered and which a search finds, against the real catalogue
 * with made-up tools added. Requests go through selectTools and queries through searchTools, and
 * both are compared by method name alone. One test joins the two: what a search has named is read
 * back from its answer and handed to the next selection as known. The searches by purpose run
 * partly on the real catalogue alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AGENT_CATALOG } from '../methods/agent-methods.ts';
import { type CatalogTool, searchTools, selectTools, toolSearchResultMethods } from './tool-selection.ts';

const tool = (method: string, nature: 'read' | 'write' = 'write'): CatalogTool => ({
  method,
  pluginId: 'core-canvas',
  description: '',
  nature,
  inputSchema: {},
});
const later = ['configuration.list', 'configuration.read'];
/**
 * Names from the list above are added only where the catalogue lacks them, so none stands twice.
 * The forty extras all score for "canvas", so a search for it has more hits than it may return.
 */
const CATALOG = [
  ...AGENT_CATALOG,
  ...later
    .filter((name) => !AGENT_CATALOG.some(({ method }) => method === name))
    .map((method) => tool(method)),
  ...Array.from({ length: 40 }, (_, index) => tool(`canvas.extra_${index}`)),
];
/**
 * The members are typed as a plain object, so a misspelt one would be ignored without a type
 * error.
 */
const offered = (userText: string, members: object = {}) =>
  selectTools({ text: userText, ...members }, CATALOG).map(({ method }) => method);

test('a chosen file can be read, whatever else is asked about and in sight', () => {
  const cards = { chosen: ['file'], others: ['text', 'clip', 'image', 'video', 'audio', 'clip-studio'] };
  assert.ok(offered('笔记里anna啥时候要片子来着', { cards }).includes('file.content.read'));
});

test('a request is offered what it needs, and never more than a model can look through', () => {
  const cases: [request: string, needed: readonly string[]][] = [
    ['画一张海报', ['image.generate', 'canvas.get', 'model.catalog']],
    ['不要忘记生成图片', ['image.generate']],
    ['Draw a picture of a cat', ['image.generate']],
    ['整理一下画布', ['canvas.arrange', 'canvas.edit']],
    ['Tidy up the canvas', ['canvas.arrange']],
    ['安装一个图片生成模型', ['model.source_search', 'model.source_download']],
    ['记下这个项目的目标', ['goal.create']],
    ['等十秒钟再看画布', ['wait.sleep', 'canvas.get']],
    ['把这三段视频剪成一条片子', ['plugin.instantiate', 'project.edit', 'project.export']],
    ['把选中的素材拼接起来，配上字幕', ['project.edit']],
    ['第二段开头剪掉两秒', ['project.edit']],
    ['撤销刚才的剪辑', ['project.history']],
    ['Join these two clips and export the film', ['project.edit', 'project.export']],
    ['Cut these three films into one', ['project.edit', 'project.export']],
    ['make 3 picturs and a litle moive out of them with some musci', ['image.generate', 'project.edit']],
    ['make a moive from a picutre of a ship, and at the end stands THE END', ['project.edit']],
    ['用这三张图做成一个小视频，配上音乐', ['project.edit', 'audio.generate', 'image.generate']],
  ];
  for (const [request, needed] of cases) {
    const names = offered(request);
    assert.deepEqual(
      needed.filter((method) => !names.includes(method)),
      [],
      request,
    );
    // Room is checked before a method is taken, and what it needs comes in with it, so a selection
    // may end a little above its limit of 26.
    assert.ok(names.length <= 30);
  }
});

test('what may mean a card beside the chosen one finds the tools for that, too', () => {
  const cards = { chosen: ['file'], others: ['text', 'image', 'group'] };
  assert.ok(offered('改成夜晚', { earlierText: '写一张便签', cards }).includes('image.edit'));
});

// Words in a description count 4 and words in an input schema 2. Of "write a title on a film" only
// "write", "title" and "film" are looked up, as shorter words are dropped.
test('a tool is found by what it does in one of its ways', () => {
  const found = (query: string) => searchTools({ query }, CATALOG).tools.map(({ method }) => method);
  assert.ok(found('write a title on a film').includes('project.edit'));
  assert.ok(found('make the music quieter').includes('project.edit'));
});

test('a tool that was looked for is offered from then on', () => {
  // A greeting alone must not bring this tool, or the check with known below would prove nothing.
  assert.equal(offered('你好').includes('model.source_download'), false);
  const answer = searchTools({ query: 'model.source_download', maxResults: 1 }, CATALOG);
  assert.deepEqual(
    answer.tools.map(({ method }) => method),
    ['model.source_download'],
  );
  const discovered = toolSearchResultMethods(JSON.stringify(answer), CATALOG);
  assert.ok(offered('你好', { known: discovered }).includes('model.source_download'));
  // The number is held between 1 and 20, so 0 gives 1 and 50 gives 20. The text "3" is read as a
  // number, while "many" is none and gives the usual 12.
  for (const [maxResults, most] of [
    [0, 1],
    [50, 20],
    ['many', 12],
    ['3', 3],
  ] as const) {
    assert.equal(searchTools({ query: 'canvas', maxResults }, CATALOG).total, most);
  }
  assert.throws(() => searchTools({ query: ' ' }, CATALOG), /INVALID_PARAMS:query/);
});

test('what tools are for is found by the words that people have for it, and filler words find nothing', () => {
  const found = (query: string) => searchTools({ query }, AGENT_CATALOG).tools.map(({ method }) => method);
  for (const query of ['silence', 'crossfade', 'merge videos', 'trim audio', '转场', '去掉停顿']) {
    assert.ok(found(query).includes('project.edit'), query);
  }
  // All three are filler words, so no term is left, every score is 0, and a hit needs at least 1.
  assert.deepEqual(found('can you please'), []);
});
