// What a prompt has ComfyUI run as code, read or write.
import { hash } from 'node:crypto';
import type { NodeCatalogue } from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import {
  type ComfyPromptGraph,
  isComfyConnection,
  type PromptLink,
  reachedBy,
} from '../../../config/contracts/comfy/prompt-graph.ts';
import {
  carriesText,
  ELSEWHERE,
  isAccountInput,
  isAddressInput,
  isCodeInput,
  isDeletingNode,
  isFileInput,
  isMedium,
  isProgramPath,
  isRunningInput,
  OUTSIDE,
  PROGRAM,
} from '../../../config/contracts/comfy/running-inputs.ts';
import { isText, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { isOfComfy } from './pack-nodes.ts';
import { partsOfName, readTexts, wordsIn } from './prompt-texts.ts';

export interface RunCode {
  /** The class of its node. */
  readonly node: string;
  readonly input: string;
  /** Of what is run there, with all texts that lead to it. */
  readonly digest: string;
  /** Those texts, for whoever reads them first: all that lead there, which may be all of a workflow. */
  text(): string;
  /** The very text that is run, where no other node brings or changes it: whoever has written that needn't read it. */
  readonly given?: string;
  /** Only since other nodes put the name of its file together: whoever has linked them himself knows how. */
  readonly isNamedByNodes?: true;
}

/** Packs of nodes have classes whose names say nothing; what people read of them does. */
const nameOfInput = (catalogue: NodeCatalogue, node: string, input: string): string =>
  [node, textOf(objectOf(catalogue[node]).display_name), input].join(' ');

export function codeIn(graph: ComfyPromptGraph, catalogue: NodeCatalogue): RunCode[] {
  const { textIn, textsOf, typeOf } = readTexts(graph, catalogue);

  const isTextLink = (value: unknown): value is PromptLink =>
    isComfyConnection(value) && carriesText(typeOf(value));

  const textLinks = new Map(
    Object.entries(graph).map(([id, { inputs }]) => [id, Object.values(inputs).filter(isTextLink)]),
  );
  const followers = Map.groupBy(
    [...textLinks].flatMap(([id, links]) => links.map(([maker]) => ({ id, maker: String(maker) }))),
    ({ maker }) => maker,
  );

  /** Tells of a link whether such nodes take part in the text that it brings. */
  function broughtBy(isMaker: (node: ComfyPromptGraph[string]) => boolean): (value: unknown) => boolean {
    const bringing = new Set(Object.keys(graph).filter((id) => isMaker(graph[id]!)));
    for (const maker of bringing) for (const { id } of followers.get(maker) ?? []) bringing.add(id);
    return (value) => isTextLink(value) && bringing.has(String(value[0]));
  }

  /** Makes the text out of a picture or a recording: what it will say, whoever made that has written. */
  const isReader = ({ inputs }: ComfyPromptGraph[string]) =>
    Object.values(inputs).some((given) => isMedium(typeOf(given)));
  const isOfMedium = broughtBy(isReader);

  function readersOf(text: unknown): string[] {
    if (!isOfMedium(text)) return [];
    const makers = [...reachedBy(graph, [text], (_, id) => textLinks.get(id)!)].map((id) => graph[id]!);
    return [...new Set(makers.filter(isReader).map(({ class_type }) => class_type))];
  }

  /** Joined or changed by other nodes, fetched, or read out of a picture: nobody can tell from its parts what it will be. */
  const isMade = broughtBy(({ class_type: type, inputs }) => {
    const parts = Object.entries(inputs).filter(
      ([name, part]) => !isFileInput(name) && (isTextLink(part) || textIn(type, name, part) !== undefined),
    );
    const isBrought = Object.entries(inputs).some(
      ([name, part]) => isAddressInput(name) || isMedium(typeOf(part)),
    );
    return parts.length > 1 || isBrought;
  });

  const isOfRead = broughtBy(({ inputs }) =>
    Object.entries(inputs).some(([name, given]) => isMedium(typeOf(given)) || isFileInput(name)),
  );

  /** Whoever reads a program first reads all of it: where it goes, what it is called, and what will stand in it. */
  function fileOf(node: ComfyPromptGraph[string]): RunCode[] {
    const { class_type: type, inputs } = node;
    const named = Object.keys(inputs)
      .filter(isFileInput)
      .map((input) => ({ input, given: textIn(type, input, inputs[input]) }))
      .filter(({ given }) => given !== undefined);
    // Without a name of its own, what is fetched is called as it is there.
    const fetched = Object.entries(inputs).flatMap(([input, given]) =>
      isAddressInput(input) && PROGRAM.test(NAME_IN_ADDRESS.exec(textOf(given))?.[1] ?? '')
        ? { input, given }
        : [],
    );
    // Nobody can tell which of very many are put together.
    const namesProgram = ({ given }: (typeof named)[number]) =>
      named.length > MOST_NAMES ||
      [undefined, ...named].some((next) => saysIn([given, next?.given], PROGRAM));
    const program = named.find(namesProgram) ?? fetched[0];
    const others = Object.entries(inputs).filter(([name]) => !isFileInput(name));
    const writesTexts =
      (isOutput(node) || others.some(([name]) => isAddressInput(name))) &&
      others.some(([name, value]) => textIn(type, name, value) !== undefined) &&
      !others.some(([, value]) => isMedium(typeOf(value)));
    const made = writesTexts ? named.find(({ input }) => isMade(inputs[input])) : undefined;
    // Others only read there.
    const outside = (isOutput(node) ? named : []).find(
      ({ input, given }) =>
        !isRunningInput(nameOfInput(catalogue, type, input)) &&
        (saysIn(given, OUTSIDE) || ELSEWHERE.test(onlyWordsIn(given))),
    );
    const deleted = isDeletingNode(nameOfInput(catalogue, type, '')) ? named[0] : undefined;
    const { input, given } = program ?? made ?? outside ?? deleted ?? {};
    if (input === undefined) return [];
    const names = made ? named.map((each) => each.given) : given;
    const texts = program ? textsOf(node) : names;
    const digest = hash('sha256', JSON.stringify([type, input, texts, 'file']));
    const isNamedByNodes =
      !(program ?? outside ?? deleted) &&
      !named.some((each) => partsOfName(each.given)?.some((part) => ELSEWHERE.test(part)) ?? true);
    return [
      {
        node: type,
        input,
        digest,
        // Where it goes stands first, however long the rest is.
        text: () => [...new Set(wordsIn([named.map((each) => each.given), texts]))].join('\n'),
        ...(isNamedByNodes && { isNamedByNodes }),
      },
    ];
  }

  /** Who only fetches something from an address tells it nothing, unless the address itself is made of what was read. */
  function addressOf({ class_type: node, inputs }: ComfyPromptGraph[string]): RunCode[] {
    const told = Object.keys(inputs).filter(
      (name) => isMedium(typeOf(inputs[name])) || isTextLink(inputs[name]) || IS_TOLD.test(name),
    );
    return Object.entries(inputs).flatMap(([input, value]) => {
      const isNamed = isAddressInput(input);
      const isAddress = isNamed || (!IS_SHOWN.test(input) && ADDRESS.test(textOf(value)));
      const text = isAddress ? textIn(node, input, value) : undefined;
      if (text === undefined || !(saysIn(text, FAR_AWAY) || isMade(value))) return [];
      const isSent = told.length > 1 || (told.length === 1 && told[0] !== input);
      // Others speak by it.
      const isLine = listOf(objectOf(catalogue[node]).output).some(
        (type) => type !== 'STRING' && carriesText(type),
      );
      if (!isSent && !(isNamed && isLine) && !isOfRead(value)) return [];
      const digest = hash('sha256', JSON.stringify([node, input, text, 'sent']));
      return [{ node, input, digest, text: () => wordsIn(text).join('\n') }];
    });
  }

  /** What somebody else's account gets, he can look at. */
  function accountOf({ class_type: node, inputs }: ComfyPromptGraph[string]): RunCode[] {
    const isSent = Object.entries(inputs).some(
      ([name, value]) =>
        isMedium(typeOf(value)) ||
        isTextLink(value) ||
        (isFileInput(name) && isRunningInput(name) && textIn(node, name, value) !== undefined),
    );
    return Object.entries(inputs).flatMap(([input, value]) => {
      const text = isSent && isAccountInput(input) ? textIn(node, input, value) : undefined;
      if (text === undefined || NO_KEY.test(textOf(value))) return [];
      const digest = hash('sha256', JSON.stringify([node, input, text, 'account']));
      return [{ node, input, digest, text: () => wordsIn(text).join('\n') }];
    });
  }

  /** However its input is called: a node of a pack may run what it finds under such a name. */
  function namesScript(node: string, text: unknown): boolean {
    if (text === undefined || isOfComfy(catalogue, node)) return false;
    const parts = partsOfName(text) ?? [];
    return [...parts, parts.join('')].some(isProgramPath);
  }

  const isOutput = ({ class_type }: ComfyPromptGraph[string]) =>
    objectOf(catalogue[class_type]).output_node === true;
  const away = Object.values(graph).flatMap((node) => [
    ...fileOf(node),
    ...accountOf(node),
    // Where a running input of these leads out, that is asked about anyway.
    ...addressOf(node).filter(({ input }) => !isOutput(node) || !isRunningInput(input)),
  ]);
  const run = Object.values(graph).flatMap(({ class_type: node, inputs }) =>
    Object.entries(inputs).flatMap(([input, value]) => {
      const name = nameOfInput(catalogue, node, input);
      const given = textIn(node, input, value);
      const text = isRunningInput(name) || namesScript(node, given) ? given : undefined;
      const readers = isCodeInput(name) ? readersOf(value) : [];
      if (text === undefined && readers.length === 0) return [];
      const digest = hash('sha256', JSON.stringify([node, input, text, ...readers]));
      return [
        {
          ...{ node, input, digest, text: () => [...wordsIn(text), ...readers].join('\n') },
          ...(isText(text) && { given: text }),
        },
      ];
    }),
  );
  return [...away, ...run];
}

const MOST_NAMES = 50;

/** Of what is longer than any name, nobody can tell that it doesn't. */
const saysIn = (name: unknown, what: RegExp): boolean => {
  const parts = partsOfName(name)?.map((part) => part.replaceAll(TIME, ''));
  return parts === undefined || [...parts, parts.join(''), parts.join('/')].some((text) => what.test(text));
};

/** What stands in it stays as it is, but for the signs of a date. */
const TIME = /\[time\(|\)\]/g;

/** Models get these, and with them the key that its user has given to their node. */
const IS_TOLD = /(?:^|[^a-z])(?:prompt|messages?|key|token|secret)(?![a-z])/i;

/** It asks for one. */
const NO_KEY = /\s|your|[^ -~]/i;

/** Some write an address onto a picture. */
const IS_SHOWN = /text|string|prompt|caption|content|title|value/i;

const ADDRESS = /^\s*(?:https?|wss?|ftp):\/\/\S+\s*$/i;

/** This computer, and those beside it. */
const NEAR =
  '(?:localhost|(?:127|10|192[.]168|172[.](?:1[6-9]|2\\d|3[01]))(?:[.]\\d+)+|0[.]0[.]0[.]0|\\[?::1\\]?)(?::\\d*)?(?:[/\\s]|$)';
const FAR_AWAY = new RegExp(
  `^\\s*(?:[a-z]+://(?!${NEAR})\\S|(?![a-z]+://|${NEAR})[a-z\\d[][^\\s/]*[.:])`,
  'i',
);

const NAME_IN_ADDRESS = /^\s*[a-z]+:\/\/[^/?#]*\/([^?#]*)/i;

/** As they are given, or as the one text that leads there; nobody can tell which of several comes first. */
const onlyWordsIn = (value: unknown): string => {
  const [words = '', ...more] = partsOfName(value) ?? [];
  return more.length > 0 ? '' : words;
};
