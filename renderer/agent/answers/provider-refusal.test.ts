/*
 * Answers of a service run through the whole chain: safeProviderMessage makes the sentence,
 * publicAgentFailure adds status and diagnosis, and toldRefusal tells it in a language. Sentences
 * made at one end must match the patterns at the other, so rewording either side alone can break
 * these tests. The last test checks the values a failure takes along into the conversation.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failure, finding } from '../../../config/contracts/failure.ts';
import { safeProviderMessage } from '../../../local-backend/agents/drivers/provider-failures.ts';
import { type Translate, translateText } from '../../i18n/translate.ts';
import { toldRefusal } from './provider-refusal.ts';
import { publicAgentFailure, toldValues } from './public-failure.ts';

const english: Translate = (...said) => translateText('en', ...said);
const chinese: Translate = (...said) => translateText('zh', ...said);

test('what a service refuses is told in the language of the window, with its own words', () => {
  const quota = { error: { type: 'insufficient_quota', code: 'x' }, metadata: { limitName: 'weekly' } };
  const refused = { error: { message: 'max_tokens is too large (limit 4096)', type: 'invalid_request' } };
  const cases: [status: number, body: object, wait?: string][] = [
    [400, refused],
    [404, {}],
    [401, {}],
    [429, {}],
    [429, {}, '30'],
    [429, quota],
    [429, { error: { type: 'insufficient_quota' } }],
    [429, { error: { type: 'server_error' } }],
    [503, {}],
  ];
  for (const [httpStatus, body, wait] of cases) {
    const message = safeProviderMessage(httpStatus, body, wait);
    const { reason } = publicAgentFailure({ message, httpStatus, providerErrorType: 'some_type' });
    const told = toldRefusal(reason, english);
    // One Chinese character left over means that some part of the sentence matched no pattern or
    // has no translation.
    assert.doesNotMatch(told, /[\u4e00-\u9fff]/);
    assert.match(told, /some_type/);
    // Taking the sentence apart and filling it again in Chinese must give back exactly the same
    // text.
    assert.equal(toldRefusal(reason, chinese), reason);
  }
  assert.match(toldRefusal(safeProviderMessage(400, refused), english), /too large \(limit 4096\)/);
  // Words that fit none of the known sentences come out unchanged.
  assert.equal(toldRefusal('Out of memory', english), 'Out of memory');
});

test('a failure goes into the conversation with all that its sentence names, and without secrets', () => {
  // The address stands inside a nested finding, so hiding it must reach the values of the inner
  // reason while its code stays.
  const reason = finding('project_not_found', { text: 'read https://host/x' });
  const failed = failure('AGENT_ATTACHMENT_MEDIA_UNAVAILABLE', { name: 'logo.svg', reason });
  const text = 'read [服务地址已隐藏]';
  assert.deepEqual(toldValues(failed), {
    values: { name: 'logo.svg', reason: finding('project_not_found', { text }) },
  });
  assert.deepEqual(toldValues(new Error('Out of memory')), {});
});
