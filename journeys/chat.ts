// The conversation beside the canvas, as a person holds it.
import type { Page } from 'puppeteer-core';

const FIELD = '.chat-composer-text';

export async function openChat(page: Page): Promise<void> {
  await page.click('[data-action-ui-id="shell.workspace.toggle-conversation"]');
  await page.waitForSelector(FIELD);
}

export async function sayInChat(page: Page, text: string): Promise<void> {
  await page.waitForSelector('[data-action-ui-id="chat.send"]');
  await page.click(FIELD);
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
}

export const seenInChat = (page: Page, text: string) =>
  page.waitForSelector(`.chat-messages ::-p-text(${text})`);
