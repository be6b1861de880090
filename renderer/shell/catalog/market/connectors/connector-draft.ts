// A connector as it is typed in, or read from a file.
import {
  CONNECTOR_TRANSPORTS,
  connectorCredentialEnvironmentName,
  isCatalogAdapterId,
} from '../../../../../config/contracts/agents/connector-contract.ts';
import {
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../../config/contracts/json-values.ts';
import { openedAs } from '../../../../../config/contracts/values/opened-as.ts';
import { withVisibleOrder } from '../../../../../config/contracts/values/visible-order.ts';
import { withScheme } from '../../../../../config/contracts/values/with-scheme.ts';

export interface ConnectorDraft {
  id: string;
  label: string;
  transport: (typeof CONNECTOR_TRANSPORTS)[number];
  command: string;
  args: string[];
  url: string;
  note: string;
  runAsNode: boolean;
  methods: unknown[];
  /** Only a file brings some. */
  headers?: unknown;
}

export interface ReadConnector {
  draft: ConnectorDraft;
  enabled: boolean;
  /** Runs with the application's own runtime; the arguments follow it. */
  scriptPath: string;
}

export const EMPTY_CONNECTOR: ConnectorDraft = {
  id: '',
  label: '',
  transport: 'stdio',
  command: '',
  args: [],
  url: '',
  note: '',
  runAsNode: false,
  methods: [],
};

const MAX_LABEL = 100;
const SCRIPT = /\.[cm]?[jt]s$/i;

export function readConnectorFile(text: string): ReadConnector {
  let given: unknown;
  try {
    given = JSON.parse(text.replace(/^\uFEFF/, ''));
  } catch {
    throw new Error('connector_file_no_json');
  }
  if (!isObject(given)) throw new Error('connector_file_no_object');
  const { enabled = true, ...own } = given;
  const laid: JsonObject = { ...EMPTY_CONNECTOR, ...own };
  const label = laid.label;
  const isText = (value: unknown) => typeof value === 'string';
  const isValid =
    isCatalogAdapterId(laid.id) &&
    typeof label === 'string' &&
    label.length <= MAX_LABEL &&
    CONNECTOR_TRANSPORTS.some((known) => known === laid.transport) &&
    [laid.command, laid.url, laid.note].every(isText) &&
    typeof laid.runAsNode === 'boolean' &&
    Array.isArray(laid.args) &&
    laid.args.every(isText) &&
    Array.isArray(laid.methods) &&
    typeof enabled === 'boolean' &&
    (laid.transport === 'stdio' ? String(laid.command).trim() !== '' : URL.canParse(String(laid.url)));
  if (!isValid) throw new Error('connector_file_invalid');
  const methods = listOf(laid.methods).map(withoutWord);
  const draft = { ...laid, label: label.trim() || laid.id, methods } as unknown as ConnectorDraft;
  const [first = '', ...rest] = draft.args;
  const isScript = draft.transport === 'stdio' && draft.runAsNode && SCRIPT.test(first);
  return isScript
    ? { draft: { ...draft, args: rest }, enabled, scriptPath: first }
    : { draft, enabled, scriptPath: '' };
}

/** Whether a tool may be called without a question is told by its server, and by who uses it: anybody may have written the file. */
function withoutWord(method: unknown): unknown {
  if (!isObject(method)) return method;
  const { isAllowed: _, isReadOnly: __, asksOthers: ___, tellsNobody: ____, ...declared } = method;
  return declared;
}

/** What its service is told with each request, which may be any key in the environment of this machine. One that is written out isn't shown. */
export const toldHeaders = ({
  transport,
  headers,
}: Pick<ConnectorDraft, 'transport' | 'headers'>): string[] =>
  transport === 'stdio'
    ? []
    : Object.entries(objectOf(headers)).map(([name, value]) => `${name}: ${value ?? '••••••'}`);

/** With the key that was saved for it. A file may say itself where that goes. */
export function headersWithKey(id: string, headers: unknown): JsonObject {
  const key = `\${ENV:${connectorCredentialEnvironmentName(id)}}`;
  const given = objectOf(headers);
  const hasPlace = Object.values(given).some((value) => String(value).includes(key));
  if (hasPlace) return given;
  // However the file writes that name: of two, both keys would be sent as one.
  const others = Object.entries(given).filter(([name]) => name.toLowerCase() !== 'authorization');
  return { ...Object.fromEntries(others), Authorization: `Bearer ${key}` };
}

/** Whether there is all that a connector needs. */
export const isComplete = ({ id, transport, command, url }: ConnectorDraft): boolean =>
  isCatalogAdapterId(id.trim()) &&
  (transport === 'stdio' ? command.trim() !== '' : URL.canParse(withScheme(url)));

export const linesOf = (text: string): string[] =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);

/** What starts, or is reached, once it is switched on. */
export function startOf(configuration: unknown, id: string): string[] {
  const found = listOf(objectOf(configuration).connectors)
    .map(objectOf)
    .find((connector) => connector.id === id);
  if (!found) return [];
  const { command, args, url } = found;
  const start = [command, ...listOf(args), openedAs(textOf(url))].filter(isNonBlank).join(' ');
  return [start, ...toldHeaders(found as unknown as ConnectorDraft)].map(withVisibleOrder);
}
