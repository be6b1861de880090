// What the parts of the script within a saved page share: the settings of its frame, its state, and the way to the card.
import type { WebPageBridgeConfig } from '../frame-document.ts';
import type { WebPageElementIdentity, WebPageFrameMessage, WebPageMode } from '../frame-messages.ts';

/** Answers a data address, and an empty text when the picture can't be had. */
export type ReadPicture = (address: string) => Promise<string>;
export type RenderElementImage = (element: Element, readPicture: ReadPicture) => Promise<string>;
export type StyledElement = HTMLElement | SVGElement;

export interface FrameContext {
  readonly config: WebPageBridgeConfig;
  readonly renderElementImage: RenderElementImage;
  readonly readPicture: ReadPicture;
  mode: WebPageMode;
  readOnly: boolean;
  selected: StyledElement | null;
  tell(message: WebPageFrameMessage): void;
  fail(message: string): void;
  /** The places of elements by their ids, of which something was taken out: the stored page keeps these ids. */
  readonly taken: Map<string, number>;
  /** Places what is drawn over the page anew, and tells the selection. */
  refresh(): void;
}

const ID = 'data-fbo-element-id';
export const PLACE = 'data-fbo-at';
const VALID_ID = /^[A-Za-z0-9_-]{1,80}$/;
const OWN_PARTS = '[data-fbo-web-ui]';

export const isOwnPart = (element: Element): boolean => element.closest(OWN_PARTS) !== null;

/** Elements that a person can pick: of the page, and not the page as a whole. */
export function pageElement(target: EventTarget | null): StyledElement | null {
  if (!(target instanceof HTMLElement || target instanceof SVGElement)) return null;
  const isWhole = target === document.body || target === document.documentElement;
  return isWhole || isOwnPart(target) ? null : target;
}

/** Where the element's tag stands in the text of the page: -1 for what its scripts have made. */
export const placeOf = (element: Element): number => Number(element.getAttribute(PLACE) ?? -1);

const selectorOf = (elementId: string) => `[${ID}="${elementId}"]`;

export const elementById = (elementId: string): StyledElement | null =>
  document.querySelector(selectorOf(elementId));

/** The id stays in the page, so that later openings still know the element. A copied element gets one of its own. */
export function identify(element: Element): WebPageElementIdentity {
  const given = element.getAttribute(ID) ?? '';
  const isOwn = VALID_ID.test(given) && elementById(given) === element;
  const elementId = isOwn ? given : newId();
  if (!isOwn) element.setAttribute(ID, elementId);
  return { elementId, tagName: element.tagName.toLowerCase(), selector: selectorOf(elementId) };
}

function newId(): string {
  const parts = crypto.getRandomValues(new Uint32Array(3));
  return `e${Array.from(parts, (part) => part.toString(36)).join('')}`;
}

/** The first that says something, in one line. */
export function firstText(...texts: (string | null | undefined)[]): string {
  return texts.map((text) => text?.trim()).find(Boolean) ?? '';
}

export const pageTitle = (otherwise: string): string => firstText(document.title, otherwise);
