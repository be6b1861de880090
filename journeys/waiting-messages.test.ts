// What is written while an answer runs is sent as it was meant: to the model that was chosen then, and also while one looks elsewhere.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { MODEL_CATALOG_CHANGED_EVENT } from '../renderer/settings/model-catalog-event.ts';
import {
  addInChat,
  addOtherModel,
  applicationWithModel,
  beginConversation,
  chooseInChat,
  chooseModelInChat,
  openChat,
  sayInChat,
  seenInChat,
} from './chat.ts';
import { action } from './page-actions.ts';
import { until } from './until.ts';

/**
 * Checks which model a message goes to when it was written while another answer was still running.
 * Both tests share one page and one endpoint whose list of requests keeps growing, and the second
 * starts with the model that the first chose last, so their order matters. Answers are held open
 * by promises, which lets a test act while the model is still speaking.
 */
const { endpoint, page } = await applicationWithModel({ after });
await addOtherModel(page, endpoint);
await openChat(page);

const press = (id: string) => page.locator(`${action(id)}:enabled`).click();
const chooseModel = (label: string) => chooseModelInChat(page, label);
/** While something is being answered. */
const sayMeanwhile = async (text: string) => {
  // Returns once the message is seen in the queue, so that what follows cannot overtake it.
  await addInChat(page, text);
  await page.waitForSelector('.chat-queue li');
};
const models = () => endpoint.requests.map(({ body }) => body.model);

test('a message that waits goes to its own model while another conversation is in sight', async () => {
  await chooseModel('Stand In');
  const told = Promise.withResolvers<void>();
  // The first answer stops after "Slowly" until the promise is resolved; the second is for the
  // message that waits.
  endpoint.play({ pieces: ['Slowly', { until: told.promise }, ' told.'] }, { pieces: ['And this.'] });
  await sayInChat(page, 'Tell me a story');
  await seenInChat(page, 'Slowly');
  await sayMeanwhile('and another one');
  await chooseModel('Other Model');
  await page.locator('.chat-queue ::-p-text(Stand In)').wait();
  await beginConversation(page);
  told.resolve();
  await until(() => endpoint.requests.length === 2, 'the message that waited');
  // Two requests, both to the first model, although the other one was chosen before the second was
  // sent.
  assert.deepEqual(models(), ['stand-in', 'stand-in']);
  assert.equal(await page.$('.chat-messages ::-p-text(And this.)'), null);
  await chooseInChat(page, 'A talk with');
  await seenInChat(page, 'And this.');
  assert.equal(await page.$('.chat-queue'), null);
});

test('where its model is gone it stays, says so, and is sent once it is written for another', async () => {
  const ended = Promise.withResolvers<void>();
  endpoint.play({ pieces: ['Wait', { until: ended.promise }, ' for it.'] });
  await sayInChat(page, 'One more');
  await seenInChat(page, 'Wait');
  await sayMeanwhile('the last one');
  await page.evaluate(() => window.localBackend!.removeAgentProviderSettings!({ providerId: 'other-test' }));
  ended.resolve();
  await page.locator('.chat-composer ::-p-text(已不可用)').wait();
  await page.waitForSelector(`.chat-queue ${action('chat.queue-retry')}`);
  // The third request is "One more", sent to the model left chosen by the first test. The waiting
  // message adds no fourth, since its model is gone.
  assert.deepEqual(models(), ['stand-in', 'stand-in', 'other-model']);

  await page.evaluate((name) => window.dispatchEvent(new Event(name)), MODEL_CATALOG_CHANGED_EVENT);
  await chooseModel('Stand In');
  endpoint.play({ pieces: ['At last.'] });
  // Editing brings the text back to the composer, where it is sent with the model chosen now.
  await press('chat.queue-edit');
  await page.locator('.chat-composer-text ::-p-text(the last one)').wait();
  await page.waitForSelector('.chat-composer-text:focus');
  await press('chat.send');
  await seenInChat(page, 'At last.');
  assert.equal(models().at(-1), 'stand-in');
});
