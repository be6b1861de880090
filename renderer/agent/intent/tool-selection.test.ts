import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AGENT_CATALOG } from '../methods/agent-methods.ts';
import { toolVisibleForRoute } from './route-scope.ts';
import { type CatalogTool, completeToolSet, searchTools, toolSearchResultMethods } from './tool-selection.ts';
import { selectToolSurface } from './tool-surface.ts';

const tool = (method: string, nature: 'read' | 'write' = 'write'): CatalogTool => ({
  method,
  pluginId: 'core-canvas',
  description: '',
  nature,
  inputSchema: {},
});
const later = ['configuration.list', 'configuration.read'];
const CATALOG = [
  ...AGENT_CATALOG,
  ...later
    .filter((name) => !AGENT_CATALOG.some(({ method }) => method === name))
    .map((method) => tool(method)),
  ...Array.from({ length: 40 }, (_, index) => tool(`canvas.extra_${index}`)),
];
const offered = (userText: string, members: object = {}) =>
  selectToolSurface({ query: userText, userText, ...members }, CATALOG).map(({ method }) => method);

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
  ];
  for (const [request, needed] of cases) {
    const names = offered(request);
    assert.deepEqual(
      needed.filter((method) => !names.includes(method)),
      [],
      request,
    );
    assert.ok(names.length <= 24 + 5);
  }
  assert.deepEqual(offered('不要调用任何工具，解释一下转场'), []);
  assert.ok(offered('不要调用任何工具，解释一下转场', { isUnguarded: true }).length > 0);
  const natures = selectToolSurface(
    { query: '只检查这张图片，不要修改', userText: '只检查这张图片，不要修改' },
    CATALOG,
  ).map(({ nature }) => nature);
  assert.deepEqual([...new Set(natures)], ['read']);
});

test('a tool that was looked for is offered from then on', () => {
  assert.equal(offered('你好').includes('model.source_download'), false);
  const answer = searchTools({ query: 'model.source_download', maxResults: 1 }, CATALOG);
  assert.deepEqual(
    answer.tools.map(({ method }) => method),
    ['model.source_download'],
  );
  const discovered = toolSearchResultMethods(JSON.stringify(answer), CATALOG);
  assert.ok(offered('你好', { discovered }).includes('model.source_download'));
  for (const [maxResults, most] of [
    [0, 1],
    [50, 20],
    ['many', 12],
    ['3', 3],
  ] as const) {
    assert.equal(searchTools({ query: 'canvas', maxResults }, CATALOG).total, most);
  }
  assert.throws(() => searchTools({ query: ' ' }, CATALOG), /INVALID_PARAMS:query/);
  const available = new Set(['configuration.update', 'configuration.read']);
  assert.deepEqual(completeToolSet(['configuration.update', 'gone'], [], available), [...available]);
});

test('a route shows the methods of its families', () => {
  const cases: [method: string, capabilities: readonly string[], artifact: string, isVisible: boolean][] = [
    ['project.get', ['capability'], 'x', true],
    ['project.get', ['canvas'], 'x', false],
    ['video.edit', ['clip'], 'x', true],
    ['video.edit', ['canvas'], 'x', false],
    ['video.edit', ['media'], 'x', true],
    ['canvas.edit', [], 'text.planning', false],
    ['canvas.edit', ['canvas'], 'text.planning', true],
    ['connector.register', ['canvas'], 'capability.build', true],
    ['connector.register', ['canvas'], 'x', false],
    ['model.source_download', ['canvas'], 'model.configuration', true],
    ['image.generate', [], 'general', true],
  ];
  for (const [method, capabilities, artifact, isVisible] of cases) {
    assert.equal(toolVisibleForRoute(method, capabilities, artifact), isVisible, `${method} ${capabilities}`);
  }
});
