import assert from 'node:assert/strict';
import { test } from 'node:test';
import { requestedWorkflowKind, resolveStagedWorkflow, workflowIdNamedIn } from './staged-workflows.ts';

test('a kind of film is known by a word of it', () => {
  const cases: [text: string, workflowText: string | undefined, id: string | undefined][] = [
    ['拍个 MV 吧', 'MV 工作流', 'mv'],
    ['品牌短剧', '短剧', 'drama-series'],
    ['a product ad', '广告工作流', 'ad-tvc'],
    ['single-shot', undefined, undefined],
    ['随便', undefined, undefined],
  ];
  for (const [text, workflowText, id] of cases) {
    const found = requestedWorkflowKind(text);
    assert.equal(found?.kind === 'workflow' ? found.workflowText : undefined, workflowText, text);
    assert.equal(workflowIdNamedIn(text), id, text);
  }
  assert.equal(requestedWorkflowKind('单镜头')?.kind, 'direct');
  assert.equal(requestedWorkflowKind('随便'), null);
});

test('a film with a length is a film all the same, and a single shot is none', () => {
  assert.equal(resolveStagedWorkflow('做一支30秒的咖啡广告')?.id, 'ad-tvc');
  assert.equal(resolveStagedWorkflow('Make a 30 second commercial for our coffee')?.id, 'ad-tvc');
  assert.equal(resolveStagedWorkflow('做一个镜头，给广告用'), undefined);
  const besideIt = ['做一张广告海报', '生成广告语', 'Create a name for the commercial', '做一个MV封面'];
  for (const request of besideIt) assert.equal(resolveStagedWorkflow(request), undefined, request);
});
